/**
 * Draws views over a page and hears what the user does to them. Runs inside the page, in the runtime's own
 * world: it may use nothing but its argument and what a page offers.
 */
export function viewLayer(tell: (...message: unknown[]) => void) {
  const views = new Map<number, { host: HTMLElement; canvas: HTMLCanvasElement; drawn: number }>()
  let pictures = 0

  const modifiersOf = ({ altKey, ctrlKey, metaKey, shiftKey }: MouseEvent | KeyboardEvent) =>
    Number(altKey) + 2 * Number(ctrlKey) + 4 * Number(metaKey) + 8 * Number(shiftKey)

  const create = (id: number) => {
    const host = document.createElement('div')
    const root = host.attachShadow({ mode: 'closed' })
    const canvas = document.createElement('canvas')
    // Takes the keyboard, and what an input method composes.
    const keys = document.createElement('textarea')
    host.style.cssText = 'all:initial;position:fixed;z-index:2147483647;overflow:hidden;background:#fff'
    canvas.style.cssText = 'display:block;width:100%;height:100%'
    keys.style.cssText = 'position:absolute;width:1px;height:1px;opacity:0;border:0;padding:0;resize:none'
    root.append(canvas, keys)
    document.documentElement.append(host)

    const point = (type: string) => (event: MouseEvent) => {
      const place = host.getBoundingClientRect()
      const x = (event.clientX - place.x) / place.width
      const y = (event.clientY - place.y) / place.height
      const { deltaX = 0, deltaY = 0 } = event as WheelEvent
      const button =
        event.buttons || type !== 'mouseMoved' ? (['left', 'middle', 'right'][event.button] ?? 'left') : 'none'
      const details = { type, x, y, button, buttons: event.buttons, clickCount: event.detail, deltaX, deltaY }
      tell('view', id, 'mouse', { ...details, modifiers: modifiersOf(event) })
      event.preventDefault()
      event.stopPropagation()
      if (type !== 'mousePressed') return
      keys.style.left = `${event.clientX - place.x}px`
      keys.style.top = `${event.clientY - place.y}px`
      keys.focus({ preventScroll: true })
    }
    host.addEventListener('mousedown', point('mousePressed'))
    host.addEventListener('mouseup', point('mouseReleased'))
    host.addEventListener('mousemove', point('mouseMoved'))
    host.addEventListener('wheel', point('mouseWheel'), { passive: false })
    host.addEventListener('contextmenu', (event) => event.preventDefault())

    const press = (type: string) => (event: KeyboardEvent) => {
      event.stopPropagation()
      if (event.isComposing || event.key === 'Process') return
      event.preventDefault()
      const typed = event.ctrlKey || event.metaKey || event.altKey ? '' : event.key === 'Enter' ? '\r' : event.key
      const details = { type, key: event.key, code: event.code, windowsVirtualKeyCode: event.keyCode }
      const text = type === 'keyDown' && typed.length === 1 ? typed : undefined
      tell('view', id, 'key', { ...details, text, modifiers: modifiersOf(event) })
    }
    keys.addEventListener('keydown', press('keyDown'))
    keys.addEventListener('keyup', press('keyUp'))
    keys.addEventListener('compositionend', ({ data }) => {
      keys.value = ''
      tell('view', id, 'text', data)
    })
    const view = { host, canvas, drawn: 0 }
    views.set(id, view)
    return view
  }

  return {
    place: (id: number, { x, y, width, height }: { x: number; y: number; width: number; height: number }) => {
      const { style } = (views.get(id) ?? create(id)).host
      style.left = `${x}px`
      style.top = `${y}px`
      style.width = `${width}px`
      style.height = `${height}px`
    },
    remove: (id: number) => {
      views.get(id)?.host.remove()
      views.delete(id)
    },
    draw: async (id: number, picture: string) => {
      pictures += 1
      const turn = pictures
      const bytes = Uint8Array.from(atob(picture), (letter) => letter.charCodeAt(0))
      const image = await createImageBitmap(new Blob([bytes]))
      const view = views.get(id)
      // A larger picture may be read later than the next one.
      if (!view || view.drawn > turn) return
      view.drawn = turn
      const { canvas } = view
      if (canvas.width !== image.width) canvas.width = image.width
      if (canvas.height !== image.height) canvas.height = image.height
      canvas.getContext('2d')?.drawImage(image, 0, 0)
    },
  }
}
