/*
 * Tests how the tracker judges builds, with a clock, a cloud status and a submission that the test
 * controls. testTracker shares one changeable site among all roots, so a new status or repository
 * address shows at the next access. Most checks start a publication and then look at it in steps
 * through `see`, which collects the states and the last message.
 */
import type { CloudSite, SiteBuildReceipt } from 'kvr-plugin-velquarin-provider'
import { expect, test } from 'vitest'
import { SiteOwnershipError } from '../errors.ts'
import type { LocalSitesService } from '../projects/local-sites.ts'
import { SitePublishTracker } from './tracker.ts'

const ROOT = '/site'
const RECEIPT: SiteBuildReceipt = { buildRecordId: 'one', buildStatus: 'QUEUED' }

/** Publications of sites, each named like its folder, whose status in the cloud is whatever the test says. */
function testTracker(receipt = RECEIPT) {
  const site: Omit<CloudSite, 'siteId'> = { id: 'r', name: 'Shop', provider: 'gitea', repoUrl: 'https://git.test/' }
  const clock = { now: 1 }
  const cloud: { failure?: Error } = {}
  const scope = { assertCurrent: () => undefined }
  const sites = {
    withPublishAccess: async (root: string, operation: (...given: unknown[]) => unknown) => {
      // Fails before the operation runs, as if the cloud couldn't be reached at all.
      if (cloud.failure) throw cloud.failure
      return await operation(scope, { ...site, siteId: root }, 'main')
    },
  } as unknown as LocalSitesService
  // The receipt is copied at each submission, so changing it later affects only later
  // publications.
  const tracker = new SitePublishTracker(
    sites,
    async (root, target) => ({ status: 'published', cloudSiteId: root, target, commitSha: 'c', build: { ...receipt } }),
    () => clock.now,
  )
  /** The states and, at last, the message, when one looks every so many seconds and sees this. */
  const see = async (...looks: (string | [string, seconds: number] | Error)[]) => {
    const seen: unknown[] = []
    let message: string | undefined
    for (const look of looks) {
      // Five seconds is the tracker's shortest interval between questions, so by default each look
      // really asks. An Error leaves the last status in place.
      const [status, seconds] = Array.isArray(look) ? look : [look, 5]
      clock.now += seconds * 1000
      cloud.failure = status instanceof Error ? status : undefined
      if (typeof status === 'string') site.cnStatus = status
      const task = await tracker.inspect(ROOT)
      seen.push(task?.state)
      message = task?.message
    }
    return [...seen, message]
  }
  return { tracker, see, site }
}

const OVERLAP = '构建可能重叠，无法确认本次发布的结果。请核对站点内容；重新查询不会再次发布。'
const NOT_SEEN = '尚未观察到本次发布后的排队或构建中状态，列表结果可能来自之前的构建。结果待确认，可重新查询。'
const broken = new Error('no network')

// Expected are the state after each look and then the last message. A gap over 30 seconds drops
// what was observed, so SUCCESS after 31 isn't believed. A clock set back by 3600 seconds counts
// as such a gap too, but that look sees BUILDING again, so the SUCCESS five seconds later is. Two
// failed looks keep the state, the third makes it unknown. An ownership error drops the entry, and
// a finished build isn't picked up anew.
test.each<[string, SiteBuildReceipt, Parameters<ReturnType<typeof testTracker>['see']>, unknown[]]>([
  ['a receipt without a build', {}, ['QUEUED'], ['unknown', OVERLAP]],
  [
    'a build that has ended at once',
    { ...RECEIPT, buildStatus: 'success' },
    ['FAILED'],
    ['succeeded', '本次构建回执确认：构建成功。'],
  ],
  ['an end that may be an older one', RECEIPT, ['SUCCESS'], ['unknown', NOT_SEEN]],
  [
    'a clock that was set back',
    RECEIPT,
    ['BUILDING', ['BUILDING', -3600], 'SUCCESS'],
    ['building', 'building', 'succeeded', '已观察到该环境从排队／构建中转为构建成功。'],
  ],
  ['a long time without a look', RECEIPT, ['BUILDING', ['SUCCESS', 31]], ['building', 'unknown', NOT_SEEN]],
  [
    'another build in the queue',
    RECEIPT,
    ['BUILDING', 'QUEUED'],
    ['building', 'unknown', '该环境出现新的排队状态，无法区分是否有另一轮发布，结果待确认。'],
  ],
  [
    'a cloud that is away for a moment',
    RECEIPT,
    ['RUNNING', broken, broken, 'PENDING_REVIEW'],
    ['building', 'building', 'building', 'unknown', NOT_SEEN],
  ],
  [
    'a cloud that is away',
    RECEIPT,
    ['RUNNING', broken, broken, broken],
    ['building', 'building', 'building', 'unknown', '暂时无法查询构建结果，结果待确认。可重新查询，不会再次发布。'],
  ],
  [
    'another account',
    RECEIPT,
    ['RUNNING', new SiteOwnershipError('gone'), 'SUCCESS'],
    ['building', undefined, undefined, undefined],
  ],
])('only an end that was seen coming is told as such: %s', async (_what, receipt, looks, expected) => {
  const { tracker, see } = testTracker(receipt)
  await tracker.start(ROOT, 'CN')
  expect(await see(...looks)).toEqual(expected)
})

test('nobody is told the end of a build that another one may have overtaken', async () => {
  const receipt = { ...RECEIPT }
  const { tracker, see, site } = testTracker(receipt)
  await tracker.start(ROOT, 'CN')
  await see('BUILDING')
  // The other environment of the same site leaves this build alone.
  tracker.invalidateEnvironment(ROOT, 'US')
  expect(await see('BUILDING')).toMatchObject(['building', expect.anything()])
  tracker.invalidateEnvironment(ROOT, 'CN')
  const message = '该环境又提交了一次发布，无法区分本次构建结果。请核对站点内容。'
  expect(await see('SUCCESS')).toEqual(['unknown', message])
  // The retry asks at once, but the entry stays ambiguous, so asking again can't make the result
  // certain.
  expect(await tracker.inspect(ROOT, true)).toMatchObject({ state: 'unknown', message: OVERLAP })

  site.cnStatus = 'IN_PROGRESS'
  await expect(tracker.start(ROOT, 'CN')).rejects.toThrow('该环境已有构建进行中，请等待完成后再发布。')
  site.cnStatus = 'SUCCESS'
  // With the old id the new build would count as a repeat of the unknown one and be ambiguous
  // anyway. A fresh id leaves the conflict below as the only cause.
  receipt.buildRecordId = 'two'
  // While it is being submitted.
  const next = tracker.start(ROOT, 'CN')
  // start has run up to the submission by now without pausing, so its reservation exists and takes
  // the mark.
  tracker.invalidateEnvironment(ROOT, 'CN')
  await next
  expect(await see('BUILDING')).toEqual(['unknown', OVERLAP])
  // A copy that now belongs to another repository is no longer the site that was published, so its
  // entry is forgotten.
  site.repoUrl = 'https://git.test/other'
  expect(await see('BUILDING')).toEqual([undefined, undefined])
})

test('as many publications are followed as there is room for, and those that have ended make room', async () => {
  const { tracker, see, site } = testTracker()
  // These 63 and ROOT fill all 64 places with pending builds, so one more is refused.
  for (let count = 1; count < 64; count += 1) await tracker.start(`/${count}`, 'CN')
  await tracker.start(ROOT, 'CN')
  await expect(tracker.start('/64', 'CN')).rejects.toThrow('正在跟踪的构建过多，请稍后再试。')
  // An end that wasn't seen coming makes ROOT unknown. That is no longer pending, so ROOT is the
  // one that gives up its place.
  await see('SUCCESS')
  await tracker.start('/64', 'CN')
  expect(await tracker.inspect(ROOT)).toBeNull()
  site.cnStatus = 'QUEUED'
  expect(await tracker.inspect('/1')).toMatchObject({ state: 'queued' })
})

test('after a restart a build that the cloud is at is followed again', async () => {
  const { see, site } = testTracker()
  // A finished build found without an entry isn't followed, as nothing shows whose it was.
  expect(await see('SUCCESS')).toEqual([undefined, undefined])
  site.cnStatus = 'QUEUED'
  const message = '已观察到该环境从排队／构建中转为构建失败。'
  // The first look creates the entry with QUEUED already observed, which is why the later FAILED
  // is believed.
  expect(await see('QUEUED', 'BUILDING', 'FAILED')).toEqual(['queued', 'building', 'failed', message])
})
