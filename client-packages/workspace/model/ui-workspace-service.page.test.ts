import type { SessionRow, Sessions, Workspaces, WorkspacesState } from '@kestrove-ai/kvr-api-remotes/client'
import type { PageContext } from '@kestrove-ai/kvr-client'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import { Context } from '@kestrove-ai/ravlin'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { LayoutController } from '../../layout/layout-controller.ts'
import { layoutStore } from '../../layout/layout-store.ts'
import { mainSessionId } from './session-model.ts'
import { listOf, session, workspace } from './test-lists.ts'
import { UiWorkspaceService } from './ui-workspace-service.ts'

afterEach(() => {
  vi.restoreAllMocks()
  localStorage.clear()
  globalThis.__KVR_DESKTOP_WORKSPACE_AVAILABILITY__ = undefined
})

type Create = Parameters<Sessions['create']>[0]

/** A host with these lists, which answers as the real one: whatever is retained shows in the list at once. */
function page(rows: SessionRow[], items: WorkspacesState['items'], selection?: object) {
  if (selection) localStorage.setItem('kvr.sessions.current', JSON.stringify(selection))
  const list = createSnapshotStore(listOf(...rows))
  const state = createSnapshotStore<WorkspacesState>({
    phase: 'ready',
    state: 'ready',
    items,
    pinnedSessionIds: [],
    archivedSessionIds: [],
  })
  const change = (id: string, rest: Partial<SessionRow>) => {
    const { ids, byId } = list.getSnapshot()
    const known = ids.includes(id) ? ids : [id, ...ids]
    list.set(listOf(...known.map((one) => (one === id ? { ...(byId[id] ?? session(id)), ...rest } : byId[one]!))))
  }
  const held = new Map<string, number>()
  const hold = (id: string, by: number) => {
    held.set(id, (held.get(id) ?? 0) + by)
    if (list.getSnapshot().byId[id]) change(id, { retainedBy: { mainView: held.get(id) } })
  }
  const create = vi.fn(async ({ workspaceId, sessionId }: Create) => {
    const id = sessionId ?? `new in ${workspaceId}`
    change(id, { blank: true })
    return id
  })
  const writing = createSnapshotStore({ phase: 'editing' })
  const input = { requestDraftInitialization: vi.fn(() => 'initialized'), state: writing }
  const conversation = createSnapshotStore({ events: [] as { type: string }[] })
  const sessions = {
    list,
    create,
    retain(target: string | { sessionId: string }) {
      const id = typeof target === 'string' ? target : target.sessionId
      hold(id, 1)
      return { sessionId: id, ready: Promise.resolve(), release: () => hold(id, -1) }
    },
    binding: (sessionId: string) => ({ sessionId, scope: {}, session: conversation }),
    subagentAddress: (sessionId: string) =>
      list.getSnapshot().byId[sessionId]?.origin && { sessionId, parentSession: 'p' },
    refreshProjections: vi.fn(async (id: string) => list.getSnapshot().byId[id]?.projectionValues ?? {}),
  }
  const workspaces = {
    list: state,
    archiveSession: async (id: string) => state.set({ ...state.getSnapshot(), archivedSessionIds: [id] }),
    initializeDefault: vi.fn(async () => {
      const item = workspace('default')
      state.set({ ...state.getSnapshot(), items: [item] })
      return item
    }),
  }
  const ctx = new Context('page') as unknown as PageContext
  const layout = new LayoutController(layoutStore.create(), () => true)
  ctx.provide('layout', layout)
  ctx.provide('locale', { bind: () => (key: string) => key } as unknown as PageContext['locale'])
  ctx.provide('conversation', { input: () => input } as unknown as PageContext['conversation'])
  const notify = vi.fn()
  const start = () => {
    const scope = ctx.isolate('sidebar')
    const service = new UiWorkspaceService(scope, {
      directoryPicker: {} as never,
      workspaces: workspaces as unknown as Workspaces,
      sessions: sessions as unknown as Sessions,
      view: {} as never,
      notify,
    })
    const stop = () => scope.fiber.dispose()
    onTestFinished(stop)
    return { service, stop }
  }
  return {
    start,
    layout,
    list,
    state,
    create,
    sessions,
    workspaces,
    input,
    writing,
    conversation,
    notify,
    change,
    shown: () => mainSessionId(list.getSnapshot()),
    stored: () => JSON.parse(localStorage.getItem('kvr.sessions.current') ?? 'null'),
  }
}

const settle = () => new Promise((resolve) => setTimeout(resolve))
const rooms = [
  workspace('old', ['a'], { createdAt: '2020-01-01' }),
  workspace('recent', ['b', 'blank'], { createdAt: '2019-01-01' }),
]
const rows = [
  session('b', { updatedAt: 2 }),
  session('a', { updatedAt: 1 }),
  session('blank', { blank: true, cwd: '/recent' }),
]

test.each<[string, SessionRow[], WorkspacesState['items'], object | undefined, string | undefined, Create | undefined]>(
  [
    ['what was shown last returns', rows, rooms, { sessionId: 'a' }, 'a', undefined],
    ['one of no workspace returns', [session('x')], [], { sessionId: 'x' }, 'x', undefined],
    [
      'a blank one is taken up again',
      rows,
      rooms,
      { sessionId: 'blank' },
      'blank',
      { workspaceId: 'recent', sessionId: 'blank' },
    ],
    [
      'where it is gone, the latest workspace has a blank one',
      rows,
      rooms,
      { sessionId: 'gone' },
      'blank',
      { workspaceId: 'recent', sessionId: 'blank' },
    ],
    ['the first start has a workspace', [], [], undefined, 'new in default', { workspaceId: 'default' }],
    ['without a workspace nothing begins', rows, [], undefined, undefined, undefined],
    ['a damaged memory counts for nothing', [], rooms, [7], 'new in old', { workspaceId: 'old' }],
  ],
)('at the start, %s', async (_name, sessions, items, selection, shown, created) => {
  const host = page(sessions, items, selection)
  host.layout.selectPanel('settings')
  host.start()
  await settle()
  expect(host.shown()).toBe(shown)
  expect(host.create.mock.calls).toEqual(created ? [[created]] : [])
  expect(host.layout.panelInfo.getSnapshot().activePanelId).toBe('settings')
})

test('a helper that was shown returns by its address', async () => {
  const child = session('child', { origin: 'subagent' })
  const host = page([child, ...rows], rooms, { sessionId: 'a' })
  const { service, stop } = host.start()
  service.openSession('child')
  expect(host.stored()).toEqual({ sessionId: 'child', subagentAddress: { sessionId: 'child', parentSession: 'p' } })
  await stop()
  expect([host.shown(), host.stored().sessionId]).toEqual([undefined, 'child'])
  host.start()
  expect(host.shown()).toBe('child')
})

test('the newest wish counts, and what fails for an older one is not told', async () => {
  const host = page(rows, rooms, { sessionId: 'a' })
  const { service } = host.start()
  let answer!: PromiseWithResolvers<string>
  host.create.mockImplementation(() => {
    answer = Promise.withResolvers()
    return answer.promise
  })
  const first = service.startSession('old')
  const same = service.connectWorkspace('old')
  await settle()
  service.openSession('b')
  answer.resolve('late')
  await Promise.all([first, same])
  expect([host.shown(), host.create.mock.calls.length]).toEqual(['b', 1])

  vi.spyOn(console, 'warn').mockImplementation(() => undefined)
  const second = service.startSession('old')
  await settle()
  service.openSession('a')
  answer.reject(new Error('unheard'))
  await second
  expect(host.notify).not.toHaveBeenCalled()
  const third = service.startSession('old')
  await settle()
  answer.reject(
    Object.assign(new Error('No room'), { name: 'SessionCreateError', rpcError: { code: 'x/y', message: 'No room' } }),
  )
  await third
  expect(host.notify).toHaveBeenCalledExactlyOnceWith({ kind: 'createFailed', message: 'x/y: No room' })
  expect(host.shown()).toBe('a')
})

test('a text to begin with is there before the conversation is seen, or nothing changes', async () => {
  const host = page(rows, rooms, { sessionId: 'a' })
  const { service } = host.start()
  host.input.requestDraftInitialization.mockImplementation(() => {
    expect(host.layout.panelInfo.getSnapshot().activePanelId).toBe('settings')
    return 'initialized'
  })
  host.layout.selectPanel('settings')
  await service.startSession(undefined, { prompt: 'Hello', agentPreset: 'helper' })
  expect(host.create).toHaveBeenLastCalledWith({ workspaceId: 'old', agentPreset: 'helper' })
  expect(host.input.requestDraftInitialization).toHaveBeenCalledExactlyOnceWith({ prompt: 'Hello' })
  expect([host.shown(), host.layout.panelInfo.getSnapshot().activePanelId]).toEqual(['new in old', null])

  vi.spyOn(console, 'warn').mockImplementation(() => undefined)
  host.input.requestDraftInitialization.mockReturnValue('blocked')
  await service.startSession('recent', { clearPreviousDraft: true })
  expect(host.notify).toHaveBeenCalledWith({ kind: 'createFailed', message: 'draft.initializationFailed' })
  expect(host.shown()).toBe('new in old')

  await service.startSession('recent', { clearPreviousDraft: false })
  expect(host.shown()).toBe('blank')
  host.state.set({ ...host.state.getSnapshot(), items: [] })
  await service.startSession(undefined, { prompt: 'Hello' })
  expect(host.notify).toHaveBeenLastCalledWith({ kind: 'createFailed', message: 'draft.workspaceRequired' })
  expect(host.shown()).toBe('blank')
  await service.startSession()
  expect([host.shown(), host.stored()]).toEqual([undefined, {}])
})

test('what is archived leaves the main view, unless somebody looks at it on purpose', async () => {
  const host = page(rows, rooms, { sessionId: 'a' })
  const { service } = host.start()
  const release = service.enableArchivedSessionPreview()
  await service.archiveSession('a')
  expect(host.shown()).toBe('a')
  release()
  release()
  expect(host.shown()).toBeUndefined()
  service.openSession('b')
  host.state.set({ ...host.state.getSnapshot(), archivedSessionIds: ['b'] })
  expect(host.shown()).toBeUndefined()
})

test('a folder that is not there begins no conversation', async () => {
  const ensure = vi.fn(async () => {
    throw new Error('目录不存在，不可使用')
  })
  const host = page(rows, rooms, { sessionId: 'a' })
  const { service } = host.start()
  vi.stubGlobal('__KVR_DESKTOP_WORKSPACE_AVAILABILITY__', { ensure })
  await expect(service.openWorkspace('old')).rejects.toThrow('目录不存在，不可使用')
  expect(host.notify).toHaveBeenCalledWith({ kind: 'createFailed', message: '目录不存在，不可使用' })
  expect([ensure.mock.calls, host.create.mock.calls]).toEqual([[['old']], []])
  await expect(service.openWorkspace('gone')).rejects.toThrow('uiWorkspace.connectWorkspace: unknown workspace gone')
})

test('where the latest folder is gone, conversations begin in the one before', async () => {
  const folders = new Map()
  const refresh = async () => void folders.set('recent', { status: 'missing' })
  vi.stubGlobal('__KVR_DESKTOP_WORKSPACE_AVAILABILITY__', { refresh, getSnapshot: () => folders, ensure: vi.fn() })
  const host = page(rows, rooms, { sessionId: 'blank' })
  const { service } = host.start()
  await settle()
  expect(host.shown()).toBe('new in old')
  service.clearSession()
  await service.startSession()
  expect(host.shown()).toBe('new in old')
})

test('a host that was too busy to look at any folder moves nobody to another one', async () => {
  const former = workspace('former', ['a'], { path: '/home/mei/kvr-home/workspaces/default' })
  const site = workspace('site', ['b'], { path: '/home/mei/site' })
  const folders = new Map([former, site].map(({ workspaceId }) => [workspaceId, { status: 'unavailable' }]))
  vi.stubGlobal('__KVR_DESKTOP_WORKSPACE_AVAILABILITY__', { getSnapshot: () => folders, ensure: vi.fn() })
  const host = page([session('a'), session('b')], [former, site], { sessionId: 'b' })
  await host.start().service.startSession()
  expect(host.shown()).toBe('new in site')
})

test('in a home that was copied, conversations begin in its own default workspace', async () => {
  const former = workspace('former', ['a', 'blank'], { path: '/home/mei/kvr-home/workspaces/default' })
  const site = workspace('site', ['b'], { path: '/home/mei/site' })
  const folders = new Map([former, site].map(({ workspaceId }) => [workspaceId, { status: 'missing' }]))
  const ensure = async (id: string) => {
    if (folders.has(id)) throw new Error('目录不存在，不可使用')
  }
  vi.stubGlobal('__KVR_DESKTOP_WORKSPACE_AVAILABILITY__', { refresh: vi.fn(), getSnapshot: () => folders, ensure })
  const blank = session('blank', { blank: true, cwd: former.path })
  const host = page([session('a'), session('b'), blank], [former, site], { sessionId: 'blank' })
  const { service } = host.start()
  await vi.waitFor(() => expect(host.shown()).toBe('new in default'))
  host.state.set({ ...host.state.getSnapshot(), items: [former, site] })
  service.openSession('b')
  await service.startSession()
  expect([host.shown(), host.notify.mock.calls]).toEqual(['new in default', []])

  host.workspaces.initializeDefault.mockRejectedValueOnce(new Error('no room'))
  host.state.set({ ...host.state.getSnapshot(), items: [former] })
  await expect(service.openWorkspace('former')).rejects.toThrow('no room')
})

test('a blank conversation keeps its kind of agent while there is one', async () => {
  const host = page(
    rows.map((row) => (row.blank ? { ...row, projectionValues: { agentPreset: 'gone' } } : row)),
    rooms,
    { sessionId: 'blank' },
  )
  host.create.mockRejectedValueOnce(
    Object.assign(new Error(), { name: 'SessionCreateError', rpcError: { code: 'agent-preset/not-found' } }),
  )
  host.start()
  await settle()
  const blank = { workspaceId: 'recent', sessionId: 'blank' }
  expect(host.create.mock.calls).toEqual([[{ ...blank, agentPreset: 'gone' }], [blank]])
  expect(host.shown()).toBe('blank')
})

test('a start that failed is tried again with the next news', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => undefined)
  const host = page([session('a')], [workspace('w')], undefined)
  host.create.mockRejectedValueOnce(new Error('not yet'))
  host.start()
  await settle()
  expect(host.shown()).toBeUndefined()
  host.change('a', { title: 'news' })
  await settle()
  expect(host.shown()).toBe('new in w')
})

test('a new conversation that was open last can be written in before the host has looked at it', async () => {
  const host = page(rows, rooms, { sessionId: 'blank' })
  const answer = Promise.withResolvers<string>()
  host.create.mockReturnValueOnce(answer.promise)
  host.start()
  await settle()
  expect(host.shown()).toBe('blank')
  host.change('other', { blank: true })
  answer.resolve('other')
  await vi.waitFor(() => expect(host.shown()).toBe('other'))
})

test.each<[string, (host: ReturnType<typeof page>) => void]>([
  ['is on its way', ({ writing }) => writing.set({ phase: 'sending' })],
  ['has just arrived', ({ conversation }) => conversation.set({ events: [{ type: 'inbox/inserted' }] })],
])('the first message of a start that %s keeps its conversation in view', async (_name, send) => {
  const host = page(rows, rooms, { sessionId: 'blank' })
  const answer = Promise.withResolvers<string>()
  host.create.mockReturnValueOnce(answer.promise)
  host.start()
  await settle()
  expect(host.create).toHaveBeenCalledOnce()
  send(host)
  // The host has seen the message, and offers a conversation without one.
  host.change('other', { blank: true })
  answer.resolve('other')
  await settle()
  expect(host.shown()).toBe('blank')
})

test('a message that is sent while the folders are looked for needs no other conversation', async () => {
  const refresh = Promise.withResolvers<void>()
  const folders = new Map([['recent', { status: 'missing' }]])
  vi.stubGlobal('__KVR_DESKTOP_WORKSPACE_AVAILABILITY__', {
    refresh: () => refresh.promise,
    getSnapshot: () => folders,
    ensure: vi.fn(),
  })
  const host = page(rows, rooms, { sessionId: 'blank' })
  host.start()
  host.writing.set({ phase: 'sending' })
  refresh.resolve()
  await settle()
  expect([host.shown(), host.create.mock.calls]).toEqual(['blank', []])
})
