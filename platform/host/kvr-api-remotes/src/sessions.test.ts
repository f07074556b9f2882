import type { PageContext } from '@kestrove-ai/kvr-client'
import type { ConversationUpdate, SessionSummary } from '@kestrove-ai/kvr-session'
import { Context } from '@kestrove-ai/ravlin'
import { expect, test, vi } from 'vitest'
import { createSessions } from './sessions.ts'

/** A page whose host answers `answers` and sends what the test says. */
function pageWith(answers: Record<string, unknown> = {}) {
  const page = new Context('page') as unknown as PageContext
  const listeners = new Map<string, (data: any) => void>()
  const connect = () =>
    page.provide('remote', {
      $host: { home: '/home/me', platform: 'linux' },
      $watch: (_name: string, stream: string, args: unknown[], listener: (data: any) => void) => {
        const key = [stream, ...args].join(' ')
        listeners.set(key, listener)
        return () => void listeners.delete(key)
      },
      sessions: new Proxy({}, { get: (_, method: string) => async () => answers[method] }),
    } as unknown as PageContext['remote'])
  return { ...createSessions(page), listeners, connect }
}

const row = (id: string, change: Partial<SessionSummary> = {}): SessionSummary => ({
  id,
  title: null,
  displayTitle: id,
  blank: false,
  updatedAt: 1,
  running: false,
  projectionValues: {},
  ...change,
})

test('the list keeps what did not change, and shows at once who holds a session', async () => {
  const { sessions, listeners, connect } = pageWith()
  expect(sessions.list.getSnapshot().phase).toBe('pending')
  connect()
  const send = listeners.get('list')!
  const all = { type: 'all', rows: [row('a'), row('b', { updatedAt: 2 })] }
  send(all)
  const before = sessions.list.getSnapshot()
  expect(before).toMatchObject({ phase: 'ready', ids: ['b', 'a'] })
  send(structuredClone(all))
  expect(sessions.list.getSnapshot()).toBe(before)

  await Promise.resolve()
  const heard = vi.fn()
  sessions.list.subscribe(heard)
  const first = sessions.retain('a', { source: 'mainView' })
  const second = sessions.retain('a', { source: 'mainView' })
  expect(sessions.list.getSnapshot().byId.a?.retainedBy).toEqual({ mainView: 2 })
  expect(sessions.list.getSnapshot().byId.b).toBe(before.byId.b)
  expect(heard).not.toHaveBeenCalled()
  await Promise.resolve()
  expect(heard).toHaveBeenCalledOnce()

  const scope = sessions.scope('a')!
  scope.on('ask', () => 'answer')
  expect(scope.bail('ask')).toBe('answer')
  first.release()
  first.release()
  expect(sessions.binding('a')?.scope).toBe(scope)
  second.release()
  expect(sessions.binding('a')).toBeUndefined()
  expect(sessions.list.getSnapshot().byId.a?.retainedBy).toEqual({})
})

test('an open conversation follows the host while somebody looks', async () => {
  const { sessions, listeners, connect } = pageWith()
  connect()
  listeners.get('list')!({ type: 'all', rows: [row('a')] })
  const reference = sessions.retain('a', { source: 'mainView' })
  const { session } = sessions.binding('a')!
  expect(listeners.has('conversation a')).toBe(false)
  session.subscribe(() => undefined)
  const send = listeners.get('conversation a') as (update: ConversationUpdate) => void

  send({
    type: 'snapshot',
    header: { version: 4, id: 'a', createdAt: '' },
    events: [],
    running: true,
    working: true,
    queued: [],
    requests: [],
  })
  await reference.ready
  const message = { id: 'm1', provider: 'p', model: 'm' }
  send({ type: 'partial', message, parts: [{ index: 0, part: { type: 'reasoning', text: 'so' } }] })
  send({ type: 'partial', message, parts: [{ index: 1, part: { type: 'text', text: 'Hel' } }] })
  send({ type: 'partial', message, parts: [{ index: 1, part: { type: 'text', text: 'lo' } }] })
  expect(session.getSnapshot().partial?.content).toEqual([
    { type: 'reasoning', text: 'so' },
    { type: 'text', text: 'Hello' },
  ])
  const whole = { ...message, role: 'assistant' as const, content: [{ type: 'text' as const, text: 'Hello' }] }
  send({ type: 'event', event: { seq: 1, time: '', type: 'assistant/message', data: { turn: 't', message: whole } } })
  send({ type: 'status', running: false, queued: [], requests: [] })
  expect(session.getSnapshot()).toMatchObject({ phase: 'ready', running: false, partial: undefined, removed: false })
  expect(session.getSnapshot().working).toBeUndefined()
  expect(session.getSnapshot().events).toHaveLength(1)

  listeners.get('list')!({ type: 'changed', rows: [], removed: ['a'] })
  expect(session.getSnapshot().removed).toBe(true)
  reference.release()
  await vi.waitFor(() => expect(listeners.has('conversation a')).toBe(false))
  const none = sessions.retain('none', { source: 'mainView' })
  const opened = none.ready
  listeners.get('conversation none')!({ type: 'unavailable', message: 'It is gone.' })
  await expect(opened).rejects.toThrow('It is gone.')
})

test('subagents stand with the session that started them, and can be found again after a restart', async () => {
  const { sessions, listeners, connect } = pageWith({ refreshProjections: { ok: true, value: { mood: 'good' } } })
  connect()
  const child = row('child', { origin: 'subagent', parentSession: 'a' })
  listeners.get('list')!({ type: 'all', rows: [row('a'), child] })
  const catalog = () => sessions.list.getSnapshot().projectionsBySession.a?.values.subagentCatalog
  expect(catalog()).toEqual([{ id: 'child' }])
  const address = sessions.subagentAddress('child')!
  expect(sessions.subagentAddress('a')).toBeUndefined()
  expect(sessions.retain(structuredClone(address), { source: 'mainView' }).sessionId).toBe('child')

  await sessions.refreshProjections('child')
  expect(sessions.list.getSnapshot().byId.child).toMatchObject({
    projectionValues: { mood: 'good' },
    retainedBy: { mainView: 1 },
  })
  listeners.get('list')!({ type: 'changed', rows: [], removed: ['child'] })
  expect(catalog()).toBeUndefined()
})

test('while the host is away, calls fail and what is there stays', async () => {
  const { sessions } = pageWith()
  const error = { code: 'remote/disconnected' }
  await expect(sessions.create({})).rejects.toMatchObject({ rpcError: error })
  await sessions.using('a', 'test', async ({ session }) =>
    expect(await session.prompt({ text: 'hello' })).toMatchObject({ ok: false, error }),
  )
})

test('a refused creation or fork carries the failure of the host', async () => {
  const error = { code: 'workspace/not-found', message: 'This workspace no longer exists.' }
  const { sessions, connect } = pageWith({
    create: { ok: false, error },
    fork: { ok: false, error },
    rename: { ok: true },
  })
  connect()
  await expect(sessions.create({})).rejects.toMatchObject({ name: 'SessionCreateError', rpcError: error })
  await expect(sessions.fork({ sessionId: 'a' })).rejects.toMatchObject({ name: 'SessionForkError', rpcError: error })
  expect(await sessions.using('a', 'rename', ({ session }) => session.rename('New'))).toEqual({ ok: true })
  expect(sessions.binding('a')).toBeUndefined()
})
