/** Answers whether the text is on the clipboard now; with `markup`, a letter gets that in its place. */
export async function writeClipboard(text: string, markup?: string): Promise<boolean> {
  try {
    const kinds = { 'text/plain': text, ...(markup && { 'text/html': markup }) }
    await navigator.clipboard.write([new ClipboardItem(kinds)])
    return true
  } catch {
    // The clipboard refuses pages that have lost the focus; the old command still works after a click.
    return copyBySelection(text)
  }
}

function copyBySelection(text: string): boolean {
  const focused = document.activeElement
  const area = document.createElement('textarea')
  area.value = text
  area.style.cssText = 'position:fixed;opacity:0'
  document.body.append(area)
  area.select()
  try {
    return document.execCommand('copy')
  } finally {
    area.remove()
    if (focused instanceof HTMLElement) focused.focus({ preventScroll: true })
  }
}
