/*
 * Drives the session plugin end to end: a host on a scripted home, whose model gives prepared
 * replies, is called through the remotes `sessions` and `workspaces` as a page would call them.
 * What `watch` returns is an array that goes on growing, so most assertions on it sit in
 * `vi.waitFor`. The tests go from streaming and stopping over reuse, order and the closing of idle
 * sessions to projections, search and deletion. Where the remotes can't show or set up a state, a
 * test reaches into `root`, the host's own context.
 */
import { globSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import path from 'node:path'
import type { SessionListUpdate, SessionSummary } from '@kestrove-ai/kvr-session'
import * as plugin from '@kestrove-ai/kvr-session'
import { Context } from '@kestrove-ai/ravlin'
import { expect, onTestFinished, test, vi } from 'vitest'
import { z } from 'zod'
import { posixTest } from '../../../../tests/posix-test.ts'
import { scriptedHome, startHost } from '../../kvr-agent/src/scripted-host.ts'

/**
 * The replies are used up in the order of the model requests, so a test with two prompts passes
 * two. The remote can appear later than `startHost` resolves, hence the wait. `folder` becomes the
 * cwd of the sessions created in the workspace.
 */
async function start(...replies: Parameters<typeof scriptedHome>) {
  const { home } = await scriptedHome(...replies)
  const { root, remote } = await startHost()
  await vi.waitFor(() => expect(remote('sessions')).toBeDefined())
  const folder = path.join(home, 'project')
  mkdirSync(folder)
  const { workspaceId } = await remote('workspaces').call('create', { path: folder })
  return { root, home, folder, workspaceId, sessions: remote('sessions'), workspaces: remote('workspaces') }
}

/** The list as a page knows it after these updates, newest first. */
function listed(updates: SessionListUpdate[]): any[] {
  const rows = new Map<string, SessionSummary>()
  for (const update of updates) {
    // Removals go first, so an id that one update both removes and lists stays in the map. Rows
    // replace earlier ones with the same id.
    if (update.type === 'changed') for (const id of update.removed) rows.delete(id)
    for (const row of update.rows) rows.set(row.id, row)
  }
  return [...rows.values()].sort((one, other) => other.updatedAt - one.updatedAt)
}

test('a page sees its conversation grow', async () => {
  // The second reply hangs after "B", which keeps that turn open until it is stopped.
  const { sessions, workspaceId } = await start({ text: ['A ', 'tale.'] }, { text: ['B'], hang: true })
  const id = await sessions.call('create', { workspaceId })
  const updates = sessions.watch('conversation', id)
  await vi.waitFor(() => expect(updates[0]).toMatchObject({ type: 'snapshot', running: false, events: [] }))

  const { messageId } = await sessions.call('prompt', id, { text: 'Tell me a tale' })
  // The idle status comes after the events of the turn, so once it is last, the events collected
  // below are complete.
  await vi.waitFor(() => expect(updates.at(-1)).toEqual({ type: 'status', running: false, queued: [], requests: [] }))
  const events = updates.flatMap((update) => (update.type === 'event' ? [update.event] : []))
  expect(events.map((event) => event.type)).toEqual([
    'inbox/inserted',
    'turn/start',
    'user/message',
    'session/title',
    'assistant/message',
    'turn/end',
  ])
  // The id that `prompt` answers is that of the logged message, so a page can match the two.
  expect(events[2].data.id).toBe(messageId)

  await sessions.call('prompt', id, { text: 'Another' })
  await vi.waitFor(() => {
    const part = { type: 'text', text: 'B' }
    expect(updates.at(-1)).toMatchObject({ type: 'partial', parts: [{ index: 0, part }] })
  })
  // Someone who starts to watch in the middle of an answer gets what was said so far inside the
  // snapshot, not as a separate `partial` update.
  const late = sessions.watch('conversation', id)
  await vi.waitFor(() => expect(late[0]).toMatchObject({ running: true, partial: { content: [{ text: 'B' }] } }))
  await sessions.call('stop', id)
  await vi.waitFor(() => expect(updates.at(-1)).toMatchObject({ type: 'status', running: false }))
  // Blank text without an image leaves no content, so the prompt is refused before anything is
  // logged.
  await expect(sessions.call('prompt', id, { text: ' ' })).rejects.toMatchObject({ code: 'session/empty-message' })
})

test('a conversation that is too long to be sent is unavailable, and costs nobody else the host', async () => {
  const { root, sessions } = await start()
  const id = await sessions.call('create', {})
  // Throws what the engine throws for a string beyond its maximum length, without building one.
  // The getter is read while the snapshot is made, so the failure has to end as an update for this
  // watcher.
  vi.spyOn(root.sessions.get(id)!, 'unsaved', 'get').mockImplementation(() => {
    throw new RangeError('Invalid string length')
  })
  const updates = sessions.watch('conversation', id)
  await vi.waitFor(() => expect(updates).toEqual([{ type: 'unavailable', message: 'Invalid string length' }]))
  vi.restoreAllMocks()
})

posixTest('what works on after the turn shows, and can be stopped', async () => {
  const { endpoint } = await scriptedHome()
  const { root, remote } = await startHost()
  await vi.waitFor(() => expect(remote('sessions')).toBeDefined())
  const sessions = remote('sessions')
  // The answer depends on the last message, because the agent and its subagent ask the same
  // endpoint in no fixed order. "Work" is the user's prompt, "Count" the subagent's, and anything
  // else, such as tool results, ends the turn with plain text.
  endpoint.answer(({ messages }) => {
    const words = messages.at(-1).content
    if (words === 'Count') return { text: ['One, '], hang: true }
    if (words !== 'Work') return { text: ['They work.'] }
    const input = { command: 'sleep 60', description: 'Wait', run_in_background: true }
    return {
      calls: [
        { name: 'bash', input },
        { name: 'subagent', input: { title: 'Sums', prompt: 'Count' } },
      ],
    }
  })
  const id = await sessions.call('create', {})
  const updates = sessions.watch('conversation', id)
  await vi.waitFor(() => expect(updates).toHaveLength(1))
  await sessions.call('prompt', id, { text: 'Work' })
  // Updates of other types may follow the last status, so `at(-1)` would not do.
  const status = () => updates.findLast(({ type }) => type === 'status')
  // The turn is over, yet the shell command and the hanging subagent go on: `running` is false
  // while `working` is true.
  await vi.waitFor(() => expect(status()).toMatchObject({ running: false, working: true }))
  expect(root.jobs.list(id)).toMatchObject([{ status: 'running' }])
  // With no turn under way, `stop` goes on to the background work. Had the turn still run, only
  // the turn would have ended.
  await sessions.call('stop', id)
  await vi.waitFor(() => expect([status().running, status().working]).toEqual([false, undefined]))
  expect(root.jobs.list(id)).toMatchObject([{ status: 'ended' }])
})

test('the list follows titles, and a blank conversation is used again', async () => {
  const { sessions, workspaceId, folder } = await start({ text: ['Yes'] })
  const id = await sessions.call('create', { workspaceId })
  // Naming a session that is blank, untitled and in the same folder gives back that session
  // instead of a second one.
  expect(await sessions.call('create', { workspaceId, sessionId: id })).toBe(id)
  const lists = sessions.watch('list')
  await vi.waitFor(() =>
    expect(listed(lists)).toMatchObject([{ id, blank: true, title: null, cwd: folder, workspaceId }]),
  )

  await sessions.call('prompt', id, { text: `@"/a/long words" ${'long words '.repeat(9)}` })
  await vi.waitFor(() => expect(listed(lists)[0]).toMatchObject({ blank: false, running: false }))
  // The title shows no @, quotes or directory of the mentioned path, and is cut after five of the
  // repeated pairs: 54 characters and the ellipsis.
  expect(listed(lists)[0].title).toBe('long words long words long words long words long words…')
  // The line break becomes a space and the outer spaces go, so the displayed title stays on one
  // line.
  await sessions.call('rename', id, ' My\nplan ')
  await vi.waitFor(() => expect(listed(lists)[0].displayTitle).toBe('My plan'))

  // The named session has a message and a title by now, so a new one is created.
  const next = await sessions.call('create', { workspaceId, sessionId: id })
  expect(next).not.toBe(id)
  // A blank session has nothing to go on from, so it can't be forked.
  await expect(sessions.call('fork', { sessionId: next })).rejects.toMatchObject({ code: 'session/fork-unavailable' })
  const fork = await sessions.call('fork', { sessionId: id, increaseTitle: true })
  const forked = { title: 'My plan (2)', blank: false, workspaceId }
  await vi.waitFor(() => expect(listed(lists).find((row: any) => row.id === fork)).toMatchObject(forked))
  // The original, the blank one and the fork. The refused fork left no row.
  expect(listed(lists)).toHaveLength(3)
  // Still blank, but a title alone is enough to keep a session from being used again.
  await sessions.call('rename', next, 'My bot')
  expect(await sessions.call('create', { workspaceId, sessionId: next })).not.toBe(next)
  await expect(sessions.call('create', { workspaceId: 'gone' })).rejects.toMatchObject({ code: 'workspace/not-found' })
})

test('a new conversation stands first although the clock was set back, also after a restart', async () => {
  const { root, sessions } = await start({ text: ['Yes'] }, { text: ['Yes'] })
  const ask = async () => {
    const id = await sessions.call('create', {})
    await sessions.call('prompt', id, { text: 'Hello' })
    await root.agents.get(id)!.whenIdle()
    return id
  }
  onTestFinished(() => void vi.useRealTimers())
  const before = await ask()
  // Only `Date` is faked, one day back (86,400,000 ms), so real timers still drive the host. The
  // store sees that now is earlier than the newest change it knows and writes that newer time into
  // the event as `after`.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() - 86_400_000 })
  const ids = [await ask(), before]
  const order = async (host: Context) => (await host.sessions.list()).map(({ header }) => header.id)
  expect(await order(root)).toEqual(ids)
  await root.fiber.dispose()
  // Without the index the new host can't take the order from there. It has to follow from what the
  // sessions themselves have on disk, which is why `after` is part of the event.
  rmSync(path.join(process.env.KVR_HOME!, 'sessions/index.json'))
  expect(await order((await startHost()).root)).toEqual(ids)
})

test('of many conversations that were open a few stay so, fewer when they are long, with those that somebody needs', async () => {
  const { root, sessions } = await start({ text: ['Well'], hang: true }, { text: ['Yes.'] })
  // Idle time is measured with these three. `Date` stays real, and so does `setImmediate`.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const [watched, working] = [await sessions.call('create', {}), await sessions.call('create', {})]
  const updates = sessions.watch('conversation', watched)
  await sessions.call('prompt', working, { text: 'Go' })
  // A partial answer proves that the turn is under way. Its reply hangs, so this session stays in
  // need for the whole test.
  await vi.waitFor(() => expect(root.agents.get(working)!.partial).toBeDefined())
  const others: string[] = []
  for (let count = 0; count < 25; count += 1) others.push(await sessions.call('create', {}))
  // Counts only the 25 that nobody watches and no turn uses. The other two are checked by their
  // agents at the end.
  const open = () => others.filter((id) => root.sessions.get(id)).length
  vi.advanceTimersByTime(15_000)
  await vi.waitFor(() => expect(open()).toBe(20))
  // These were used last and are still open, otherwise there would be nothing to spy on. At 150
  // MiB each they make 300 MiB, and the shorter, older ones have to go.
  for (const id of others.slice(-2)) {
    vi.spyOn(root.sessions.get(id)!, 'size', 'get').mockReturnValue(150 * 1024 * 1024)
  }
  vi.advanceTimersByTime(15_000)
  await vi.waitFor(() => expect(open()).toBe(2))
  // After more than eleven idle minutes even the last two are closed, whatever their number or
  // size.
  vi.advanceTimersByTime(700_000)
  await vi.waitFor(() => expect(open()).toBe(0))
  expect(root.agents.list().map(({ id }) => id)).toEqual([watched, working])

  // Whoever comes back finds everything.
  await sessions.call('rename', others[0]!, 'Again')
  expect((await root.agents.open(others[0]!)).session.info.title).toBe('Again')
  // The watch from the start of the test still gets updates, so the session was never replaced
  // beneath it.
  await sessions.call('prompt', watched, { text: 'Still there?' })
  await vi.waitFor(() => expect(updates.at(-1)).toMatchObject({ type: 'status', running: false }))
})

test('a conversation that takes long to open is there for whoever waits for it, and one without a name until it has one', async () => {
  const { root, sessions } = await start({ text: ['Yes.'] })
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const title = Promise.withResolvers<{ title: string; messageSeqs: number[] }>()
  // The generator answers only when the test resolves `title`, which leaves `unnamed` idle but
  // still waiting for its name.
  root.sessionTitle.register({ id: 'slow', automatic: 'first-prompt', generate: () => title.promise })
  const [slow, unnamed, long] = [
    await sessions.call('create', {}),
    await sessions.call('create', {}),
    await sessions.call('create', {}),
  ]
  await sessions.call('prompt', unnamed, { text: 'Hello' })
  await root.agents.get(unnamed)!.whenIdle()
  // Closed first, so that the next `open` has to go to persistence, where the gate below holds it.
  await root.sessions.close(slow)
  const read = Promise.withResolvers<void>()
  const { sessionPersistence } = root
  // Bound before the spy takes its place, otherwise the mock would call itself.
  const open = sessionPersistence.open.bind(sessionPersistence)
  vi.spyOn(sessionPersistence, 'open').mockImplementation((id) => read.promise.then(() => open(id)))
  const opening = root.agents.open(slow)
  // Lets the pending promise steps run, so that `opening` has reached the gate before time moves
  // on.
  await new Promise(setImmediate)
  // `long` is open already, so this `open` doesn't touch the held persistence. Its 300 MiB press
  // for closing others at the next check.
  vi.spyOn(await root.sessions.open(long), 'size', 'get').mockReturnValue(300 * 1024 * 1024)

  vi.advanceTimersByTime(15_000)
  read.resolve()
  const { session } = await opening
  title.resolve({ title: 'A greeting', messageSeqs: [] })
  await vi.waitFor(() => expect(root.sessions.get(unnamed)?.info.title).toBe('A greeting'))
  // This works only on a log that is still open, and so shows that the session was not closed
  // between its opening and its use.
  session.append({ type: 'session/title', data: { title: 'Late', source: { kind: 'user' } } })
  await root.sessions.close(slow)
  // The session is closed, so `find` reads from persistence: the late title has reached the disk.
  expect((await root.sessions.find(slow))?.title).toBe('Late')
})

test('a plugin adds values to the rows of the list, also to those of old sessions', async () => {
  const { root, sessions } = await start()
  const [open, old] = [await sessions.call('create', {}), await sessions.call('create', {})]
  await sessions.call('rename', old, 'One')
  await sessions.call('rename', old, 'Two')
  await root.sessions.close(old)
  const lists = sessions.watch('list')
  await vi.waitFor(() => expect(listed(lists)).toHaveLength(2))
  // Counts the title events of a session. Registering derives the value for open sessions from
  // their events at once, while closed ones wait for a refresh.
  const release = root.sessionProjections.register({
    name: 'renamed',
    version: 1,
    schema: z.number(),
    initial: () => 0,
    follow: (times, event) => (event.type === 'session/title' ? times + 1 : times),
  })
  const values = () => Object.fromEntries(listed(lists).map((row) => [row.id, row.projectionValues.renamed]))
  await vi.waitFor(() => expect(values()).toEqual({ [open]: 0, [old]: undefined }))
  await sessions.call('rename', open, 'Three')
  // Both renames lie before the registration, so 2 can only come from replaying the closed
  // session's log.
  expect(await sessions.call('refreshProjections', old)).toMatchObject({ renamed: 2 })
  await vi.waitFor(() => expect(values()).toEqual({ [open]: 1, [old]: 2 }))
  // A new or withdrawn projection reaches the page as changed rows, with no second snapshot.
  expect(lists.slice(1).every((update) => update.type === 'changed')).toBe(true)
  release()
  await vi.waitFor(() => expect(values()).toEqual({ [open]: undefined, [old]: undefined }))
})

test('a plugin reads its value of a session, which an event has changed before anybody hears of it', async () => {
  const { root, sessions } = await start({ text: ['Yes.'] })
  const { read } = root.sessionProjections.register({
    name: 'turns',
    version: 1,
    schema: z.object({ from: z.number(), own: z.number() }),
    // A fork starts with events of another session. If the last of them has seq 6, its
    // `firstOwnSeq` is 7, and a copied `turn/start` with seq 2 isn't counted.
    initial: ({ firstOwnSeq = 0 }) => ({ from: firstOwnSeq, own: 0 }),
    follow: (turns, { type, seq }) =>
      type === 'turn/start' && seq >= turns.from ? { ...turns, own: turns.own + 1 } : turns,
  })
  const heard: number[] = []
  // `append` updates the projections before it tells the event, so the listener reads 1 here and
  // not 0.
  root.on('session/event', (session, { type }) => void (type === 'turn/start' && heard.push(read(session).own)))
  const id = await sessions.call('create', {})
  await sessions.call('prompt', id, { text: 'One' })
  await root.agents.get(id)!.whenIdle()
  expect(heard).toEqual([1])
  const fork = await sessions.call('fork', { sessionId: id })
  expect(read(root.sessions.get(fork)!).own).toBe(0)
})

test('what was said is found again', async () => {
  const { root, sessions } = await start({ text: ['In "C:\\Temp" lies the Schlüssel, behind the door.'] })
  const id = await sessions.call('create', {})
  await sessions.call('prompt', id, { text: 'Where?' })
  await root.agents.get(id)!.whenIdle()
  // Case doesn't matter, not even for Ü, and quotes and backslashes match as they were said. The
  // last query finds the user's words, the others the answer.
  for (const query of ['SCHLÜSSEL', '"c:\\temp"', 'where?']) {
    const { items } = await sessions.call('search', query)
    expect(items, query).toMatchObject([{ sessionId: id }])
  }
  // The role belongs to the log, not to what was said, so it gives no hit.
  expect(await sessions.call('search', 'assistant')).toEqual({ items: [], hasMore: false })

  const quiet = new Context()
  // An empty object is enough, because with search turned off the query is refused without asking
  // persistence.
  quiet.provide('sessionPersistence', {} as never)
  await quiet.plugin(plugin, { search: false } as never)
  const refusal = { name: 'SessionQueryError', code: 'SESSION_QUERY_SEARCH_DISABLED' }
  await expect(quiet.sessionQuery.search('x')).rejects.toMatchObject(refusal)
})

test('a session is deleted while its agent works, once, and leaves nothing', async () => {
  const { root, home, sessions, workspaces, workspaceId } = await start({ text: ['Well'], hang: true })
  const id = await sessions.call('create', { workspaceId })
  // A child session, so that the deletion has to reach further than the id it is given.
  const { agent: child } = await root.agents.create({ meta: { parentSession: id, origin: 'subagent' } })
  const other = await sessions.call('create', { workspaceId })
  const lists = sessions.watch('list')
  const disposed = vi.fn(async () => undefined)
  root.on('session/disposed', disposed)
  await sessions.call('prompt', id, { text: 'Go' })
  await sessions.call('rename', id, 'Secret plan')
  await root.sessions.list()
  await workspaces.call('pinSession', id)
  // The callback runs when the session is closed and barred: its disposal has been told once, and
  // both a second deletion and an `open` are refused. Removing it from disk, workspaces and list
  // is the callback's own part.
  await root.sessionController.deleteSession(id, async () => {
    expect(disposed).toHaveBeenCalledOnce()
    await expect(root.sessionController.deleteSession(id, async () => undefined)).rejects.toThrow('会话正在删除')
    await expect(root.agents.open(id)).rejects.toThrow()
    await root.sessionPersistence.deleteSession(id)
    for (const workspace of root.workspaceRegistry.list()) await workspace.detachSession(id)
    root.emit('api-session/removed', id)
  })
  await vi.waitFor(() => expect(listed(lists)).toMatchObject([{ id: other }]))
  const files = globSync('kvr/sessions/**/*', { cwd: home, withFileTypes: true }).filter((entry) => entry.isFile())
  // The directory goes in with the contents, since an id may survive in a path as well as in a
  // text.
  const left = files.map((entry) => entry.parentPath + readFileSync(path.join(entry.parentPath, entry.name), 'utf8'))
  for (const trace of [id, child.id, 'Secret plan']) expect(left.join()).not.toContain(trace)
  await vi.waitFor(() =>
    expect(workspaces.watch('list')[0]).toMatchObject({ pinnedSessionIds: [], items: [{ sessionIds: [other] }] }),
  )
  // Watching a deleted session gives one final update instead of an error.
  const updates = sessions.watch('conversation', id)
  await vi.waitFor(() =>
    expect(updates).toEqual([{ type: 'unavailable', message: 'This conversation no longer exists.' }]),
  )
})
