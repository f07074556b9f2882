import type { PageContext } from '@kestrove-ai/kvr-client'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import { Context } from '@kestrove-ai/ravlin'
import { afterEach, expect, test, vi } from 'vitest'
import type { SessionArchiveRequest } from './requests.ts'
import { createSessionActions } from './session-actions.ts'
import { createWorkspaceShortcutControls } from './shortcut-controls.ts'
import { installWorkspaceShortcuts } from './shortcuts.ts'
import { listOf, SHOWN, session } from './test-lists.ts'
import type { UiWorkspaceService } from './ui-workspace-service.ts'

// The tests count the warnings exactly. A spy left on the console would carry its calls into the
// next test.
afterEach(() => vi.restoreAllMocks())

/**
 * Has the shape that refusalOf looks for: a real Error with the expected name, and the host's
 * answer in rpcError.
 */
const refusal = (name: string, code: string, details?: object) =>
  Object.assign(new Error(code), { name, rpcError: { code, message: code, details } })

/** The page's part of the actions; what the user hears of them is in `told`. */
function sidebar(current = session('a', { title: ' Title ', displayTitle: 'Shown', ...SHOWN })) {
  const ctx = new Context('page') as unknown as PageContext
  const using = vi.fn(async () => undefined)
  const panelInfo = createSnapshotStore<{ activePanelId: string | null }>({ activePanelId: null })
  // The slots service answers this very array, so a test can push a flow later and the shortcuts
  // find it.
  const flows: object[] = []
  // Holds the registered shortcuts by id, so that `press` can resolve one without a keyboard
  // event.
  const pressed = new Map<string, Parameters<PageContext['shortcuts']['register']>[0]>()
  ctx.provide('sessions', { list: createSnapshotStore(listOf(current, session('b'))), using } as never)
  ctx.provide('layout', { panelInfo } as never)
  ctx.provide('locale', { bind: () => (key: string) => key } as never)
  ctx.provide('slots', { entries: () => flows } as never)
  ctx.provide('shortcuts', {
    register: (shortcut: Parameters<PageContext['shortcuts']['register']>[0]) => {
      pressed.set(shortcut.id, shortcut)
      return () => pressed.delete(shortcut.id)
    },
  } as never)
  const uiWorkspace = {
    archiveSession: vi.fn(async () => undefined),
    forkSession: vi.fn(async (_id: string, created?: (id: string) => void) => {
      // Reports the child during the call itself, before the promise settles. That lets a test
      // expect the analytics event right after the action, without waiting.
      created?.('child')
      return 'child'
    }),
    pinSession: vi.fn(async () => undefined),
    openSession: vi.fn(),
    startSession: vi.fn(),
  }
  const controls = createWorkspaceShortcutControls()
  // Session b is in the list but archived, which is what opening it as a fork's source runs into.
  const archived = createSnapshotStore<ReadonlySet<string>>(new Set(['b']))
  const archiveRequest = createSnapshotStore<SessionArchiveRequest | null>(null)
  const told = vi.fn()
  const service = uiWorkspace as unknown as UiWorkspaceService
  const actions = createSessionActions(ctx, { uiWorkspace: service, controls, archived, archiveRequest, notify: told })
  const forkFailed = vi.fn()
  // The shortcuts share archiveSession with the sidebar, but report a failed fork through a
  // callback of their own and not through `told`.
  installWorkspaceShortcuts(ctx, service, controls, actions.archiveSession, forkFailed)
  // Runs the shortcut if it can be handled, and answers the reason if it is blocked, else the
  // status.
  const press = (id: string, modal?: string) => {
    const answer = pressed.get(id)!.resolve({ modal })
    if (answer.status === 'handled') answer.run()
    return answer.status === 'blocked' ? answer.reason : answer.status
  }
  return { ctx, uiWorkspace, controls, actions, archiveRequest, told, press, panelInfo, flows, forkFailed }
}

test('archiving tells what the host has to say, or asks before work is stopped', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined)
  const { ctx, uiWorkspace, actions, archiveRequest, told } = sidebar()
  actions.archiveSession('a')
  await vi.waitFor(() => expect(told).toHaveBeenLastCalledWith({ kind: 'archived', sessionId: 'a' }))

  const answer = vi.fn(async () => ({ text: 'Kept for a week', tone: 'plain' }))
  ctx.on('workspace/archive-notice', answer)
  await actions.stopAndArchiveSession('a')
  expect(uiWorkspace.archiveSession).toHaveBeenLastCalledWith('a', { stopActivity: true })
  const notice = { kind: 'stoppedAndArchived', sessionId: 'a', message: 'Kept for a week', tone: 'plain' }
  expect(told).toHaveBeenLastCalledWith(notice)
  // A listener that fails costs the notice its message and tone, but the archiving is still told.
  answer.mockRejectedValueOnce(new Error('away'))
  await actions.stopAndArchiveSession('a')
  expect(told).toHaveBeenLastCalledWith({ kind: 'stoppedAndArchived', sessionId: 'a' })

  // Work that goes on turns the refusal into a request to the user, with the displayed title and
  // the host's list of activity.
  const activity = [{ kind: 'turn' }]
  uiWorkspace.archiveSession.mockRejectedValueOnce(
    refusal('WorkspaceArchiveError', 'workspace/session-active', { activity }),
  )
  actions.archiveSession('a')
  await vi.waitFor(() =>
    expect(archiveRequest.getSnapshot()).toEqual({ sessionId: 'a', displayTitle: 'Shown', activity }),
  )
  // Clears the request, so that the null expected below shows that the other refusal has not made
  // a new one.
  actions.settleSessionArchive()
  uiWorkspace.archiveSession.mockRejectedValueOnce(refusal('WorkspaceArchiveError', 'workspace/other'))
  actions.archiveSession('a')
  await vi.waitFor(() => expect(warn).toHaveBeenLastCalledWith('session archive rejected:', expect.any(Error)))
  // The three notices are those of the successful archivings; neither refusal added one.
  expect([archiveRequest.getSnapshot(), told.mock.calls.length]).toEqual([null, 3])
})

test('a fork is counted, and what keeps it from coming is told', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined)
  const { ctx, uiWorkspace, actions, told } = sidebar()
  const track = vi.fn()
  ctx.provide('productAnalytics', { track })
  actions.forkSession('a')
  expect(uiWorkspace.forkSession).toHaveBeenCalledWith('a', expect.any(Function), { allowMigration: false })
  const event = { session_id: 'child', parent_session_id: 'a', click_position: 'sidebar' }
  expect(track).toHaveBeenCalledExactlyOnceWith('branch_session_click', event)
  uiWorkspace.forkSession.mockRejectedValueOnce(new Error('anything'))
  actions.forkSession('a')
  // Each call takes its queued rejection at once, so the next one can be queued without waiting
  // for the first to settle.
  for (const code of ['session/fork-unavailable', 'session/migration-required']) {
    uiWorkspace.forkSession.mockRejectedValueOnce(refusal('SessionForkError', code))
    actions.forkSession('a')
  }
  uiWorkspace.pinSession.mockRejectedValueOnce(new Error('anything'))
  actions.pinSession('a')
  await vi.waitFor(() =>
    expect(told.mock.calls.flat()).toEqual([
      { kind: 'shortcutForkFailed', reason: 'failed' },
      { kind: 'shortcutForkFailed', reason: 'unavailable' },
      { kind: 'forkRequiresOpen', sessionId: 'a' },
      { kind: 'pinFailed' },
    ]),
  )
  // Of the four failures just the unexpected fork error is logged. The two refusals with known
  // codes and the failed pin are told without a warning.
  expect(warn).toHaveBeenCalledExactlyOnceWith('session fork rejected:', expect.any(Error))
  actions.openForkSource('a')
  actions.openForkSource('b')
  expect(uiWorkspace.openSession.mock.calls).toEqual([['a']])
  expect(told).toHaveBeenLastCalledWith({ kind: 'archivedNotOpenable' })
})

test('keys do what they can, and say why where they cannot', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined)
  const { press, controls, flows, panelInfo, uiWorkspace, forkFailed } = sidebar()
  // Search is pressed twice because its request is a counter: it stands at 2 below. Adding is
  // blocked as long as no flow is registered.
  expect([press('session.search'), press('session.search'), press('workspace.add')]).toEqual([
    'handled',
    'handled',
    'shortcut.noPicker',
  ])
  flows.push({})
  // A busy directory blocks the shortcut and also a direct call of add, which leaves addRequested
  // false.
  controls.directoryBusy(true)
  expect([press('workspace.add'), controls.add()]).toEqual(['shortcut.directoryBusy', undefined])
  expect(controls.state.getSnapshot()).toMatchObject({ searchRequest: 2, addRequested: false })
  controls.directoryBusy(false)
  expect([press('workspace.add'), controls.state.getSnapshot().addRequested]).toEqual(['handled', true])

  // Renaming is blocked under another modal or while a panel is active, yet allowed when the modal
  // is the sidebar.
  expect(press('session.rename', 'other')).toBe('shortcut.noSession')
  panelInfo.set({ activePanelId: 'settings' })
  expect(press('session.rename')).toBe('shortcut.noSession')
  panelInfo.set({ activePanelId: null })
  expect(press('session.rename', 'sidebar')).toBe('handled')
  // The rename starts from the stored title without its outer spaces, not from the displayed one,
  // which is "Shown".
  expect(controls.state.getSnapshot().renameTarget).toEqual({ sessionId: 'a', currentTitle: 'Title' })

  // The key counts as handled although the fork is refused afterwards; the failure arrives later
  // through forkFailed.
  for (const code of ['session/fork-unavailable', 'other']) {
    uiWorkspace.forkSession.mockRejectedValueOnce(refusal('SessionForkError', code))
    expect(press('session.fork')).toBe('handled')
  }
  await vi.waitFor(() => expect(forkFailed.mock.calls).toEqual([['unavailable'], ['failed']]))
  expect(warn).toHaveBeenCalledExactlyOnceWith('session fork rejected:', expect.any(Error))
  press('session.new')
  expect(uiWorkspace.startSession).toHaveBeenCalledExactlyOnceWith()

  // A blank session is shown but has nothing to fork from, so the two keys give different reasons.
  const blank = sidebar(session('a', { blank: true, ...SHOWN }))
  expect(['session.rename', 'session.fork'].map((id) => blank.press(id))).toEqual([
    'shortcut.noSession',
    'shortcut.noCompletedTurn',
  ])
  // Without the SHOWN fields the session is in the list, but the keys find no current one to act
  // on.
  const none = sidebar(session('a'))
  expect(['session.rename', 'session.fork', 'session.archive'].map((id) => none.press(id))).toEqual(
    Array(3).fill('shortcut.noSession'),
  )
})
