import type { SessionBinding } from '@kestrove-ai/kvr-api-remotes/client'
import type { PageContext } from '@kestrove-ai/kvr-client'
import type { InputSource } from '@kestrove-ai/kvr-client-ui-input-trigger/client'
import { Context } from '@kestrove-ai/ravlin'
import { createRef, type ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import * as inputTrigger from '../../kvr-client-ui-input-trigger/src/client.tsx'
import type { Chat } from './chat.ts'
import { Composer, type ComposerProps } from './composer.tsx'
import css from './conversation.css?inline'
import { Markdown } from './markdown.tsx'
import { Timeline, type TimelineHandle } from './timeline.tsx'
import { Turn } from './turn.tsx'

const cleanups: (() => void)[] = []
afterEach(() => {
  for (const cleanup of cleanups.splice(0).reverse()) cleanup()
  localStorage.clear()
})

/** Waits as long as a busy machine may need. */
const soon = <T,>(check: () => T) => vi.waitFor(check, 10_000)

/** Draws into a fresh place; call it again to draw something else there. */
function draw(view: ReactNode): { place: HTMLElement; again: (view: ReactNode) => void } {
  const place = document.createElement('div')
  document.body.append(place)
  const root = createRoot(place)
  const again = (next: ReactNode) => flushSync(() => root.render(next))
  again(view)
  cleanups.push(() => {
    flushSync(() => root.unmount())
    place.remove()
  })
  return { place, again }
}

test('markup, scripts and pictures of a model never become part of the page', () => {
  const { place } = draw(
    <Markdown
      text={`<img src=x onerror="window.hacked = true"> a <b>b</b> &lt;i&gt; &amp;amp;

<script>window.hacked = true</script>

[run](javascript:alert(1)) [file](/etc/passwd) [data](data:text/html,x) [ok](https://example.com/a?b=1&c=2)

![secret](https://example.com/p.png?text=secret)`}
    />,
  )
  expect(place.querySelectorAll('img, script, b, i')).toHaveLength(0)
  expect(place.textContent).toContain('<img src=x onerror="window.hacked = true"> a <b>b</b> <i> &amp;')
  expect([...place.querySelectorAll('a')].map((link) => [link.textContent, link.href, link.target])).toEqual([
    ['ok', 'https://example.com/a?b=1&c=2', '_blank'],
    ['secret', 'https://example.com/p.png?text=secret', '_blank'],
  ])
})

test('emphasis beside Chinese text, and nowhere else than asked', () => {
  const cases = [
    ['**重点：**不要覆盖', '<strong>重点：</strong>不要覆盖'],
    ['请看**“引用”**部分', '请看<strong>“引用”</strong>部分'],
    ['2 ** 3 ** 4', '2 ** 3 ** 4'],
    ['a**"b"**c', 'a**"b"**c'],
  ]
  for (const [text, html] of cases)
    expect(draw(<Markdown text={text!} />).place.querySelector('p')!.innerHTML).toBe(html)
})

test('a growing answer leaves its finished blocks alone, and code gets its colours', async () => {
  // The colours come when they are first needed, which takes a while on a busy machine.
  await import('./highlight.ts')
  const { place, again } = draw(<Markdown text={'One\n\n```ts\nconst a'} />)
  const first = place.querySelector('p')!
  again(<Markdown text={'One\n\n```ts\nconst a = 1\n```\n\nTwo'} />)
  expect(place.querySelector('p')).toBe(first)
  await soon(() => expect(place.querySelector('.hljs-keyword')?.textContent).toBe('const'))
  expect(place.querySelector('code')!.textContent).toBe('const a = 1')
})

function drawComposer({
  id = 'a',
  send = vi.fn(async () => {}),
  ...rest
}: Partial<ComposerProps> & { id?: string } = {}) {
  const session = { sessionId: id, session: {}, scope: new Context('session') } as unknown as SessionBinding
  const { place } = draw(
    <Composer
      key={id}
      session={session}
      isNew={false}
      running={false}
      reachable
      send={send}
      stop={async () => {}}
      sources={[]}
      renderSlot={() => null}
      {...rest}
    />,
  )
  return { field: place.querySelector('textarea')!, place, send, session }
}

test('Enter sends, but not inside an input method and not with Shift', async () => {
  const { field, send } = drawComposer()
  await userEvent.type(field, 'one{Shift>}{Enter}{/Shift}two')
  const enter = (rest: KeyboardEventInit) =>
    field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true, ...rest }))
  enter({ isComposing: true })
  enter({ keyCode: 229 })
  expect(send).not.toHaveBeenCalled()
  await userEvent.keyboard('{Enter}')
  await soon(() => expect(send).toHaveBeenCalledExactlyOnceWith('one\ntwo', []))
  await soon(() => expect(field.value).toBe(''))
})

test('a text that could not be sent stays, also for the next time that the conversation is opened', async () => {
  const first = drawComposer({
    send: vi.fn(async () => {
      throw new Error('the host is away')
    }),
  })
  await userEvent.type(first.field, 'important{Enter}')
  await expect.element(page.getByRole('alert')).toHaveTextContent('the host is away')
  expect(first.field.value).toBe('important')
  expect(drawComposer({ id: 'b' }).field.value).toBe('')
  expect(drawComposer({ id: 'a' }).field.value).toBe('important')
})

test('what is typed while a message is on its way belongs to the next one', async () => {
  const way = Promise.withResolvers<void>()
  const { field } = drawComposer({ id: 'fast', send: vi.fn(() => way.promise) })
  await userEvent.type(field, 'first{Enter}second')
  expect(field.value).toBe('second')
  way.resolve()
  await soon(() => expect(field.closest('[data-composer-card]')!.querySelector('.kvr-composer-send')).toBeEnabled())
  expect(field.value).toBe('second')

  const lost = Promise.withResolvers<void>()
  const other = drawComposer({ id: 'faster', send: vi.fn(() => lost.promise) })
  await userEvent.type(other.field, 'first{Enter}second')
  lost.reject(new Error('the host is away'))
  await soon(() => expect(other.field.value).toBe('first\nsecond'))
})

test('whoever stops an answer goes on typing', async () => {
  const stop = vi.fn(async () => {})
  const { field, place } = drawComposer({ id: 'stopped', running: true, stop })
  await userEvent.click(place.querySelector('.kvr-composer-stop')!)
  expect(stop).toHaveBeenCalledOnce()
  expect(document.activeElement).toBe(field)
})

test('a message that is written while the agent is away waits', async () => {
  const { field, send } = drawComposer({ id: 'away', reachable: false })
  await userEvent.type(field, 'later{Enter}')
  expect(field.value).toBe('later')
  expect(send).not.toHaveBeenCalled()
})

test('new conversations share their draft until it is sent', async () => {
  await userEvent.type(drawComposer({ id: 'here', isNew: true }).field, 'plan')
  const { field, send } = drawComposer({ id: 'elsewhere', isNew: true })
  expect(field.value).toBe('plan')
  await userEvent.type(field, ' it{Enter}')
  expect(send).toHaveBeenCalledExactlyOnceWith('plan it', [])
  await soon(() => expect(field.value).toBe(''))
  await userEvent.type(field, 'more')
  expect(drawComposer({ id: 'next', isNew: true }).field.value).toBe('')
  expect(drawComposer({ id: 'elsewhere' }).field.value).toBe('more')
})

test('sources offer references while a word is typed', async () => {
  const onPick = vi.fn(() => 'handled' as const)
  const source = (name: string, rest: Partial<InputSource>): InputSource => ({
    trigger: '@',
    name,
    candidates: (_session, { query }) =>
      ['plan.md', 'notes.md'].filter((file) => file.includes(query)).map((file) => ({ name: file, value: file })),
    ...rest,
  })
  const broken = source('broken', { candidates: () => Promise.reject(new Error('no')) })
  const { field, place, send, session } = drawComposer({
    id: 'triggers',
    sources: [broken, source('plain', {}), source('own', { onPick })],
  })
  const options = () => [...place.querySelectorAll('[role=option]')].map((option) => option.textContent)

  await userEvent.type(field, 'mail a@b')
  expect(options()).toEqual([])
  await userEvent.type(field, ' read @p')
  await soon(() => expect(options()).toEqual(['plan.md', 'plan.md']))
  // Typed on while the sources are still looking.
  await userEvent.keyboard('lan{Enter}')
  expect(field.value).toBe('mail a@b read @plan.md ')
  expect(send).not.toHaveBeenCalled()

  // A source that handles its own pick puts the reference in later, unless the text has changed by then.
  await userEvent.type(field, '@not')
  await soon(() => expect(options()).toHaveLength(2))
  await userEvent.keyboard('{ArrowDown}{Enter}')
  const [{ span }] = onPick.mock.lastCall as unknown as [{ span: { start: number; end: number; draftRev: number } }]
  const insert = () =>
    session.scope.bail('slash/input-insert-reference', { span, reference: { clipboardText: '@"my notes"' } })
  expect(flushSync(insert)).toBe(true)
  expect(field.value).toBe('mail a@b read @plan.md @"my notes" ')
  expect(insert()).toBe(false)
})

test('a command after a slash runs, and is no part of the message', async () => {
  const ctx = new Context('page') as unknown as PageContext
  inputTrigger.apply(ctx)
  const run = vi.fn()
  ctx.commandUi.decorate('feedback', { available: () => true, run })
  ctx.commandUi.decorate('never', { available: () => false, run })
  const { field, place } = drawComposer({ id: 'commands', sources: ctx.inputTriggers.sources.getSnapshot() })
  await userEvent.type(field, 'fine /')
  await soon(() => expect(place.querySelectorAll('[role=option]')).toHaveLength(1))
  await userEvent.keyboard('fe{Enter}')
  await soon(() => expect(run).toHaveBeenCalledExactlyOnceWith('commands'))
  expect(field.value).toBe('fine ')
})

const chat = (turns: number, lines = 3): Chat => {
  const order = Array.from({ length: turns }, (_, index) => `t${index}`)
  const text = 'line\n\n'.repeat(lines)
  return {
    order,
    turns: Object.fromEntries(
      order.map((id) => [id, { id, end: 'completed', nodes: [{ kind: 'text', id: `${id}x`, messageId: id, text }] }]),
    ),
  }
}

test('what a subagent reports is not shown as words of the user', async () => {
  const actions = { send: () => {}, openSettings: () => {}, answerActions: () => null }
  const content = [{ type: 'text', text: 'Seven roses' }] as const
  const node = { kind: 'user-message', id: 'm', content, report: true } as const
  const { place } = draw(<Turn turn={{ id: 'a', nodes: [node] }} last actions={actions} />)
  expect(place.querySelector('.kvr-question')).toBeNull()
  await userEvent.click(place.querySelector('summary')!)
  await soon(() => expect(place.textContent).toContain('Seven roses'))
})

test('a tool that its turn left behind is not waited for', () => {
  const actions = { send: () => {}, openSettings: () => {}, answerActions: () => null }
  const nodes = [{ kind: 'tool-call', id: 'call', name: 'bash', input: {} }] as const
  const { place, again } = draw(<Turn turn={{ id: 'a', nodes }} last actions={actions} />)
  expect(place.querySelector('.kvr-spinner')).not.toBeNull()
  again(<Turn turn={{ id: 'a', nodes, end: 'aborted' }} last actions={actions} />)
  expect(place.querySelector('.kvr-spinner')).toBeNull()
})

test('the timeline follows only a reader who is at its end, and holds the place of all others', async () => {
  const style = document.head.appendChild(document.createElement('style'))
  style.textContent = css
  cleanups.push(() => style.remove())
  const actions = { send: () => {}, openSettings: () => {}, answerActions: () => null }
  const handle = createRef<TimelineHandle>()
  const view = (shown: Chat) => (
    <div style={{ height: 400, display: 'grid', gridTemplateRows: '1fr' }}>
      <Timeline chat={shown} actions={actions} handle={handle} />
    </div>
  )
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
  await soon(() => expect(place.querySelectorAll('.kvr-turn')).toHaveLength(402))
  expect(Math.abs(read.getBoundingClientRect().top - top)).toBeLessThan(2)

  await userEvent.click(place.querySelector('.kvr-timeline-latest button')!)
  again(view(chat(403)))
  await soon(() => expect(distance()).toBe(0))
})
