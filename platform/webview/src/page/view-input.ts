import type { ProtocolSession } from '../browser/protocol.ts'
import { pressCommand } from './keyboard.ts'
import type { Editing } from './manners.ts'
import { EDITING } from './manners.ts'

/** What a key does in a text field besides being pressed. */
const KEYS: Record<string, string> = { a: 'selectAll', c: 'copy', v: 'paste', x: 'cut', y: 'redo', z: 'undo' }
const SHIFTED: Record<string, string> = { v: 'pasteAndMatchStyle', z: 'redo' }
const OPERATIONS: Record<string, number> = {
  none: 0,
  copy: 1,
  link: 2,
  copyLink: 3,
  move: 16,
  copyMove: 17,
  linkMove: 18,
}
const ANY_OPERATION = 19

interface Place {
  x: number
  y: number
  modifiers: number
}

interface DragData {
  items: { mimeType: string; data: string }[]
  files?: string[]
  dragOperationsMask: number
}

/** Does in a page what the user did to its picture. */
export class ViewInput {
  readonly #session: ProtocolSession
  /** What the user drags from one place of the page to another. */
  #dragged: DragData | undefined
  pressed = { x: 0, y: 0 }

  constructor(session: ProtocolSession) {
    this.#session = session
    // The browser's own drag would take the pointer away, and begin in a window that nobody sees.
    session.tell('Input.setInterceptDrags', { enabled: true })
    session.on('Input.dragIntercepted', ({ data }) => {
      this.#dragged = data
      this.#drag('dragEnter', { ...this.pressed, modifiers: 0 }, data)
    })
  }

  mouse(input: Place & { type: string; [detail: string]: unknown }) {
    const { type, x, y, modifiers } = input
    const dragged = this.#dragged
    if (dragged && type === 'mouseMoved') return this.#drag('dragOver', { x, y, modifiers }, dragged)
    if (dragged && type === 'mouseReleased') {
      this.#dragged = undefined
      this.#drag('drop', { x, y, modifiers }, dragged)
    }
    if (type === 'mousePressed') this.pressed = { x, y }
    this.#session.tell('Input.dispatchMouseEvent', input)
  }

  key(input: { type: string; key: string; modifiers: number }) {
    const keys = input.modifiers & 8 ? SHIFTED : KEYS
    const editing = input.modifiers & 6 && input.type === 'keyDown' && keys[input.key.toLowerCase()]
    this.#session.tell('Input.dispatchKeyEvent', { ...input, commands: editing ? [editing] : undefined })
  }

  /** A command of a menu. */
  edit(editing: Editing) {
    void pressCommand(this.#session, EDITING[editing], editing).catch(() => undefined)
  }

  /** What an input method has composed so far. */
  compose(text: string) {
    this.#session.tell('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  }

  text(text: string) {
    this.#session.tell('Input.insertText', { text })
  }

  /** Something comes from outside of the page. Until it is dropped, only its kinds are known. */
  drag({ type, x, y, modifiers, items, effectAllowed }: any, files: string[]) {
    const dragOperationsMask = OPERATIONS[effectAllowed] ?? ANY_OPERATION
    const data = { items, files, dragOperationsMask }
    const place = { x, y, modifiers }
    // Only an entering one brings its data along.
    if (type === 'drop') this.#drag('dragEnter', place, data)
    this.#drag(type, place, data)
  }

  #drag(type: string, place: Place, data: DragData) {
    this.#session.tell('Input.dispatchDragEvent', { type, ...place, data })
  }
}
