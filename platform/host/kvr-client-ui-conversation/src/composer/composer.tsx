import { IMAGE_LIMITS } from '@kestrove-ai/kvr-api-remotes'
import type { SessionBinding } from '@kestrove-ai/kvr-api-remotes/client'
import type { RenderSlot } from '@kestrove-ai/kvr-client'
import { useStore } from '@kestrove-ai/kvr-client-store'
import type { InputSource } from '@kestrove-ai/kvr-client-ui-input-trigger/client'
import {
  fileSizeText,
  giveLetters,
  IconButton,
  named,
  Spinner,
  Toast,
  WarningIcon,
} from '@kestrove-ai/kvr-client-ui-primitives'
import ArrowUp from 'lucide-react/icons/arrow-up'
import Plus from 'lucide-react/icons/plus'
import Square from 'lucide-react/icons/square'
import { type KeyboardEvent, type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react'
import { useTexts } from '../use-texts.ts'
import { ComposerField } from './composer-field.tsx'
import type { ComposerInput, Deliver } from './composer-input.ts'
import { useComposition } from './composition.ts'
import { LARGEST_PHOTOGRAPH } from './fitting-image.ts'
import { useStrayKeys } from './stray-keys.ts'
import { triggerAt, useTriggerMenu } from './trigger-menu.tsx'

export interface ComposerProps {
  session: SessionBinding
  input: ComposerInput
  /** At first the keyboard stays with whatever has it, such as the list of conversations. */
  leavesFocus?: boolean
  running: boolean
  /** Something works for the conversation beside its turn, or after it. */
  working?: boolean
  /** While the agent is out of reach, what is written waits. */
  reachable: boolean
  /** Fails with a sentence for the user, who then keeps the text. */
  send: Deliver
  stop: () => void
  /** Takes up the latest message. */
  takeUpLast: () => void
  sources: readonly InputSource[]
  renderSlot: RenderSlot
  /** Stands above the card. */
  dock?: ReactNode
  /** What can be settled before the first message; with it the buttons stand below the text. */
  children?: ReactNode
}

const DROP_LIMITS = {
  size: fileSizeText(LARGEST_PHOTOGRAPH),
  count: IMAGE_LIMITS.maxImagesPerMessage,
}

export function Composer(props: ComposerProps) {
  const {
    session,
    input,
    leavesFocus,
    running,
    working,
    reachable,
    send,
    stop,
    takeUpLast,
    sources,
    renderSlot,
    dock,
    children,
  } = props
  const t = useTexts()
  const card = useRef<HTMLDivElement>(null)
  const field = useRef<HTMLTextAreaElement>(null)
  const chooser = useRef<HTMLInputElement>(null)
  const [caret, setCaret] = useState(-1)
  const writing = useStore(input.writing)
  const uploads = useStore(input.attachments.uploads)
  const { text, notice } = writing
  const sending = writing.phase === 'sending'
  const attachments = input.attachments.resolve(writing.attachmentIds)
  const ready = reachable && input.isReady()
  const triggers = [...new Set(sources.map((source) => source.trigger))]
  const menu = useTriggerMenu({ session, sources, at: triggerAt(text, caret, triggers), input })
  const write = () => field.current?.focus({ preventScroll: true })
  const composition = useComposition(() => submit())
  useStrayKeys(field)
  // What was said here is old when the conversation is opened again.
  useEffect(() => () => input.dismiss(), [input])

  const begin = useEffectEvent(() => {
    if (!leavesFocus || document.activeElement === document.body) giveLetters(field.current!)
  })
  useEffect(() => {
    // The focus has the browser lay out the page, which at the start can wait for what else this frame brings.
    const frame = requestAnimationFrame(begin)
    return () => cancelAnimationFrame(frame)
  }, [])

  const addFiles = (files: readonly File[]) => {
    const refusal = input.addFiles(files)
    if (refusal) input.notify('error', t(refusal.key, refusal.values))
    write()
  }
  // Nothing goes without it, and it may have been scrolled out of sight.
  const failed = attachments.find(({ id }) => uploads.get(id)?.status === 'failed')
  const submit = () => {
    // Whoever is faster than the message before sends the next one behind it.
    if (ready || (reachable && sending)) void input.send(send)
    else if (failed) {
      const { reason } = uploads.get(failed.id)!
      input.notify('error', named(failed.file.name, t(reason || 'file.uploadFailed')))
    }
    write()
  }

  return (
    <div className="kvr-composer">
      {dock}
      {renderSlot('conversation.input.dock')}
      <div ref={card} className="kvr-composer-card" data-composer-card data-tall={children ? true : undefined}>
        {renderSlot('conversation.input.overlay')}
        {menu.menu}
        <div className="kvr-composer-files">
          {renderSlot('conversation.input.attachments', {
            attachments,
            uploads,
            canAcceptDrop: !sending,
            onAddFiles: addFiles,
            onRemoveAttachment: (id: string) => {
              input.removeAttachment(id)
              write()
            },
            onRetryFile: (id: string) => input.attachments.retry(id),
            uploadFailureText: t,
            dropLimits: DROP_LIMITS,
          })}
        </div>
        <ComposerField
          input={input}
          writing={writing}
          field={field}
          placeholder={t(running ? 'composer.placeholderRunning' : 'composer.placeholder')}
          aria-label={t('composer.label')}
          {...menu.fieldProps}
          {...composition.fieldProps}
          onCaret={setCaret}
          onPaste={(event) => {
            // What comes from a document brings its text too, which is then what was meant.
            const { files, types } = event.clipboardData
            if (!files.length || types.includes('text/plain')) return
            event.preventDefault()
            addFiles([...files])
          }}
          onKeyDown={(event) => {
            if (menu.press(event) || turnsPage(event)) return
            const isEmpty = !text && !attachments.length && !sending
            if (!isPlain(event, 'Enter') && !(isEmpty && isPlain(event, 'ArrowUp'))) return
            event.preventDefault()
            if (event.key === 'Enter') submit()
            else takeUpLast()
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
            onChange={(event) => {
              addFiles([...(event.target.files ?? [])])
              event.target.value = ''
            }}
          />
          {children}
        </div>
        <div className="kvr-composer-end">
          {(running || working) && (
            <IconButton
              label={t(running ? 'composer.stop' : 'composer.stopOthers')}
              side="top"
              className="kvr-composer-stop"
              onClick={() => {
                // The button goes with the answer, and would take the keyboard along.
                write()
                stop()
              }}
            >
              <Square size={12} fill="currentColor" aria-hidden />
            </IconButton>
          )}
          <IconButton
            label={t(running ? 'composer.queue' : 'composer.send')}
            keys="Enter"
            side="top"
            className="kvr-composer-send"
            disabled={!ready}
            {...composition.sendProps}
          >
            {sending ? <Spinner /> : <ArrowUp size={17} strokeWidth={2.25} aria-hidden />}
          </IconButton>
        </div>
      </div>
      {notice && (
        <Toast
          key={notice.serial}
          text={t(notice.text)}
          {...(notice.kind === 'error' && { look: 'error', icon: <WarningIcon />, holdMs: 8000 })}
          anchor={card.current}
          // Before the first message there is room only below.
          side={children ? 'bottom' : 'top'}
          onDone={() => input.dismiss()}
        />
      )}
    </div>
  )
}

/** Whether the key is pressed alone. While an input method composes, Enter and the arrows are for its suggestions. */
function isPlain(event: KeyboardEvent, key: string): boolean {
  const { shiftKey, altKey, ctrlKey, metaKey, keyCode, nativeEvent } = event
  return event.key === key && !(shiftKey || altKey || ctrlKey || metaKey || nativeEvent.isComposing || keyCode === 229)
}

/** The keys that turn pages are for the conversation, as long as the text itself has no pages to turn. */
function turnsPage(event: KeyboardEvent<HTMLElement>): boolean {
  const direction = { PageUp: -1, PageDown: 1 }[event.key]
  const place = event.currentTarget.parentElement!
  const log = event.currentTarget.closest('[data-conversation-content]')?.querySelector('[role=log]')
  if (!direction || !log || place.scrollHeight > place.clientHeight) return false
  event.preventDefault()
  log.scrollBy({ top: direction * log.clientHeight * 0.9 })
  return true
}
