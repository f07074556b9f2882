/*
 * Exercises `SiteOwnership` with an identity that the tests can swap at will. Work is run in a
 * scope, the sign-in is changed, and the tests look at what the scope, its processes, its jobs and
 * the linked copies make of it. The size of `listeners` shows whether a sign-in is being watched
 * at that moment.
 */
import type { Job, JobEvent } from '@kestrove-ai/kvr-jobs'
import type { SubprocessSpec } from '@kestrove-ai/kvr-subprocess'
import { expect, test, vi } from 'vitest'
import { SiteOwnershipError } from './errors.ts'
import { SiteOwnership, type SiteOwnershipScope } from './sign-in.ts'
import type { LocalSite, LocalSiteGitRuntime } from './site.ts'

const SWITCHED = '账号或企业已切换，请重新打开站点后重试。'
const SIGNED_OUT = '请先登录，再重新打开站点。'

/** Somebody who is signed in, with two cloud sites of one repository. */
function signIn() {
  // The first identity is one object, and `isCurrent` below compares by reference. Replacing it
  // ends its sign-in, even if the new one had the same ids.
  const identity = { accountId: 'mei', tenantId: 'acme' }
  const state = { current: identity as typeof identity | undefined, listeners: new Set<() => void>() }
  const sites = [
    { siteId: 'one', repoUrl: 'https://code/shared' },
    { siteId: 'two', repoUrl: 'https://code/shared' },
  ].map((site) => ({ ...site, id: site.siteId, name: site.siteId, provider: 'gitea' }))
  const ownership = new SiteOwnership(
    () => {
      const { current } = state
      return current && { ...current, isCurrent: () => state.current === current }
    },
    async () => sites,
    (listener) => {
      state.listeners.add(listener)
      return () => void state.listeners.delete(listener)
    },
  )
  // Calls no listener, so a switch made this way has to be noticed without being told. Without an
  // argument it signs out.
  const change = (tenantId?: string) => {
    state.current = tenantId === undefined ? undefined : { accountId: 'mei', tenantId }
  }
  return { ownership, change, listeners: state.listeners }
}

const aborted = ({ signal }: SiteOwnershipScope) => new Promise((resolve) => signal.addEventListener('abort', resolve))

test('an operation ends with the sign-in that it was begun for', async () => {
  const { ownership, change, listeners } = signIn()
  // Inside, the scope is the current operation and one listener watches; the next line finds both
  // gone.
  expect(await ownership.run((scope) => [ownership.currentOperation() === scope, listeners.size])).toEqual([true, 1])
  expect([ownership.currentOperation(), listeners.size]).toEqual([undefined, 0])
  await expect(ownership.run(() => Promise.reject(new Error('own')))).rejects.toThrow('own')

  const nested = vi.fn()
  const switched = ownership.run(async (scope) => {
    // A nested run joins the outer scope instead of adding a second listener.
    expect(await ownership.run((inner) => [inner === scope, listeners.size])).toEqual([true, 1])
    change('other')
    await aborted(scope)
    await expect(ownership.run(nested)).rejects.toThrow(SWITCHED)
    return 'done'
  })
  // The callback did return 'done', but the switch came in the meantime, so its result is withheld
  // and the run fails.
  await expect(switched).rejects.toThrow(new SiteOwnershipError(SWITCHED))
  expect(nested).not.toHaveBeenCalled()
  const told = ownership.run(async ({ signal }) => {
    // Here nobody swaps the identity. Word from the subscription is enough, and the signal has
    // aborted by the time the call returns.
    for (const tell of listeners) tell()
    expect(signal.reason).toEqual(new SiteOwnershipError(SWITCHED))
  })
  await expect(told).rejects.toThrow(SWITCHED)
  change()
  await expect(ownership.run(nested)).rejects.toThrow(SIGNED_OUT)
  expect(nested).not.toHaveBeenCalled()
})

test('what goes on after the end of an operation is watched while it is held, and else gets a watch of its own', async () => {
  const { ownership, change, listeners } = signIn()
  const later = Promise.withResolvers<void>()
  let turn: Promise<unknown> | undefined
  const held = await ownership.run((scope) => {
    // Chained inside the operation but run only after `later` resolves, when the operation has
    // ended and its hold is released. It must then get a new scope with a listener of its own.
    turn = later.promise.then(() => ownership.run(async (own) => [own !== scope, listeners.size]))
    return { scope, release: scope.retain() }
  })
  // The run has settled, yet the watch goes on because `retain` still holds the scope.
  expect(listeners.size).toBe(1)
  held.release()
  // A second release changes nothing.
  held.release()
  expect(listeners.size).toBe(0)
  later.resolve()
  expect(await turn).toEqual([true, 1])

  const { scope, release } = await ownership.run((own) => ({ scope: own, release: own.retain() }))
  // The scope is still held at this point, so the switch aborts it although its run is over.
  change('other')
  await aborted(scope)
  release()
  expect(() => scope.assertCurrent()).toThrow(SWITCHED)
  // This one was released before the switch. Nobody watched for it any more, so its signal stays
  // as it was.
  expect(held.scope.signal.aborted).toBe(false)
})

test('processes and jobs of an operation end with it, and no others', async () => {
  const { ownership, change } = signIn()
  const spawn = vi.fn()
  const runtime: LocalSiteGitRuntime = { subprocess: { spawn }, bootstrap: { gitExecutable: 'git', pathDirs: [] } }
  // Outside an operation there is nothing to bind to, and the same runtime comes back.
  expect(ownership.runtime(runtime)).toBe(runtime)
  let tell: (event: JobEvent) => void = () => undefined
  const kill = vi.fn()
  const unsubscribe = vi.fn()
  const jobs = {
    kill,
    events: {
      subscribe: ({ owner }: { owner?: string }, listener: typeof tell) => {
        expect(owner).toBe('session')
        tell = listener
        return unsubscribe
      },
    },
  }
  const say = (type: JobEvent['type'], id: string) => tell({ type, job: { id } as Job, awaited: false })

  const bound = await ownership.run((scope) => {
    const release = ownership.trackJobs(jobs, 'session')
    for (const id of ['ended', 'running']) say('registered', id)
    say('settled', 'ended')
    // Takes no new jobs from here on, while "running" is still followed because it has not
    // settled.
    release()
    return { scope, git: ownership.runtime(runtime).subprocess }
  })
  say('registered', 'foreign')
  // Never aborted itself: the spawned process must end through the scope's signal, although the
  // caller passed its own.
  const own = new AbortController()
  bound.git.spawn({ signal: own.signal } as SubprocessSpec)
  const { signal } = spawn.mock.calls[0]![0] as SubprocessSpec
  change('other')
  await aborted(bound.scope)
  expect(signal!.aborted).toBe(true)
  // "ended" had settled before the switch and "foreign" was registered after the release, so only
  // one job is killed.
  expect(kill.mock.calls).toEqual([['running', 'session', '账号或企业已切换']])
  expect(() => bound.git.spawn({} as SubprocessSpec)).toThrow(SWITCHED)
  expect(unsubscribe).not.toHaveBeenCalled()
  // The last followed job settles, and only now is the subscription given up.
  say('settled', 'running')
  expect(unsubscribe).toHaveBeenCalled()
})

test('a copy belongs to who has linked it, and is only used with its own cloud site', async () => {
  const { ownership, change } = signIn()
  const copy = (owner?: object) =>
    ({ git: { owner, remoteUrl: 'https://code/shared', branch: 'main', provider: 'gitea' } }) as LocalSite
  const mine = copy({ accountId: 'mei', tenantId: 'acme', siteId: 'two' })
  const others = copy({ accountId: 'mei', tenantId: 'other', siteId: 'two' })
  const removed = copy({ accountId: 'mei', tenantId: 'acme', siteId: 'three' })
  expect([copy(), mine, others].map((site) => ownership.access(site))).toEqual(['unlinked', 'current', 'other-owner'])
  // Refused even for the user's own copy, because no operation is running.
  await expect(ownership.authorize(mine)).rejects.toThrow('此副本属于其他账号或企业')
  await expect(ownership.cloud()).rejects.toThrow('请从当前企业的网站列表重新操作。')
  await ownership.run(async () => {
    // Both sites have the same repository, so it is the site id of the copy that picks "two".
    expect(await ownership.authorize(mine)).toMatchObject({ siteId: 'two' })
    expect(ownership.owner('new')).toEqual({ accountId: 'mei', tenantId: 'acme', siteId: 'new' })
    await expect(ownership.authorize(copy())).rejects.toThrow('此本机副本尚未关联')
    await expect(ownership.authorize(others)).rejects.toThrow('此副本属于其他账号或企业')
    // The owner matches, but "three" is not in the list of cloud sites.
    await expect(ownership.authorize(removed)).rejects.toThrow('当前账号或企业无权操作这个云端站点')
    // By its address alone the repository fits both "one" and "two", and neither is chosen.
    await expect(ownership.cloud(undefined, 'https://code/shared')).rejects.toThrow('同一仓库关联了多个站点')
  })
  change()
  // Signed out, even the copy linked by "mei" counts as somebody else's.
  expect(ownership.access(mine)).toBe('other-owner')
})
