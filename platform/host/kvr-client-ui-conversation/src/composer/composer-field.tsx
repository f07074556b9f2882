import type { InputReference } from '@kestrove-ai/kvr-client-ui-input-trigger/client'
import type { ComponentProps, PointerEvent, RefObject } from 'react'
import { useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef } from 'react'
import type { ComposerInput, Writing } from './composer-input.ts'
import { outsideReferences, type Piece, piecesOf, withoutBrokenReferences } from './draft-text.ts'
import { ReferenceIcon } from './reference-icon.tsx'

interface ComposerFieldProps extends ComponentProps<'textarea'> {
  input: ComposerInput
  writing: Writing
  field: RefObject<HTMLTextAreaElement | null>
  /** Where the next letter goes. */
  onCaret: (place: number) => void
}

/**
 * The text of a message. The browser edits it as plain text; behind it stands the same text once more,
 * of which only the frames and icons of its references are seen.
 */
export function ComposerField({ input, writing, field, onCaret, ...rest }: ComposerFieldProps) {
  const { text, references } = writing
  const pieces = useMemo(() => piecesOf(text, references), [text, references])
  const hasReferences = pieces.some(({ reference }) => reference)
  // Not as a property: React would write each letter into the page's source too, and the browser then takes back
  // letter by letter what was typed in one go.
  useLayoutEffect(() => {
    const area = field.current!
    if (area.value !== text) area.value = text
  })
  useEditing(input, field, pieces)
  useCaret(field, pieces, onCaret)

  const copy = (event: React.ClipboardEvent<HTMLTextAreaElement>) => {
    const { selectionStart, selectionEnd } = event.currentTarget
    if (!hasReferences || selectionStart === selectionEnd) return
    event.preventDefault()
    event.clipboardData.setData('text/plain', input.wordsBetween(selectionStart, selectionEnd))
    if (event.type === 'cut') document.execCommand('delete')
  }

  return (
    <div className="kvr-composer-text">
      {hasReferences && (
        <div className="kvr-composer-references" aria-hidden>
          {pieces.map(({ start, text, reference }) =>
            reference ? (
              <mark key={start}>
                <ReferenceIcon name={reference.label} appearance={reference.appearance} />
                {text}
              </mark>
            ) : (
              text
            ),
          )}
          {/* The last line has its height before anything stands in it. */}
          {'\u200b'}
        </div>
      )}
      <textarea
        {...rest}
        ref={field}
        rows={1}
        defaultValue=""
        onChange={(event) => input.write(withoutBrokenReferences(pieces, event.target.value, references))}
        onCopy={copy}
        onCut={copy}
        onPointerMove={(event) => {
          const place = event.currentTarget.parentElement!
          place.title = (hasReferences && referenceAt(place, pieces, event)?.clipboardText) || ''
        }}
      />
    </div>
  )
}

/** Edits the field as the keyboard does, so that each change can be taken back with the keys for that. */
function useEditing(input: ComposerInput, field: RefObject<HTMLTextAreaElement | null>, pieces: readonly Piece[]) {
  const onBeforeInput = useEffectEvent((event: InputEvent) => {
    const area = field.current!
    const caret = area.selectionStart
    if (caret !== area.selectionEnd || !event.inputType.startsWith('delete')) return
    const edge = event.inputType.endsWith('Backward') ? 'end' : 'start'
    const beside = pieces.find((piece) => piece.reference && piece[edge] === caret)
    if (!beside) return
    event.preventDefault()
    area.setSelectionRange(beside.start, beside.end)
    document.execCommand('delete')
  })
  useEffect(() => {
    const area = field.current!
    area.addEventListener('beforeinput', onBeforeInput)
    input.editField = (start, end, words) => {
      // Whoever has added something with a button, or dropped it, goes on writing.
      const { activeElement } = document
      if (activeElement === document.body || area.closest('[data-composer-card]')!.contains(activeElement))
        area.focus({ preventScroll: true })
      if (document.activeElement !== area) return false
      area.setSelectionRange(start, end)
      return document.execCommand(words ? 'insertText' : 'delete', false, words)
    }
    return () => {
      area.removeEventListener('beforeinput', onBeforeInput)
      input.editField = undefined
    }
  }, [input, field])
}

/** Keeps the caret and the selection out of references, which are one sign each, and tells where the caret is. */
function useCaret(
  field: RefObject<HTMLTextAreaElement | null>,
  pieces: readonly Piece[],
  onCaret: (place: number) => void,
) {
  const selection = useRef<[start: number, end: number]>([0, 0])
  const follow = useEffectEvent(() => {
    const area = field.current!
    // While the mouse is still selecting, nothing may move the selection.
    if (document.activeElement !== area || area.matches(':active')) return
    const [startBefore, endBefore] = selection.current
    let start = area.selectionStart
    let end = area.selectionEnd
    const isCaret = start === end
    end = outsideReferences(pieces, end, endBefore)
    start = isCaret ? end : outsideReferences(pieces, start, startBefore)
    if (start !== area.selectionStart || end !== area.selectionEnd)
      area.setSelectionRange(start, end, area.selectionDirection)
    selection.current = [start, end]
    onCaret(end)
  })
  // React's own event never comes to a field that got the focus while the page was being drawn, as after a card was
  // answered or a dialog closed.
  useEffect(() => {
    // "selectionchange" comes late: keys that follow each other quickly have moved the caret again by then.
    const types = ['selectionchange', 'keydown', 'keyup', 'mouseup']
    for (const type of types) document.addEventListener(type, follow)
    return () => {
      for (const type of types) document.removeEventListener(type, follow)
    }
  }, [])
}

function referenceAt(
  place: HTMLElement,
  pieces: readonly Piece[],
  { clientX: x, clientY: y }: PointerEvent,
): InputReference | undefined {
  const isOver = ({ left, right, top, bottom }: DOMRect) => left <= x && x <= right && top <= y && y <= bottom
  const marks = [...place.querySelectorAll('mark')]
  const index = marks.findIndex((mark) => [...mark.getClientRects()].some(isOver))
  return pieces.flatMap(({ reference }) => reference ?? [])[index]
}
