/*
 * Calls the remote `workspaces` on a started host whose model replies are scripted, then compares
 * the answers with what the host's registry holds. The script decides how long an agent stays at
 * work, and that in turn decides whether its conversation may be archived.
 */
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { scriptedHome, startHost } from '../../kvr-agent/src/scripted-host.ts'

test('a conversation is archived when its work has ended, or has been stopped for it', async () => {
  // One reply for the agent and one for its subagent. Both hang, so neither turn ends before the
  // test stops it.
  await scriptedHome({ text: ['Well'], hang: true }, { text: ['So'], hang: true })
  const { root, remote } = await startHost()
  const workspaces = remote('workspaces')
  const id = await remote('sessions').call('create', {})
  const agent = root.agents.get(id)!
  const child = await root.subagents.start(agent, { title: 'Look around', prompt: 'Look' })
  await remote('sessions').call('prompt', id, { text: 'Go' })
  // Archiving too early would find no work to object to, so the test waits until both have part of
  // a reply.
  await vi.waitFor(() => expect([agent, child].every(({ partial }) => partial)).toBe(true))
  await expect(workspaces.call('archiveSession', id)).rejects.toMatchObject({
    code: 'workspace/session-active',
    details: { activity: [{ kind: 'turn' }, { kind: 'subagent', items: [{ id: child.id, label: 'Look around' }] }] },
  })
  // The same request passes once it may stop the work, and the subagent has to be idle afterwards
  // too.
  await workspaces.call('archiveSession', id, { stopActivity: true })
  expect([agent.status, child.status]).toEqual(['idle', 'idle'])
  expect(root.workspaceRegistry.describe().archivedSessionIds).toEqual([id])
})

test('an archived conversation comes back when its agent waits for the user', async () => {
  const { endpoint } = await scriptedHome({ text: ['Well'] })
  const { root, remote } = await startHost()
  const id = await remote('sessions').call('create', {})
  const say = async (text: string) => {
    await remote('sessions').call('prompt', id, { text })
    return root.agents.get(id)!
  }
  await (await say('Begin')).whenIdle()
  await remote('workspaces').call('archiveSession', id)
  // The first reply ends its turn normally, and the conversation stays archived. The second calls
  // `ask_user`, which is what brings it back.
  endpoint.reply({ text: ['Well'] }, { calls: [{ name: 'ask_user', input: { questions: [{ question: 'Tea?' }] } }] })
  await (await say('Go on')).whenIdle()
  const archived = () => root.workspaceRegistry.describe().archivedSessionIds
  expect(archived()).toEqual([id])
  // No `whenIdle` here: the agent now waits for an answer that the test never gives, so the
  // archive is polled instead.
  await say('Ask me')
  await vi.waitFor(() => expect(archived()).toEqual([]))
})

test('requests of another shape change nothing', async () => {
  const { home } = await scriptedHome()
  const { root, remote } = await startHost()
  const workspaces = remote('workspaces')
  await workspaces.call('create', { path: home })
  // A change gives the registry a new state object and leaves the old one alone, so this reference
  // serves as a snapshot.
  const before = root.workspaceRegistry.describe()
  for (const [method, ...args] of [
    ['pinSession', 5],
    ['archiveSession', null],
    ['create', path.join(home)],
    ['rename', before.items[0]!.workspaceId],
    ['delete'],
  ] as [string, ...unknown[]][]) {
    await expect(workspaces.call(method, ...args), method).rejects.toMatchObject({ code: 'remote/arguments' })
  }
  expect(root.workspaceRegistry.describe()).toEqual(before)
})
