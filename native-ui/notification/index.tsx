import ArrowUpRight from 'lucide-react/icons/arrow-up-right'
import X from 'lucide-react/icons/x'
import type { MouseEvent, RefObject, SubmitEvent } from 'react'
import { useLayoutEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { NativeUiButton } from '../kit/button.tsx'
import { NativeUiInput } from '../kit/input.tsx'
import type { Card } from './card.ts'
import { readCard } from './card.ts'

const TEXTS = {
  en: { close: 'Close', reply: 'Quick reply' },
  zh: { close: '关闭', reply: '快捷回复' },
}
const OPEN = 'open'
const ALLOW = 'allow'
const MAX_REPLY_LENGTH = 1200
/** The user can't have read a card by then: a click that comes so early was meant for what was there before. */
const UNREAD_MS = 500

const locale = new URLSearchParams(location.search).get('locale') === 'zh' ? 'zh' : 'en'
const texts = TEXTS[locale]
document.documentElement.lang = locale
const root = createRoot(document.getElementById('root')!)
let shown = 0
let shownAt = 0

addEventListener('kvr-attention', ({ detail }: CustomEventInit<unknown>) => {
  const card = readCard(detail)
  if (!card) return
  shown += 1
  shownAt = performance.now()
  // From the end of this event on, answers are taken for this card, so the one before must be gone by then.
  flushSync(() => root.render(<AttentionCard key={shown} card={card} />))
})
addEventListener(
  'click',
  (event) => {
    // Keys and assistive technology click without a count.
    if (!event.detail || event.timeStamp - shownAt >= UNREAD_MS) return
    event.preventDefault()
    event.stopImmediatePropagation()
  },
  true,
)
addEventListener('keydown', ({ key, isComposing }) => {
  if (key === 'Escape' && !isComposing) answer('dismiss')
})

/** The main process stops every navigation of this window and reads its address. */
function answer(decision: string, query?: Record<string, string>) {
  location.href = `kvr-attention://${decision}${query ? `?${new URLSearchParams(query)}` : ''}`
}

function AttentionCard({ card: { title, body, actions, reply } }: { card: Card }) {
  const open = actions.find(({ id }) => id === OPEN)
  const text = useRef<HTMLParagraphElement>(null)
  const isWhole = useFits(text)
  // Nobody can allow what lies out of sight.
  const choices = actions.filter(({ id }) => id !== OPEN && (id !== ALLOW || isWhole))
  const openByCard = ({ target }: MouseEvent) => {
    if ((target as Element).closest('button, form') || String(getSelection())) return
    answer('open')
  }
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: keys have the button in its header
    <main onClick={openByCard}>
      <header>
        {open ? (
          <NativeUiButton
            variant="ghost"
            aria-label={open.label}
            title={open.label}
            onClick={() => answer('action', { id: OPEN })}
          >
            <Brand />
            <ArrowUpRight size={14} aria-hidden />
          </NativeUiButton>
        ) : (
          <span>
            <Brand />
          </span>
        )}
        <NativeUiButton
          variant="ghost"
          size="icon"
          aria-label={texts.close}
          title={texts.close}
          onClick={() => answer('dismiss')}
        >
          <X size={14} aria-hidden />
        </NativeUiButton>
      </header>
      <h1 lang={languageOf(title)}>{title}</h1>
      <p ref={text} lang={languageOf(body)}>
        {body}
      </p>
      {reply && <Reply {...reply} />}
      {choices.length > 0 && (
        <footer>
          {choices.map(({ id, label, primary }) => (
            <NativeUiButton key={id} variant={primary ? 'default' : 'outline'} onClick={() => answer('action', { id })}>
              {label}
            </NativeUiButton>
          ))}
        </footer>
      )}
    </main>
  )
}

/** A reader has a voice for each language, and what an agent has said need not be in that of the card. */
function languageOf(text: string): string | undefined {
  if (/[\p{Script=Hiragana}\p{Script=Katakana}]/u.test(text)) return 'ja'
  return /\p{Script=Han}/u.test(text) ? 'zh' : undefined
}

/** Whether all of the element's content can be seen without scrolling. */
function useFits(content: RefObject<HTMLElement | null>): boolean {
  const [fits, setFits] = useState(false)
  useLayoutEffect(() => {
    const element = content.current!
    const look = () => setFits(element.scrollHeight <= element.clientHeight)
    look()
    const observer = new ResizeObserver(look)
    observer.observe(element)
    return () => observer.disconnect()
  }, [content])
  return fits
}

function Reply({ placeholder, submitLabel }: NonNullable<Card['reply']>) {
  const [text, setText] = useState('')
  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    if (text.trim()) answer('reply', { text: text.trim() })
  }
  return (
    <form aria-label={texts.reply} onSubmit={submit}>
      <NativeUiInput
        value={text}
        placeholder={placeholder}
        aria-label={placeholder}
        maxLength={MAX_REPLY_LENGTH}
        onChange={({ currentTarget }) => setText(currentTarget.value)}
      />
      <NativeUiButton type="submit" disabled={!text.trim()}>
        {submitLabel}
      </NativeUiButton>
    </form>
  )
}

/** The application's mark beside its name. */
function Brand() {
  return (
    <>
      <svg className="mark" viewBox="0 0 16 16" width="16" height="16" aria-hidden="true">
        <path d="M2.6 3 L8 13 L9.9 9.4 M11.6 6.2 L13.4 3" />
      </svg>
      Velquarin
    </>
  )
}
