/*
 * Drives the service in a real Context against a launcher that notes its calls in a list.
 * Comparing that list shows the order in which a switch is recorded and the restart requested, and
 * what does not happen after a refusal, a declined restart or the end of the service. The
 * launcher's functions can be replaced for each test, which is how a test makes a step fail or
 * wait.
 */
import { Context } from '@kestrove-ai/ravlin'
import { expect, test } from 'vitest'
import type { DesktopProfileSummary } from './profile-manager.ts'
import { type DesktopProfileBootstrap, DesktopProfileService } from './profile-service.ts'

const profile = (name: string, more: Partial<DesktopProfileSummary> = {}): DesktopProfileSummary => ({
  name,
  dir: `/profiles/${name}`,
  exists: true,
  bundles: [],
  webCapable: true,
  ...more,
})

/** A launcher that notes what it is asked, and refuses a selection of "bad". */
async function host(more: Partial<DesktopProfileBootstrap> = {}) {
  const calls: string[] = []
  const ctx = new Context()
  const fiber = await ctx.plugin(DesktopProfileService, {
    current: { name: 'desktop', dir: '/profiles/desktop' },
    list: () => [profile('desktop'), profile('work'), profile('odd', { webCapable: false, problem: 'secret detail' })],
    create: (name) => {
      calls.push(`create ${name}`)
      return profile(name)
    },
    persistSelection: async (name) => {
      // Noted before the refusal, so a refused selection shows up in the list as well.
      calls.push(`persist ${name}`)
      if (name === 'bad') throw new Error('refused')
    },
    requestRestart: async () => void calls.push('restart'),
    ...more,
  } satisfies DesktopProfileBootstrap)
  return { ctx, fiber, calls, profiles: ctx.desktopProfiles }
}

test('a switch is recorded once and then restarts; no other can follow it', async () => {
  const { profiles, calls } = await host()
  // Nothing is awaited between these two calls: "work" queues behind "bad" and goes ahead although
  // "bad" fails, because a refused choice is not committed.
  const refused = profiles.select('bad')
  const first = profiles.select('work')
  await expect(refused).rejects.toThrow('refused')
  await first
  const [again, other] = [profiles.select('work'), profiles.select('web')]
  await again
  await expect(other).rejects.toThrow(
    'kvr-plugin-desktop: profile "work" is already pending; cannot select "web" before restart',
  )
  // The running profile resolves at once, even with "work" committed, and adds no call.
  await profiles.select('desktop')
  expect(calls).toEqual(['persist bad', 'persist work', 'restart'])
})

test('nothing is recorded when the user would rather stay', async () => {
  let agrees = false
  const { profiles, calls } = await host({ mayRestart: async () => agrees })
  await profiles.select('work')
  // The user is asked before anything is recorded, so "work" is not committed and "web" can still
  // be chosen below.
  expect(calls).toEqual([])
  agrees = true
  await profiles.select('web')
  expect(calls).toEqual(['persist web', 'restart'])
})

test('callers of one running switch share it', async () => {
  const { profiles, calls } = await host()
  const first = profiles.select('work')
  // The very same promise, not just an equal outcome.
  expect(profiles.select('work')).toBe(first)
  await first
  expect(calls).toEqual(['persist work', 'restart'])
})

test('a restart that failed can be asked for again without recording again', async () => {
  const calls: string[] = []
  const { profiles } = await host({
    persistSelection: (name) => void calls.push(name),
    requestRestart: async () => {
      calls.push('restart')
      // The first restart is the second entry, so it fails; the retry adds the third and succeeds.
      if (calls.length < 3) throw new Error('not now')
    },
  })
  await expect(profiles.select('work')).rejects.toThrow('not now')
  // "work" was recorded before its restart failed, so it still blocks every other profile.
  await expect(profiles.select('web')).rejects.toThrow('already pending')
  await profiles.select('work')
  expect(calls).toEqual(['work', 'restart', 'restart'])
})

test('after its generation the service refuses everything', async () => {
  const pending = Promise.withResolvers<void>()
  const wait = () => pending.promise
  const { profiles, fiber, calls } = await host({ delete: wait, persistSelection: wait })
  expect(profiles.canDelete('work')).toBe(false)
  // Both calls start while the service is live and wait on the same promise. The service ends
  // before that promise resolves, so each meets the disposed check that follows its wait.
  const late = [profiles.delete('work'), profiles.select('work')]
  await fiber.dispose()
  pending.resolve()
  const disposed = 'kvr-plugin-desktop: desktopProfiles service disposed'
  for (const completion of [...late, profiles.select('desktop')]) await expect(completion).rejects.toThrow(disposed)
  const uses = [
    () => profiles.current,
    () => profiles.list(),
    () => profiles.create('x'),
    () => profiles.canDelete('x'),
  ]
  for (const use of uses) expect(use).toThrow(disposed)
  // The switch got as far as recording, but no restart was requested after the end.
  expect(calls).toEqual([])
})
