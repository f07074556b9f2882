/*
 * Draws the field in which a message is written, with its images, trigger menu and buttons, and
 * carries the message through sending. Text changes pass through one function that updates both
 * the React state and the stored draft, and raises a counter that tells whether a span measured
 * earlier still fits. Sending empties the field first and then waits: success clears the images
 * and hands what was typed meanwhile to the session's own draft, failure puts the words back.
 * Failed sends, failed stops and refused files share one error toast.
 */
import { IMAGE_LIMITS } from '@kestrove-ai/kvr-api-remotes'
import type { SessionBinding } from '@kestrove-ai/kvr-api-remotes/client'
import type { RenderSlot } from '@kestrove-ai/kvr-client'
import { useStore } from '@kestrove-ai/kvr-client-store'
import type { InputSource, InputSpan } from '@kestrove-ai/kvr-client-ui-input-trigger/client'
import { IconButton, Spinner, Toast, WarningIcon } from '@kestrove-ai/kvr-client-ui-primitives'
import ArrowUp from 'lucide-react/icons/arrow-up'
import Plus from 'lucide-react/icons/plus'
import Square from 'lucide-react/icons/square'
import { type KeyboardEvent, type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react'
import { draftImages } from './draft-images.ts'
import { readDraft, writeDraft } from './drafts.ts'
import { useTexts } from './texts.tsx'
import { triggerAt, useTriggerMenu } from './trigger-menu.tsx'

export interface ComposerProps {
  session: SessionBinding
  /** Nothing has been said in it yet. */
  isNew: boolean
  /**
   * Does not block sending: it brings the stop button and changes the texts, and the send button
   * then stands there only while there is something to send.
   */
  running: boolean
  /** While the agent is out of reach, what is written waits. */
  reachable: boolean
  /** Fails with a sentence for the user, who then keeps the text. */
  send: (text: string, attachmentIds: string[]) => Promise<void>
  /**
   * A rejection is shown in the toast, as with a failed send.
   */
  stop: () => Promise<void>
  sources: readonly InputSource[]
  renderSlot: RenderSlot
  /** Stands above the card. */
  dock?: ReactNode
  /** What can be settled before the first message; with it the buttons stand below the text. */
  children?: ReactNode
}

export function Composer(props: ComposerProps) {
  const { session, isNew, running, reachable, send, stop, sources, renderSlot, dock, children } = props
  const t = useTexts()
  const card = useRef<HTMLDivElement>(null)
  const field = useRef<HTMLTextAreaElement>(null)
  const chooser = useRef<HTMLInputElement>(null)
  // New conversations share their draft: another folder means another conversation, with the same words.
  const [draftId, setDraftId] = useState(isNew ? 'new' : session.sessionId)
  // The stored draft is read once, on mount. Later changes of the draft's id leave the text in the
  // field as it is.
  const [{ text, rev }, setDraft] = useState(() => ({ text: readDraft(draftId), rev: 0 }))
  const [caret, setCaret] = useState(-1)
  const [sending, setSending] = useState(false)
  const [failure, setFailure] = useState('')
  const images = draftImages(draftId)
  const { attachments, uploads } = useStore(images)
  const attachmentIds = images.sendable()
  // Images alone are enough, blanks alone are not: "  " without an image stays unsendable. An
  // undefined list of ids holds the message back even when there is text.
  const ready = Boolean(text.trim() || attachments.length) && attachmentIds !== undefined && reachable && !sending

  const addFiles = (files: readonly File[]) => {
    if (!images.add(files)) setFailure(t('attachment.refused', { max: IMAGE_LIMITS.maxImagesPerMessage }))
  }
  // Every change of the text has to come through here, otherwise the stored draft and `rev` no
  // longer match what the field shows.
  const write = (next: string) => {
    setDraft((draft) => ({ text: next, rev: draft.rev + 1 }))
    writeDraft(draftId, next)
  }
  // Changes the field itself first, which puts the caret behind the inserted words, and then takes
  // the state from it. React finds the value already in place and leaves the caret alone.
  const replace = ({ start, end }: Omit<InputSpan, 'draftRev'>, inserted: string) => {
    const area = field.current!
    area.setRangeText(inserted, start, end, 'end')
    write(area.value)
    setCaret(area.selectionEnd)
  }
  // Several sources may share a trigger, which is then looked for once.
  const triggers = [...new Set(sources.map((source) => source.trigger))]
  const menu = useTriggerMenu(session, sources, triggerAt(text, caret, triggers), replace, rev)

  // On mount the caret goes behind a restored draft, so that typing continues it.
  useEffect(() => {
    const area = field.current!
    area.focus({ preventScroll: true })
    area.setSelectionRange(area.value.length, area.value.length)
  }, [])
  // Answers false for a span measured at an older `rev`, since its places may now point at other
  // words. An empty reference removes the span and adds no blank.
  const insertReference = useEffectEvent((span: InputSpan, reference: string) => {
    if (span.draftRev !== rev) return false
    replace(span, reference && `${reference} `)
    return true
  })
  // Subscribes once per session. The handler is an effect event, so it still sees the latest `rev`
  // and draft.
  useEffect(
    () =>
      session.scope.on('slash/input-insert-reference', ({ span, reference }) =>
        insertReference(span, reference.clipboardText),
      ),
    [session],
  )

  // Never rejects, so callers may leave its promise unawaited and code after an `await` of it
  // still runs.
  const attempt = async (work: () => Promise<void>) => {
    setFailure('')
    try {
      await work()
    } catch (error) {
      setFailure(error instanceof Error ? error.message : String(error))
    }
  }
  const submit = async () => {
    // Enter comes here without passing the disabled button, so the check is repeated; it also
    // stops a second send while one is on its way.
    if (!ready) return
    setSending(true)
    // What is typed from now on belongs to the next message.
    write('')
    await attempt(async () => {
      try {
        await send(text.trim(), attachmentIds)
      } catch (error) {
        // `text` is still the message as it was at sending, while the stored draft holds what was
        // typed since. "a" with "b" typed meanwhile becomes "a\nb"; an empty half leaves no line
        // break.
        write([text, readDraft(draftId)].filter(Boolean).join('\n'))
        // Thrown on, so that the steps after a success are skipped and the reason reaches the
        // toast.
        throw error
      }
      images.clear()
      // Read before anything is written: when the draft already belongs to this session, both
      // writes below go to the same id, and emptying it last would lose the newer words. Otherwise
      // the shared draft is left empty for the next new conversation.
      const next = readDraft(draftId)
      writeDraft(draftId, '')
      writeDraft(session.sessionId, next)
      setDraftId(session.sessionId)
    })
    setSending(false)
    field.current?.focus({ preventScroll: true })
  }

  return (
    <div className="kvr-composer">
      {dock}
      {renderSlot('conversation.input.dock')}
      <div ref={card} className="kvr-composer-card" data-composer-card data-tall={children ? true : undefined}>
        {renderSlot('conversation.input.overlay')}
        {menu.menu}
        {renderSlot('conversation.input.attachments', {
          attachments,
          uploads,
          canAcceptDrop: !sending,
          onAddFiles: addFiles,
          onRemoveAttachment: images.remove,
          onRetryFile: images.retry,
          uploadFailureText: (reason: string) => reason,
        })}
        <textarea
          ref={field}
          rows={1}
          value={text}
          placeholder={t(running ? 'composer.placeholderRunning' : 'composer.placeholder')}
          aria-label={t('composer.label')}
          {...menu.fieldProps}
          onChange={(event) => write(event.target.value)}
          onSelect={(event) => setCaret(event.currentTarget.selectionEnd)}
          onPaste={(event) => {
            // What comes from a document brings its text too, which is then what was meant.
            const { files, types } = event.clipboardData
            // Left to the browser, which pastes the text as usual.
            if (!files.length || types.includes('text/plain')) return
            event.preventDefault()
            addFiles([...files])
          }}
          onKeyDown={(event) => {
            // The open menu gets the key first; one that it has used must not send the message as
            // well.
            if (menu.press(event) || !sends(event)) return
            event.preventDefault()
            void submit()
          }}
        />
        <div className="kvr-composer-start">
          <IconButton
            label={t('attachment.add')}
            side="top"
            disabled={sending}
            onClick={() => chooser.current!.click()}
          >
            <Plus size={18} aria-hidden />
          </IconButton>
          <input
            ref={chooser}
            type="file"
            multiple
            hidden
            accept={IMAGE_LIMITS.mediaTypes.join()}
            onChange={(event) => {
              // Copied into an array before the input is reset, which empties its file list.
              addFiles([...(event.target.files ?? [])])
              // Without this, choosing the same file again would raise no change event.
              event.target.value = ''
            }}
          />
          {children}
        </div>
        <div className="kvr-composer-end">
          {running && (
            <IconButton
              label={t('composer.stop')}
              side="top"
              className="kvr-composer-stop"
              onClick={() => {
                // The button goes with the answer, and would take the keyboard along.
                field.current?.focus({ preventScroll: true })
                void attempt(stop)
              }}
            >
              <Square size={12} fill="currentColor" aria-hidden />
            </IconButton>
          )}
          {(!running || text.trim() || attachments.length > 0) && (
            <IconButton
              label={t(running ? 'composer.queue' : 'composer.send')}
              keys="Enter"
              side="top"
              className="kvr-composer-send"
              disabled={!ready}
              onClick={() => void submit()}
            >
              {sending ? <Spinner /> : <ArrowUp size={17} strokeWidth={2.25} aria-hidden />}
            </IconButton>
          )}
        </div>
      </div>
      {failure && (
        <Toast
          key={failure}
          text={failure}
          look="error"
          icon={<WarningIcon />}
          holdMs={8000}
          anchor={card.current}
          onDone={() => setFailure('')}
        />
      )}
    </div>
  )
}

/** Enter alone sends. While an input method composes, Enter takes its suggestion. */
function sends({ key, shiftKey, altKey, ctrlKey, metaKey, keyCode, nativeEvent }: KeyboardEvent): boolean {
  // Some browsers end the composition before they report its Enter, so `isComposing` is already
  // false; key code 229 still marks the key as the input method's.
  return key === 'Enter' && !(shiftKey || altKey || ctrlKey || metaKey || nativeEvent.isComposing || keyCode === 229)
}
