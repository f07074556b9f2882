/*
 * Installs the tray's synchronization on snapshot stores for sessions, workspaces and language,
 * with a stubbed bridge to the main process. One test follows what is sent: changes to a store are
 * gathered into one idle callback, and a list equal to the last one told is not sent again. The
 * other plays the user's choices in the tray and checks what the workspace is asked to open.
 */
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import { expect, onTestFinished, test, vi } from 'vitest'
import { DESKTOP_SHOW_CONVERSATION_EVENT } from '../../../client-packages/workspace/model/show-conversation.ts'
import { listOf, session, workspace } from '../../../client-packages/workspace/model/test-lists.ts'
import type { DesktopTrayConversationAction, DesktopTrayConversationSnapshot } from '../tray-conversations-contract.ts'
import { installDesktopTrayConversations } from './tray-conversations.ts'

function start() {
  const sessions = createSnapshotStore(listOf())
  const workspaces = createSnapshotStore({ items: [workspace('a')], archivedSessionIds: [] as string[] })
  const language = createSnapshotStore('Default')
  // The translator ignores its key and returns the store's value, so setting the language renames
  // the default workspace.
  const locale = { subscribe: language.subscribe, bind: () => () => language.getSnapshot() }
  const uiWorkspace = { startSession: vi.fn(async () => undefined), openSession: vi.fn() }
  const update = vi.fn(async (_snapshot: DesktopTrayConversationSnapshot) => undefined)
  let choose!: (action: DesktopTrayConversationAction) => void
  const onAction = (listener: typeof choose) => {
    choose = listener
    return () => undefined
  }
  // The bridge is read from window once, during installation, so it has to be there first; without
  // it nothing would be subscribed.
  vi.stubGlobal('kvrDesktopTrayConversations', { update, onAction })
  const ctx = { sessions: { list: sessions }, workspaces: { list: workspaces }, locale, get: () => uiWorkspace }
  const remove = installDesktopTrayConversations(ctx as never)
  onTestFinished(() => {
    // A test may have removed it already; the second call finds no subscriptions left to release.
    remove()
    vi.unstubAllGlobals()
  })
  const last = () =>
    update.mock.lastCall![0].conversations.map(({ title, workspaceTitle }) => `${workspaceTitle}/${title}`)
  return { sessions, workspaces, language, uiWorkspace, update, choose, remove, last }
}

test('the tray has the newest conversations, each once, and hears only of changes', async () => {
  const { sessions, workspaces, language, update, remove, last } = start()
  expect(last()).toEqual([])
  // Odd numbers all share 50 and even ones have their own number, so the list shows both how ties
  // are ordered and where it is cut.
  const many = Array.from({ length: 25 }, (_, n) => session(`${n}`, { updatedAt: n % 2 ? 50 : n }))
  const hidden = [
    session('blank', { blank: true, updatedAt: 99 }),
    session('helper', { origin: 'subagent', updatedAt: 99 }),
    session('archived', { updatedAt: 99 }),
  ]
  sessions.set(listOf(...many, ...hidden))
  const ids = (from: number, to: number) => many.slice(from, to).map(({ id }) => id)
  workspaces.set({
    items: [
      workspace('a', ids(10, 25)),
      workspace('b', ['gone', ...hidden.map(({ id }) => id), ...ids(0, 11)], { title: 'default-workspace' }),
    ],
    archivedSessionIds: ['archived'],
  })
  expect(update).toHaveBeenCalledOnce()
  await vi.waitFor(() => expect(update).toHaveBeenCalledTimes(2))
  // The twelve odd ones tie and keep the order in which the workspaces list them. Eight places of
  // twenty remain for the even ones, 24 down to 10, so 0 to 8 drop out.
  const [odd, even] = [
    [11, 13, 15, 17, 19, 21, 23].map((n) => `Room a/${n}`).concat([1, 3, 5, 7, 9].map((n) => `Default/${n}`)),
    [24, 22, 20, 18, 16, 14, 12, 10].map((n) => `Room a/${n}`),
  ]
  expect(last()).toEqual([...odd, ...even])

  // Requested after the pending synchronization, so it runs once that one has had its turn.
  const pause = () => new Promise((resolve) => requestIdleCallback(resolve))
  sessions.set({ ...sessions.getSnapshot() })
  await pause()
  expect(update).toHaveBeenCalledTimes(2)
  // The refused call is the third. It clears what was told, so the same conversations go out again
  // as the fourth.
  update.mockRejectedValueOnce(new Error('refused'))
  language.set('默认')
  await vi.waitFor(() => expect(last()).toContain('默认/1'))
  // What was refused is said again.
  sessions.set({ ...sessions.getSnapshot() })
  await vi.waitFor(() => expect(update).toHaveBeenCalledTimes(4))
  remove()
  language.set('Default')
  await pause()
  expect(update).toHaveBeenCalledTimes(4)
})

test('what is chosen in the tray is shown, unless it is gone or somebody else shows it', () => {
  const { sessions, workspaces, uiWorkspace, choose } = start()
  sessions.set(listOf(session('here'), session('archived')))
  workspaces.set({ items: [workspace('a', ['here', 'archived'])], archivedSessionIds: ['archived'] })
  // Choices read the stores directly, so no idle callback has to pass between the change and the
  // click.
  for (const sessionId of ['archived', 'gone', 'here']) choose({ type: 'open-session', sessionId })
  expect(uiWorkspace.openSession.mock.calls).toEqual([['here']])
  choose({ type: 'new-chat' })
  expect(uiWorkspace.startSession.mock.calls).toEqual([[]])

  // Preventing the event's default tells the sender that the conversation is being shown
  // elsewhere, so openSession stays at one call.
  const takeOver = (event: Event) => event.preventDefault()
  window.addEventListener(DESKTOP_SHOW_CONVERSATION_EVENT, takeOver, { once: true })
  choose({ type: 'open-session', sessionId: 'here' })
  expect(uiWorkspace.openSession).toHaveBeenCalledOnce()
})
