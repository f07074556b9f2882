import type { ApprovalRequest } from '@kestrove-ai/kvr-approval'
import type { JobEvent } from '@kestrove-ai/kvr-jobs'
import type { SessionEvent, SessionEventBody } from '@kestrove-ai/kvr-session'
import { Context } from '@kestrove-ai/ravlin'
import type { Notice } from 'desktop-webview'
import { expect, test, vi } from 'vitest'
import type { DesktopAttentionOutcome, DesktopAttentionRequest } from '../window/notification-window.ts'
import * as notifications from './notifications.ts'

type Settings = Partial<Record<keyof Parameters<typeof notifications.apply>[1], boolean>>

/** A host whose user answers every card in the same way, and hears whatever else is said. */
async function host(settings: Settings = {}, answer: DesktopAttentionOutcome | null = { kind: 'dismissed' }) {
  const root = new Context()
  const warnings: string[] = []
  root.logger.exporter({ export: ({ content }) => void warnings.push(content.join(' ')) })
  const said: string[] = []
  const cards: DesktopAttentionRequest[] = []
  const runtime = {
    locale: 'en',
    agentBrowser: { subscribe: () => () => undefined },
    show: () => void said.push('show'),
    notifyAttention: ({ title, body }: Notice) => void said.push(`${title}: ${body}`),
    showNotification: ({ title }: Notice) => void said.push(`always ${title}`),
    notifyInteractive: async (card: DesktopAttentionRequest) => {
      cards.push(card)
      return answer
    },
  }
  root.provide('desktopRuntime', runtime as never)
  root.provide('sessions', {} as never)
  const jobs: ((event: JobEvent) => void)[] = []
  root.provide('jobs', { events: { subscribe: (_: object, hear: (typeof jobs)[number]) => jobs.push(hear) } } as never)
  await root.plugin(notifications, settings as never)

  return {
    root,
    runtime,
    said,
    cards,
    warnings,
    endJob: (status: string, awaited = false) => {
      for (const hear of jobs) hear({ type: 'settled', awaited, job: { status } } as JobEvent)
    },
    /** One turn with the message of `source`, the answer `text` and this end. */
    turn: async (source: string, text: string, reason: string, header: object = {}) => {
      const parts = [{ type: 'text', text }]
      const message = { content: text ? parts : [{ type: 'tool-call' }] }
      const events = [
        { type: 'turn/start', data: { turn: '1' } },
        { type: 'user/message', data: { turn: '1', source: { kind: source } } },
        { type: 'assistant/message', data: { turn: '1', message } },
        { type: 'turn/end', data: { turn: 'another', reason: { kind: 'completed' } } },
        { type: 'turn/end', data: { turn: '1', reason: { kind: reason } } },
      ] as SessionEventBody[]
      for (const event of events) root.emit('session/event', { id: 's', header } as never, event as SessionEvent)
      await new Promise(setImmediate)
    },
    approve: (request: Partial<ApprovalRequest>) =>
      root.waterfall(
        'approval/request',
        { toolName: 'bash', displayReason: { en: 'Run: ls' }, detail: 'ls', ...request },
        async () => 'in the conversation',
      ),
  }
}

test('the end of what the user has asked for brings a card, and nothing else does', async () => {
  const { turn, cards, said, endJob } = await host()
  await turn('automation', 'a', 'completed')
  await turn('user', 'a', 'completed', { origin: 'subagent' })
  await turn('user', 'a', 'aborted')
  expect(cards).toEqual([])
  await turn('user', `${'x'.repeat(200)}\n\n ${'y'.repeat(60)}`, 'completed')
  await turn('user', '', 'max-tokens')
  await turn(
    'user',
    '## Done\n- **Tea** at [_the_ shop](https://tea.example), *.tmp and _config.yml: `a_b_`',
    'completed',
  )
  expect(cards.map(({ key, title, body }) => [key, title, body])).toEqual([
    ['turn:s', 'Task Completed', `${'x'.repeat(200)} ${'y'.repeat(38)}…`],
    ['turn:s', 'Task Failed', 'An error occurred while running the task.'],
    ['turn:s', 'Task Completed', 'Done - Tea at the shop, *.tmp and _config.yml: a_b_'],
  ])
  endJob('completed', true)
  endJob('ended')
  endJob('failed')
  expect(said).toEqual(['Background Task Failed: An error occurred while running the background task.'])
})

test('where no card can be shown there is a notice, and a reply without a conversation leads to the window', async () => {
  const inFront = await host({}, null)
  await inFront.turn('user', 'a', 'completed')
  const plain = await host({ quickReplyOnTurnCompletion: false, notifyOnTurnFailure: false })
  await plain.turn('user', 'a', 'completed')
  await plain.turn('user', 'a', 'error')
  expect([inFront.said, plain.said, plain.cards]).toEqual([
    ['Task Completed: The task is complete.'],
    ['Task Completed: The task is complete.'],
    [],
  ])
  const closed = await host({}, { kind: 'reply', text: 'More' })
  await closed.turn('user', 'a', 'completed')
  expect([closed.said, closed.warnings]).toEqual([
    ['show'],
    ['kvr-plugin-desktop: quick reply could not reach its session'],
  ])
})

test('a conversation stays open as long as its card may bring a reply', async () => {
  const { root, runtime, turn } = await host()
  const answer = Promise.withResolvers<DesktopAttentionOutcome>()
  runtime.notifyInteractive = () => answer.promise
  await turn('user', 'a', 'completed')
  const inUse = () => root.bail('session/in-use', { id: 's' } as never)
  expect(inUse()).toBe(true)
  answer.resolve({ kind: 'dismissed' })
  await vi.waitFor(() => expect(inUse()).toBeUndefined())
})

test('an approval is decided on its card only where the card shows all of it', async () => {
  const allowing = await host({}, { kind: 'action', id: 'allow' })
  expect(await allowing.approve({})).toBe('allowed-once')
  expect(await (await host({}, { kind: 'action', id: 'reject' })).approve({})).toBe('rejected')
  expect(await (await host({}, { kind: 'focused' })).approve({})).toBe('in the conversation')
  const off = await host({ notifyOnApprovalRequest: false }, { kind: 'action', id: 'allow' })
  expect(await off.approve({})).toBe('in the conversation')

  allowing.runtime.locale = 'zh'
  await allowing.approve({ displayReason: { en: 'Run', zh: '运行' }, detail: 'a\nb' })
  await allowing.approve({ displayReason: { en: 'x'.repeat(300) } })
  // What an agent writes has to be seen, not only where.
  await allowing.approve({ toolName: 'write', displayReason: { zh: '修改 .bashrc' }, detail: '.bashrc' })
  const agent = { session: { header: { id: 'child', origin: 'subagent', parentSession: 'seen' } } } as never
  await allowing.approve({ toolName: 'write', displayReason: { zh: '修改' }, detail: '.bashrc\n\n+ ls', agent })
  expect(allowing.cards.at(-1)!.conversation).toBe('seen')
  expect(allowing.cards.map(({ key, body, actions }) => [key, body, actions.map(({ id }) => id).join()])).toEqual([
    ['approval:1', 'bash · Run: ls', 'allow,reject,open'],
    ['approval:2', 'bash · 运行\na\nb', 'allow,reject,open'],
    ['approval:3', `bash · ${'x'.repeat(232)}…`, 'reject,open'],
    ['approval:4', 'write · 修改 .bashrc', 'reject,open'],
    ['approval:5', 'write · 修改\n.bashrc\n\n+ ls', 'allow,reject,open'],
  ])
})

test("other plugins' tasks are told of as the user has chosen, and their own requests are left to them", async () => {
  const { root, cards, said, turn, approve } = await host({ notifyOnQuestion: false }, { kind: 'reply', text: 'Yes' })
  const owned = new Set(['s', 'target'])
  const isOwned = (id: string) => owned.has(id)
  const owner = { ownsSession: isOwned, ownsApproval: isOwned, ownsReplyTarget: isOwned }
  const bot = root.desktopTaskNotifications.register('bot', owner)
  expect(() => root.desktopTaskNotifications.register('bot', owner)).toThrow('already registered')
  expect(() => root.desktopTaskNotifications.register(' ', owner)).toThrow('invalid')
  await turn('user', 'a', 'completed')
  expect(await approve({ agent: { id: 's' } as never })).toBe('in the conversation')
  expect(cards).toEqual([])

  const notice = { key: '1', sessionId: 's', title: ` ${'t'.repeat(90)}`, replyTarget: 'target' }
  expect(await bot.notify({ ...notice, kind: 'completed', text: 'All \n done' })).toEqual({
    kind: 'reply',
    text: 'Yes',
  })
  await bot.notify({ ...notice, kind: 'approval', toolName: 'pay', displayReason: { en: ' Buy tea ', zh: ' ' } })
  await bot.notify({ ...notice, kind: 'approval', displayReason: { en: 'x'.repeat(300) } })
  await bot.notify({ ...notice, kind: 'approval', toolName: 'pay' })
  await bot.notify({ ...notice, kind: 'blocked' })
  await bot.notify({ ...notice, kind: 'question' })
  const task = `${'t'.repeat(79)}… · `
  expect(
    cards.map(({ key, title, body, actions, reply }) => [
      `${key} ${title}`,
      body,
      [...actions.map(({ id }) => id), reply && 'reply'].filter(Boolean).join(),
    ]),
  ).toEqual([
    [`plugin:bot:1 ${task}Task Completed`, 'All done', 'open,reply'],
    [`plugin:bot:1 ${task}Permission Required`, 'pay · Buy tea', 'allow,reject,open'],
    [`plugin:bot:1 ${task}Permission Required`, `${'x'.repeat(239)}…`, 'reject,open'],
    [`plugin:bot:1 ${task}Permission Required`, 'pay · An operation needs your decision.', 'open'],
    [
      `plugin:bot:1 ${task}Your Attention Is Needed`,
      'The task is paused and needs your attention in Velquarin.',
      'open',
    ],
  ])
  owned.delete('target')
  expect(await bot.notify({ ...notice, kind: 'completed' })).toBeUndefined()
  const shown = cards.length
  expect(await bot.notify({ ...notice, kind: 'completed' }, AbortSignal.abort())).toBeUndefined()
  bot.dispose()
  expect(await bot.notify({ ...notice, kind: 'completed' })).toBeUndefined()
  expect([cards.length, said]).toEqual([shown, []])
})

test('a scheduled run is told of as its task and the settings say', async () => {
  const { runtime, said } = await host({ notifyOnJobFailure: false })
  const told = (preference: 'all' | 'important' | 'fail' | 'none', status: 'completed' | 'failed', to = runtime) => {
    said.length = 0
    notifications.notifyAutomation(to as never, preference, status)
    return said[0]
  }
  expect(told('important', 'completed')).toBe('always Background Task Completed')
  for (const [preference, status] of [
    ['fail', 'completed'],
    ['none', 'completed'],
    ['all', 'failed'],
  ] as const) {
    expect(told(preference, status), preference).toBeUndefined()
  }
  // Without the plugin everything is on.
  expect(told('fail', 'failed', { ...runtime })).toBe('always Background Task Failed')
})

test('a push reaches the one sender whole, or says why not', async () => {
  const { root } = await host()
  const { desktopMobilePush: push } = root
  const ids = { eventId: 'e', userId: 'u', installationId: 'i', sessionId: 's', turnId: 't' }
  const notice = { ...ids, kind: 'completed' as const }
  expect(await push.notify(notice)).toBe('unconfigured')
  expect(await push.notify({ ...notice, userId: 'u'.repeat(257) })).toBe('invalid')
  expect(await push.notify({ ...notice, turnId: ' ' })).toBe('invalid')
  const send = vi.fn()
  const release = push.register(send)
  expect(() => push.register(send)).toThrow('already registered')
  expect(await push.notify({ ...notice, secret: 1 } as typeof notice)).toBe('handled')
  expect(send.mock.lastCall![0]).toEqual(notice)
  send.mockRejectedValueOnce(new Error('offline'))
  expect(await push.notify(notice)).toBe('failed')
  send.mockReturnValueOnce(new Promise(() => undefined))
  const hanging = push.notify(notice)
  release()
  expect([await hanging, await push.notify(notice, AbortSignal.abort())]).toEqual(['cancelled', 'cancelled'])
  await root.fiber.dispose()
  expect(await push.notify(notice)).toBe('cancelled')
})
