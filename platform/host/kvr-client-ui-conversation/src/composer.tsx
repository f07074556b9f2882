import type { RenderSlot } from '@kestrove-ai/kvr-client'
import { IconButton, Spinner, Toast, WarningIcon } from '@kestrove-ai/kvr-client-ui-primitives'
import ArrowUp from 'lucide-react/icons/arrow-up'
import Square from 'lucide-react/icons/square'
import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from 'react'
import { readDraft, writeDraft } from './drafts.ts'
import { useTexts } from './texts.tsx'

export interface ComposerProps {
  sessionId: string
  running: boolean
  /** Fails with a sentence for the user, who then keeps the text. */
  send: (text: string) => Promise<void>
  stop: () => Promise<void>
  renderSlot: RenderSlot
  /** Stands above the card. */
  dock?: ReactNode
  /** Stands at the start of the row below the text. */
  children?: ReactNode
}

export function Composer({ sessionId, running, send, stop, renderSlot, dock, children }: ComposerProps) {
  const t = useTexts()
  const card = useRef<HTMLDivElement>(null)
  const field = useRef<HTMLTextAreaElement>(null)
  const [text, setText] = useState(() => readDraft(sessionId))
  const [sending, setSending] = useState(false)
  const [failure, setFailure] = useState('')
  useEffect(() => field.current?.focus({ preventScroll: true }), [])

  const write = (next: string) => {
    setText(next)
    writeDraft(sessionId, next)
  }
  const attempt = async (work: () => Promise<void>) => {
    setFailure('')
    try {
      await work()
    } catch (error) {
      setFailure(error instanceof Error ? error.message : String(error))
    }
  }
  const submit = async () => {
    const message = text.trim()
    if (!message || sending) return
    setSending(true)
    await attempt(async () => {
      await send(message)
      write('')
    })
    setSending(false)
    field.current?.focus({ preventScroll: true })
  }

  return (
    <div className="kvr-composer">
      {dock}
      {renderSlot('conversation.input.dock')}
      <div ref={card} className="kvr-composer-card" data-composer-card>
        {renderSlot('conversation.input.overlay')}
        <textarea
          ref={field}
          rows={1}
          value={text}
          readOnly={sending}
          placeholder={t(running ? 'composer.placeholderRunning' : 'composer.placeholder')}
          aria-label={t('composer.label')}
          onChange={(event) => write(event.target.value)}
          onKeyDown={(event) => {
            if (!sends(event)) return
            event.preventDefault()
            void submit()
          }}
        />
        <div className="kvr-composer-row">
          <div className="kvr-composer-choices">{children}</div>
          {running && (
            <IconButton
              label={t('composer.stop')}
              side="top"
              className="kvr-composer-stop"
              onClick={() => void attempt(stop)}
            >
              <Square size={12} fill="currentColor" aria-hidden />
            </IconButton>
          )}
          {(!running || text.trim()) && (
            <IconButton
              label={t(running ? 'composer.queue' : 'composer.send')}
              keys="Enter"
              side="top"
              className="kvr-composer-send"
              disabled={!text.trim() || sending}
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
  return key === 'Enter' && !(shiftKey || altKey || ctrlKey || metaKey || nativeEvent.isComposing || keyCode === 229)
}
