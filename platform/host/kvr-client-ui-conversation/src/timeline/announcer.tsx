import { named } from '@kestrove-ai/kvr-client-ui-primitives'
import { type RefObject, useEffect, useRef, useState } from 'react'
import { reasonIn } from '../cards/request-reason.ts'
import type { Chat } from '../chat.ts'
import { useTexts } from '../use-texts.ts'

/** Longer answers are better read in the conversation itself. */
const MOST_CHARACTERS = 1500
/** Long enough to be picked up; afterwards the text would only be found twice on the page. */
const STAYS_MS = 2000

/** Tells those who hear the page what is new: an answer when it is complete, and what waits for them. */
export function Announcer({ chat, content }: { chat: Chat; content: RefObject<HTMLElement | null> }) {
  const t = useTexts()
  const [text, setText] = useState('')
  const last = chat.turns[chat.order.at(-1)!]
  const running = last && !last.end ? last.id : undefined
  const ran = useRef(running)
  useEffect(() => {
    const ended = ran.current
    ran.current = running
    if (!ended || running) return
    // What an agent says between its steps comes before the answer.
    const answers = content.current!.querySelectorAll<HTMLElement>('.kvr-turn[data-last] > * > .kvr-markdown')
    // biome-ignore lint/performance/useDomNodeTextContent: it has lines between items of a list, and room between cells
    setText([...answers].at(-1)?.innerText.slice(0, MOST_CHARACTERS) ?? '')
  }, [running, content])

  const asked = chat.requests.at(-1)
  const question =
    asked?.kind === 'approval'
      ? named(t('request.approval'), reasonIn(t, asked.displayReason, asked.detail).slice(0, MOST_CHARACTERS))
      : asked && [t('request.question'), ...asked.questions.map((one) => one.text)].join('\n')
  useEffect(() => {
    if (question) setText(question)
  }, [question])

  useEffect(() => {
    if (!text) return
    const timer = setTimeout(() => setText(''), STAYS_MS)
    return () => clearTimeout(timer)
  }, [text])
  return (
    <div className="kvr-hidden" role="status" style={{ whiteSpace: 'pre' }}>
      {text}
    </div>
  )
}
