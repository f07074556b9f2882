/*
 * Tests the registry of plugin agents: names, listing, resolving, and a plugin that leaves in the
 * middle of a call.
 */
import { expect, test, vi } from 'vitest'
import { createAutomationTargets } from './service.ts'

test('each plugin offers its agents once, and one that goes away while it answers offers nothing', async () => {
  const targets = createAutomationTargets(() => [])
  const release = vi.fn()
  const bots = { list: async () => [{ id: 'a', title: 'A' }], resolve: async () => ({ sessionId: 's', release }) }
  const leave = targets.register('bots', bots)
  // A blank session id counts as no target, so resolving this one is refused below.
  targets.register('others', { list: async () => [{ id: 'b', title: 'B' }], resolve: async () => ' ' })
  for (const name of ['bots', ' ']) expect(() => targets.register(name, bots)).toThrow('already registered or invalid')
  expect((await targets.list()).map(({ provider, id }) => `${provider} ${id}`)).toEqual(['bots a', 'others b'])
  expect(await targets.resolve('bots', 'a')).toEqual({ sessionId: 's', release })
  await expect(targets.resolve('others', 'b')).rejects.toThrow('任务的智能体目标已不可用。')

  // Both calls must start before `leave()`. The session that `resolve` still obtains is then
  // released once, and the list keeps the other plugin's agent.
  const [listed, resolved] = [targets.list(), targets.resolve('bots', 'a')]
  leave()
  await expect(resolved).rejects.toThrow('任务的智能体目标已不可用。')
  expect(release).toHaveBeenCalledOnce()
  expect(await listed).toMatchObject([{ id: 'b' }])
  await expect(targets.resolve('bots', 'a')).rejects.toThrow('任务的智能体插件未启用，请启用后重试。')
})
