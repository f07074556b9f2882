/*
 * Runs the access records of membership.ts through their whole course, with a clock and a sign-in
 * that the tests control. testAccess bundles the steps in the order that the code demands: join,
 * verify, choose, download. The tests then leave out, repeat or outdate a step and look at the
 * refusal or the remaining state. Each call of testAccess makes its own ownership, so no records
 * pass from one test to another.
 */
import type { CloudSite } from 'kvr-plugin-velquarin-provider'
import { expect, onTestFinished, test, vi } from 'vitest'
import { SiteOwnershipError } from '../errors.ts'
import { SiteOwnership, type SiteOwnershipScope } from '../sign-in.ts'
import { siteGitAccess } from './membership.ts'

const SITE: CloudSite = {
  siteId: 'shop',
  id: 'repository',
  name: 'Shop',
  provider: 'gitcode',
  repoUrl: 'https://git.test/shop.git',
}
const [ONE, TWO] = ['1', '2'].map((digit) => digit.repeat(36)) as [string, string]
const MINUTE = 60_000
const STILL_RUNNING = '上次拉取仍在进行，请等待进程结束后重新拉取。'
const NOT_SHOWN = '请先确认已加入仓库、通过 Git 访问验证并选择本地文件夹后再拉取。'

/** Somebody who is signed in, with a clock that stands still until it is told to go on. */
function testAccess() {
  // Replacing Date is enough, since membership.ts compares times with Date.now() and sets no
  // timers.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  // The object's identity is the sign-in. signInAgain puts a new one here, which outdates former
  // scopes while account and organisation, and so the record, stay the same.
  let signedIn: object = {}
  const scopeNow = (): SiteOwnershipScope => {
    const session = signedIn
    const isCurrent = () => signedIn === session
    const assertCurrent = () => {
      if (!isCurrent()) throw new SiteOwnershipError('changed')
    }
    const { signal } = new AbortController()
    return { session: { accountId: 'mei', tenantId: 'acme', isCurrent }, signal, assertCurrent, retain: () => () => {} }
  }
  const ownership = new SiteOwnership(
    () => undefined,
    async () => [],
  )
  const access = siteGitAccess(ownership)
  // A second call must find the same records, or a request would not know what an earlier one has
  // shown.
  expect(siteGitAccess(ownership)).toBe(access)
  const scope = scopeNow()
  // Begins a new request each time, so joining again also drops the former receipt with its
  // verification and folder.
  const join = (version = ONE) => {
    const revision = access.beginMembershipCheck(scope, SITE.siteId, version)
    access.finishMembershipCheck(scope, SITE.siteId, revision)
    return access.confirmed(scope, SITE, 'mei', revision)
  }
  const verify = () => {
    const receipt = access.begin(scope, SITE)
    access.verified(scope, SITE, receipt)
    // Needed before a folder can be chosen: ready is false as long as the receipt is marked as
    // verifying.
    access.finish(receipt)
  }
  const choose = (folder = '/sites') => {
    // The inner call runs first and hands over the revision that selectDirectory compares.
    access.selectDirectory(scope, SITE, folder, access.clearSiteDirectory(scope, SITE.siteId))
  }
  const download = () => access.beginDownload(scope, SITE, '/sites', ONE)
  return {
    access,
    scope,
    join,
    verify,
    choose,
    download,
    scopeNow,
    wait: (minutes: number) => vi.setSystemTime(Date.now() + minutes * MINUTE),
    signInAgain: () => {
      signedIn = {}
    },
  }
}

test('a site is downloaded after its user has shown everything in turn', () => {
  const { access, scope, join, verify, choose, download, wait } = testAccess()
  expect(() => access.begin(scope, SITE)).toThrow('尚未确认已加入仓库，请先检测是否已加入仓库。')
  expect(join()).toBe(true)
  const folderGone = 'Git 访问验证或目录选择已失效，请重新选择文件夹。'
  expect(() => choose()).toThrow(folderGone)
  verify()
  expect(download).toThrow(NOT_SHOWN)
  // This is revision 3, after the join and the failed choice; choose then makes it 4, so the late
  // answer with 3 is refused.
  const former = access.clearSiteDirectory(scope, SITE.siteId)
  choose()
  expect(() => access.selectDirectory(scope, SITE, '/other', former)).toThrow(folderGone)
  expect(() => access.beginDownload(scope, SITE, '/other', ONE)).toThrow(NOT_SHOWN)
  expect(() => access.beginDownload(scope, SITE, '/sites', TWO)).toThrow(NOT_SHOWN)

  const lease = download()
  expect(access.downloadRunning(scope, SITE.siteId, ONE)).toBe(true)
  for (const step of [download, () => access.assertDownloadIdle(scope, SITE.siteId)])
    expect(step).toThrow(STILL_RUNNING)
  expect(() => access.begin(scope, SITE)).toThrow('拉取仍在进行，请等待当前操作结束。')
  // 40 minutes exceed the 30 of both membership and download, yet a running download keeps the
  // receipt alive, even through reconcile.
  wait(40)
  access.reconcile(scope, [SITE])
  expect(access.state(scope, SITE)).toMatchObject({ joined: true, downloading: true, parentDir: '/sites' })

  access.finishDownload(scope, SITE, lease, 'success')
  access.completeDownload(scope, lease, { status: 'maintained' })
  access.releaseDownload(lease)
  expect(access.downloadResult(scope, SITE.siteId, ONE)).toEqual({ status: 'maintained' })
  // The result is kept for 5 minutes and a time must lie strictly ahead, so at exactly 5 it is
  // gone. The membership ran out at minute 30, and with the download finished nothing prolongs it.
  wait(5)
  expect(access.downloadResult(scope, SITE.siteId, ONE)).toBeUndefined()
  expect(access.state(scope, SITE)).toEqual({ joined: false, accessVersion: ONE })
})

// Each row has the outcome, the minutes to wait, the known state and the refusal of a new
// download. At minute 29 the verification of 5 minutes is long over, but "retry" and "directory"
// renewed the download for 30; "directory" lacks just the folder. "git" keeps the folder and loses
// the verification, "blocked" loses both.
test.each([
  ['retry', 29, { parentDir: '/sites', downloading: false }, ''],
  ['directory', 29, { downloading: false }, NOT_SHOWN],
  ['git', 0, { parentDir: '/sites' }, NOT_SHOWN],
  ['blocked', 0, {}, NOT_SHOWN],
  ['active', 0, { parentDir: '/sites', downloading: true }, STILL_RUNNING],
] as const)('after the outcome "%s" it is known what has to be shown again', (outcome, minutes, known, refusal) => {
  const { access, scope, join, verify, choose, download, wait } = testAccess()
  join()
  verify()
  choose()
  const lease = download()
  access.finishDownload(scope, SITE, lease, outcome)
  // As in maintainSite, an active download isn't released.
  if (outcome !== 'active') access.releaseDownload(lease)
  wait(minutes)
  // Takes out the times and names, so that the comparison covers membership, folder and download.
  const { accessVersion, joined, username, joinedUntil, verifiedUntil, downloadUntil, ...rest } = access.state(
    scope,
    SITE,
  )
  expect({ joined, ...rest }).toEqual({ joined: true, ...known })
  if (refusal) expect(download).toThrow(refusal)
  else download()
})

test('what was shown lasts for a while, and only for the repository and sign-in that it was shown for', () => {
  const { access, scope, join, verify, choose, download, wait, signInAgain, scopeNow } = testAccess()
  join()
  const { joinedUntil } = access.state(scope, SITE)
  wait(28)
  verify()
  // Verified at minute 28, it would last until 33, but it is capped at the membership's end,
  // minute 30.
  expect(access.state(scope, SITE).verifiedUntil).toBe(joinedUntil)
  join()
  verify()
  choose()
  // The second join at minute 28 lasts until 58, its verification until 33. At 33 reconcile
  // removes verification and folder and leaves the membership.
  wait(5)
  access.reconcile(scope, [SITE])
  expect(access.state(scope, SITE)).toEqual({
    joined: true,
    accessVersion: ONE,
    username: 'mei',
    joinedUntil: expect.any(Number),
  })
  // The branch is part of the receipt's key and counts as master when absent, so "next" makes the
  // receipt one of another repository.
  access.reconcile(scope, [{ ...SITE, branch: 'next' }])
  expect(access.state(scope, SITE).joined).toBe(false)

  join()
  verify()
  choose()
  const lease = download()
  access.completeDownload(scope, lease, {})
  // Left open on purpose: the new sign-in shares the record and would meet this check.
  const check = access.beginMembershipCheck(scope, SITE.siteId, ONE)
  signInAgain()
  expect(() => access.state(scope, SITE)).toThrow('changed')
  const later = scopeNow()
  expect(access.state(later, SITE).joined).toBe(false)
  // No time has passed since the result was kept; it goes because its session is no longer
  // current.
  expect(access.downloadResult(later, SITE.siteId, ONE)).toBeUndefined()
  // Works with the outdated scope, as it doesn't assert that it is current. Without it the next
  // line would throw.
  access.finishMembershipCheck(scope, SITE.siteId, check)
  access.beginMembershipCheck(later, SITE.siteId, ONE)
})

test('a newer request ends what an older one was about to record', () => {
  const { access, scope, join, verify, choose, download, wait } = testAccess()
  const { siteId } = SITE
  const check = access.beginMembershipCheck(scope, siteId, ONE)
  expect(() => access.beginMembershipCheck(scope, siteId, TWO)).toThrow('正在检测是否已加入仓库，请等待当前检测完成。')
  access.beginRequest(scope, siteId, TWO)
  // The check holds revision 1 and the request for TWO has made it 2, so the late confirmation is
  // not recorded.
  expect(access.confirmed(scope, SITE, 'mei', check)).toBe(false)

  join()
  const receipt = access.begin(scope, SITE)
  expect(() => access.begin(scope, SITE)).toThrow('Git 访问正在验证，请等待或取消当前验证。')
  join()
  // The new receipt has the same key, but verified compares the object itself.
  expect(() => access.verified(scope, SITE, receipt)).toThrow('申请或仓库信息已变化，请重新验证。')
  verify()
  choose()
  const lease = download()
  join()
  // The receipt was replaced by the join, so this outcome changes nothing.
  access.finishDownload(scope, SITE, lease, 'retry')
  expect(access.state(scope, SITE)).not.toHaveProperty('downloading')

  // TWO isn't the present attempt: it is marked as revoked, and the receipt of ONE stays.
  access.revoke(scope, siteId, TWO)
  expect(access.state(scope, SITE).joined).toBe(true)
  access.revoke(scope, siteId, ONE)
  expect(access.state(scope, SITE)).toEqual({ joined: false })
  // A revocation lasts 30 minutes: at 29 the version is still refused, at 31 it can be used again.
  wait(29)
  expect(() => access.beginRequest(scope, siteId, ONE)).toThrow('此操作已取消，请重新操作。')
  wait(2)
  access.beginRequest(scope, siteId, ONE)
})
