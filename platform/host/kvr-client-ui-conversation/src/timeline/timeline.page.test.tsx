import { createRef } from 'react'
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import type { Chat, ChatNode, ChatTurn } from '../chat.ts'
import { draw, soon, wear } from '../test-page.tsx'
import { en } from '../texts/en.ts'
import { Texts } from '../use-texts.ts'
import { answerMarkup } from './copy-selection.ts'
import { prepareTimeline } from './lazy-timeline.tsx'
import { styles, type TimelineHandle, TimelineView } from './timeline.tsx'
import { pagesOf } from './timeline-pages.ts'
import { Turn, type TurnActions } from './turn.tsx'

const actions: TurnActions = {
  send: () => {},
  resume: () => {},
  answer: async () => {},
  openSettings: () => {},
  readOutput: async () => '',
  openOutput: () => {},
  answerActions: () => null,
}

const chat = (turns: number, lines = 3): Chat => {
  const order = Array.from({ length: turns }, (_, index) => `t${index}`)
  const text = (id: string) => `Answer ${id}\n\n${'line\n\n'.repeat(lines)}`
  return {
    requests: [],
    order,
    turns: Object.fromEntries(
      order.map((id) => [
        id,
        { id, end: 'completed', nodes: [{ kind: 'text', id: `${id}x`, messageId: id, text: text(id) }] },
      ]),
    ),
  }
}

test('what a subagent reports is not shown as words of the user', async () => {
  const content = [{ type: 'text', text: 'Seven roses' }] as const
  const node = { kind: 'user-message', id: 'm', content, report: 'subagent.report' } as const
  const { place } = draw(<Turn turn={{ id: 'a', nodes: [node] }} last actions={actions} />)
  expect(place.querySelector('.kvr-question')).toBeNull()
  await userEvent.click(place.querySelector('summary')!)
  await soon(() => expect(place.textContent).toContain('Seven roses'))
})

test('an answer is named by its question, and a model that is silent for long shows since when', () => {
  const asked: ChatNode = { kind: 'user-message', id: 'm', content: [{ type: 'text', text: 'Which roses?' }] }
  const working = (seconds: number) => {
    const turn = { id: 'a', nodes: [asked], heardAt: Date.now() - seconds * 1000 }
    return draw(<Turn turn={turn} last actions={actions} />).place
  }
  expect(working(5).querySelector('article')!.ariaLabel).toBe('Which roses?')
  expect(working(5).querySelector('time')).toBeNull()
  expect(working(75).querySelector('time')!.textContent).toBe('time.minutes')
})

test('what was asked and answered is read in the conversation, and a long message begins it without filling it', async () => {
  const input = { questions: [{ question: 'Which\n→ way?' }, { question: 'When?' }] }
  const text = 'Which\n→ way?\n→ Left; right\n\nWhen?\n→ (no answer)'
  const result = { callId: 'c', name: 'ask_user', failed: false, content: [{ type: 'text' as const, text }] }
  const nodes: ChatNode[] = [
    { kind: 'user-message', id: 'm', content: [{ type: 'text', text: 'line\n'.repeat(100) }] },
    { kind: 'tool-call', id: 'call', name: 'ask_user', input, result },
  ]
  wear(styles.timeline)
  const { place } = draw(<Turn turn={{ id: 'a', nodes, end: 'completed' }} last actions={actions} />)
  expect([...place.querySelectorAll('dt, dd')].map(({ textContent }) => textContent)).toEqual([
    'Which\n→ way?',
    'Left; right',
    'When?',
    '–',
  ])
  const message = place.querySelector('.kvr-question')!
  expect(message.clientHeight).toBeLessThan(400)
  await userEvent.click(message.querySelector('button')!)
  expect(message.clientHeight).toBeGreaterThan(1000)
})

test('a failure is over once it is tried again, but not when something else is asked', () => {
  const failed = (id: string, asks: boolean): ChatTurn => ({
    id,
    end: 'error',
    nodes: [
      ...(asks ? [{ kind: 'user-message', id: `${id}q`, content: [] } as const] : []),
      { kind: 'turn-error', id: `${id}e`, message: 'no model' },
    ],
  })
  const turns = { a: failed('a', true), b: failed('b', false), c: failed('c', false), d: failed('d', true) }
  const shown = () => pagesOf({ order: ['a', 'b', 'c', 'd'], turns, requests: [] }).flat()
  expect(shown().map(({ id, nodes }) => [id, ...nodes.map(({ kind }) => kind)])).toEqual([
    ['a', 'user-message'],
    ['c', 'turn-error'],
    ['d', 'user-message', 'turn-error'],
  ])
  expect(shown()[0]).toBe(shown()[0])
})

test('a tool that its turn left behind is not waited for', () => {
  const nodes = [{ kind: 'tool-call', id: 'call', name: 'bash', input: {} }] as const
  const { place, again } = draw(<Turn turn={{ id: 'a', nodes }} last actions={actions} />)
  expect(place.querySelector('.kvr-spinner')).not.toBeNull()
  again(<Turn turn={{ id: 'a', nodes, end: 'aborted' }} last actions={actions} />)
  expect(place.querySelector('.kvr-spinner')).toBeNull()
})

test('a tool that was called in a wrong way still says what it is for', () => {
  const result = { callId: 'c', name: 'browser_open', failed: true, content: [{ type: 'text' as const, text: 'url' }] }
  const nodes = [{ kind: 'tool-call', id: 'call', name: 'browser_open', input: { address: 1 }, result }] as const
  const { place } = draw(
    <Texts value={(key) => (en as Record<string, string>)[key] ?? key}>
      <Turn turn={{ id: 'a', nodes, end: 'completed' }} last actions={actions} />
    </Texts>,
  )
  expect(place.textContent).toMatch(/^Open page/)
})

const view = (shown: Chat, handle = createRef<TimelineHandle>()) => (
  <div style={{ height: 400, display: 'grid', gridTemplateRows: '1fr' }}>
    <TimelineView chat={shown} actions={actions} handle={handle} />
  </div>
)

test('the timeline follows only a reader who is at its end, and holds the place of all others', async () => {
  wear(styles.timeline)
  const { place, again } = draw(view(chat(400)))
  const scroller = place.querySelector<HTMLElement>('[role=log]')!
  const distance = () => Math.round(scroller.scrollHeight - scroller.clientHeight - scroller.scrollTop)
  const frames = async () => {
    for (let count = 0; count < 3; count++) await new Promise(requestAnimationFrame)
  }
  expect(place.querySelectorAll('.kvr-turn').length).toBeLessThan(100)
  await frames()
  again(view(chat(401)))
  await soon(() => expect(distance()).toBe(0))

  // Reading further up: new answers below and older turns above move nothing.
  // From a task of its own, as the browser itself scrolls: its event then comes before the next layout.
  await new Promise((resolve) => setTimeout(resolve))
  scroller.scrollBy(0, -1000)
  await frames()
  expect(distance()).toBeGreaterThan(900)
  const read = [...place.querySelectorAll('.kvr-turn')].find(
    (turn) => turn.checkVisibility({ contentVisibilityAuto: true }) && turn.getBoundingClientRect().top > 0,
  )!
  const { top } = read.getBoundingClientRect()
  again(view(chat(402)))
  // Those out of sight can be found without being drawn.
  await soon(() => expect(place.textContent).toContain('Answer t0'))
  expect(place.querySelectorAll('.kvr-turn').length).toBeLessThan(100)
  expect(Math.abs(read.getBoundingClientRect().top - top)).toBeLessThan(2)

  await userEvent.click(place.querySelector('.kvr-timeline-latest button')!)
  again(view(chat(403)))
  await soon(() => expect(distance()).toBe(0))

  // Nor does what the reader is selecting slip away, until he goes to the end himself.
  const selected = new Promise((resolve) => document.addEventListener('selectionchange', resolve, { once: true }))
  getSelection()!.selectAllChildren([...place.querySelectorAll('.kvr-turn')].at(-1)!)
  await selected
  // While an answer grows, browsers tell only now that the timeline has followed it.
  scroller.dispatchEvent(new Event('scroll'))
  again(view(chat(410)))
  await frames()
  expect(distance()).toBeGreaterThan(0)
  await userEvent.click(place.querySelector('.kvr-timeline-latest button')!)
  again(view(chat(411)))
  await soon(() => expect(distance()).toBe(0))
  expect(getSelection()!.isCollapsed).toBe(false)
  getSelection()!.empty()

  // Whoever reads through it all leaves nothing drawn behind him but what he has opened or selected.
  const [kept] = [...place.querySelectorAll('.kvr-turn')].slice(-1)
  getSelection()!.selectAllChildren(kept!)
  const drawn = new Set<Element>()
  for (let tenth = 9; tenth >= 0; tenth -= 1) {
    scroller.scrollTop = (scroller.scrollHeight * tenth) / 10
    await frames()
    for (const turn of place.querySelectorAll('.kvr-turn')) drawn.add(turn)
  }
  expect(drawn.size).toBeGreaterThan(100)
  await soon(() => expect(place.querySelector('.kvr-turn')!.textContent).toContain('Answer t0'))
  expect(place.querySelectorAll('.kvr-turn').length).toBeLessThan(100)
  expect(kept!.isConnected).toBe(true)
})

test('a conversation that is higher than browsers can place draws only its end', async () => {
  wear(styles.timeline)
  const { place } = draw(view(chat(1000, 1000)))
  await soon(() => expect(place.querySelector('[role=log]')!.scrollTop).toBeGreaterThan(10_000_000))
  await new Promise((resolve) => requestIdleCallback(resolve))
  expect(place.querySelectorAll('.kvr-turn').length).toBeLessThan(10)
})

test.each(['Answer t123', 'line 290 of'])(
  'what was looked for is in sight, wherever it was said: %s',
  async (words) => {
    wear(styles.timeline)
    const shown = chat(400)
    const text = Array.from({ length: 300 }, (_, index) => `line ${index} of many`).join('\n')
    const asked = { kind: 'user-message', id: 'asked', content: [{ type: 'text', text }] } as const
    Object.assign(shown.turns, { t200: { id: 't200', end: 'completed', nodes: [asked] } })
    const { place } = draw(
      <div style={{ height: 400, display: 'grid', gridTemplateRows: '1fr' }}>
        <TimelineView chat={shown} actions={actions} handle={createRef()} wanted={` ${words.toUpperCase()}`} />
      </div>,
    )
    const log = place.querySelector('[role=log]')!
    await soon(() => {
      const range = [...CSS.highlights.get('kvr-found')!][0] as Range
      expect(range.toString()).toBe(words)
      const { top, bottom } = range.getBoundingClientRect()
      expect(top).toBeGreaterThan(log.getBoundingClientRect().top)
      expect(bottom).toBeLessThan(log.getBoundingClientRect().bottom)
    })
  },
)

test('whoever comes back from another conversation finds his place, unless there is news', async () => {
  wear(styles.timeline)
  const { place, again } = draw(view(chat(100)))
  await new Promise((resolve) => setTimeout(resolve, 100))
  place.querySelector('[role=log]')!.scrollTop = 3000
  const readAt = () => {
    const turns = [...place.querySelectorAll('.kvr-turn')]
    const read = turns.find((turn) => turn.checkVisibility({ contentVisibilityAuto: true }) && topOf(turn) > 0)!
    return `${read.textContent} at ${Math.round(topOf(read))}`
  }
  const topOf = (turn: Element) => turn.getBoundingClientRect().top
  await soon(() => expect(place.querySelector('.kvr-timeline-latest')).not.toBeNull())
  const before = readAt()
  again(<p />)
  again(view(chat(100)))
  await soon(() => expect(readAt()).toBe(before))
  again(<p />)
  again(view(chat(101)))
  expect(place.querySelector('.kvr-timeline-latest')).toBeNull()
})

test('messages keep their looks when the plugin stops for another one and goes on', async () => {
  const worn = () => document.querySelectorAll('[data-plugin-css$="/timeline"]').length
  const stop = prepareTimeline(undefined)
  await soon(() => expect(worn()).toBe(1))
  stop()
  expect(worn()).toBe(0)
  const stopAgain = prepareTimeline(undefined)
  expect(worn()).toBe(1)
  stopAgain()
})

test('other programs get the selected words with their lists and tables, and nothing of how the window looks', () => {
  wear(styles.timeline)
  wear(styles.steps)
  const nodes: ChatNode[] = [
    { kind: 'user-message', id: 'm', content: [{ type: 'text', text: 'one\ntwo' }] },
    { kind: 'reasoning', id: 'r', text: 'Hm.', open: false },
    {
      kind: 'text',
      id: 'x',
      messageId: 'x',
      text: 'See **this**:\n\n|a|b|\n|-|-|\n|1|2|\n\n[More](https://example.org/)',
    },
  ]
  const shown = { requests: [], order: ['t'], turns: { t: { id: 't', end: 'completed', nodes } } } as Chat
  const { place } = draw(<TimelineView chat={shown} actions={actions} handle={createRef()} />)
  const copy = (selected: Element) => {
    getSelection()!.selectAllChildren(selected)
    const clipboardData = new DataTransfer()
    selected.dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true }))
    return clipboardData.getData('text/html')
  }

  const all = copy(place.querySelector('[role=log]')!)
  expect(all).toContain('<p style="white-space: pre-wrap">one\ntwo</p>')
  expect(all).toContain('<p>See <strong>this</strong>:</p>')
  expect(all).toContain('<a href="https://example.org/">More</a>')
  expect(all).not.toMatch(/class|color|<button|<details/)
  const cells = copy(place.querySelector('tbody tr')!)
  expect(cells).toMatch(/^<table><tbody><tr><td[^>]*>1<\/td><td[^>]*>2<\/td><\/tr><\/tbody><\/table>$/)
  expect(copy(place.querySelector('tbody td')!)).toBe('1')
  const answer = answerMarkup(place.querySelector('.kvr-turn')!)
  expect(answer).toMatch(
    /^<div><p>See <strong>this<\/strong>:<\/p><div><table>.*<a href="https:\/\/example.org\/">More<\/a><\/p><\/div>$/s,
  )

  const long = draw(view(chat(400))).place
  expect(long.querySelectorAll('.kvr-turn').length).toBeLessThan(100)
  expect(copy(long.querySelector('[role=log]')!)).toContain('<p>Answer t0</p><p>line</p>')
})
