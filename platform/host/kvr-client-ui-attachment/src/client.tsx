import type { PageContext } from '@kestrove-ai/kvr-client'

/** The host takes no files yet. One that is dropped on the page must at least not open in its place. */
export function apply(ctx: PageContext): void {
  ctx.effect(() => {
    // On the window, so that whoever does take the file has answered before.
    const refuse = (event: DragEvent) => {
      if (event.defaultPrevented || !event.dataTransfer?.types.includes('Files')) return
      event.preventDefault()
      event.dataTransfer.dropEffect = 'none'
    }
    window.addEventListener('dragover', refuse)
    window.addEventListener('drop', refuse)
    return () => {
      window.removeEventListener('dragover', refuse)
      window.removeEventListener('drop', refuse)
    }
  }, 'ui-attachment: dropped files')
}
