import type { ContextMenuItem, ContextMenuTarget } from './context-menus.tsx'
import type { Translate } from './slots.ts'

export const TEXT = 'text'

/** A place where text can be worked with: a field, or what is selected on the page. */
interface TextPlace {
  field?: HTMLElement
  selected: boolean
}

/** What the pointer is on, for the menu of text; nothing where there is no text to work with. */
export function textAt(element: Element): ContextMenuTarget | undefined {
  const field = fieldOf(element)
  if (field) return { kind: TEXT, value: { field, selected: hasSelection(field) } satisfies TextPlace }
  const selection = getSelection()
  const selected = Boolean(selection && !selection.isCollapsed && selection.containsNode(element, true))
  return selected ? { kind: TEXT, value: { selected } satisfies TextPlace } : undefined
}

/** `refused` is called when the browser doesn't let the page read the clipboard. */
export function textItems(t: Translate, { field, selected }: TextPlace, refused: () => void): ContextMenuItem[] {
  const item = (id: string, run: () => unknown, disabled = false) => ({
    id,
    label: t(id),
    disabled,
    // The menu had the focus, and these commands work where the focus is.
    run: () => {
      field?.focus({ preventScroll: true })
      run()
    },
  })
  const copy = item('copy', () => document.execCommand('copy'), !selected)
  if (!field) return [copy, item('selectAll', selectSurroundings)]
  const isReadOnly = field.matches(':read-only')
  return [
    item('cut', () => document.execCommand('cut'), !selected || isReadOnly),
    copy,
    item('paste', () => paste(field).catch(refused), isReadOnly),
    { ...item('selectAll', () => document.execCommand('selectAll')), separatorBefore: true },
  ]
}

const TEXT_FIELD = 'textarea, [contenteditable]:not([contenteditable=false])'
const NO_TEXT = ['button', 'checkbox', 'color', 'file', 'image', 'radio', 'range', 'reset', 'submit']

function fieldOf(element: Element): HTMLElement | undefined {
  const field = element.closest<HTMLElement>(`${TEXT_FIELD}, input`)
  if (!field || field.matches(':disabled')) return undefined
  return field instanceof HTMLInputElement && NO_TEXT.includes(field.type) ? undefined : field
}

function hasSelection(field: HTMLElement): boolean {
  // What a password field shows can't be copied.
  if (field instanceof HTMLInputElement && field.type === 'password') return false
  if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement)
    return field.selectionStart !== field.selectionEnd
  return !getSelection()?.isCollapsed
}

/** As if the keys had been used: whoever handles pasting in this field does so here too. */
async function paste(field: HTMLElement): Promise<void> {
  const clipboardData = new DataTransfer()
  for (const content of await navigator.clipboard.read()) {
    for (const type of content.types) {
      const data = await content.getType(type)
      if (type.startsWith('text/')) clipboardData.setData(type, await data.text())
      else clipboardData.items.add(new File([data], `image.${type.split('/')[1]}`, { type }))
    }
  }
  const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
  const text = clipboardData.getData('text/plain')
  if (field.dispatchEvent(event) && text) insert(field, text)
}

/**
 * The browser takes half a minute for 3,000 lines that come as if typed, and more for each the more there are.
 * What comes at once can't be taken back with the keys for that.
 */
const MOST_TYPED_LINES = 200

function insert(field: HTMLElement, text: string): void {
  const isLong = text.split('\n', MOST_TYPED_LINES + 1).length > MOST_TYPED_LINES
  if (!isLong || !(field instanceof HTMLTextAreaElement)) {
    document.execCommand('insertText', false, text)
    return
  }
  field.setRangeText(text, field.selectionStart, field.selectionEnd, 'end')
  field.dispatchEvent(new InputEvent('input', { inputType: 'insertFromPaste', bubbles: true }))
}

/** The text around the selection: one conversation or dialog, not the whole window. */
function selectSurroundings(): void {
  const selection = getSelection()
  const around = selection?.anchorNode?.parentElement?.closest('[role=log], [role=dialog], main, body')
  if (around) selection?.selectAllChildren(around)
}
