/*
 * Follows how a local copy comes to belong to a cloud site: by the user's choice, by itself for
 * older copies, or when a folder is added. The tests change the repositories, the list of cloud
 * sites, the account and the registry, then read the link back from the rows or the list. A link
 * is expected where address, branch and history leave one answer; otherwise the copy stays without
 * an owner. Cloud sites and rows carry over from step to step within a test.
 */
import { cpSync, mkdirSync, renameSync, rmSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { testFolder } from '../../../common/test-folder.ts'
import { SiteOwnershipError } from '../../errors.ts'
import { gitIn, testCloud } from '../../git/test-git.ts'
import { siteId } from '../../paths.ts'
import { MEI, testLinkedSite } from '../test-copies.ts'
import { testProject } from '../test-project.ts'

/** A copy that is linked to a repository, but to nobody's site. */
async function testLegacySite() {
  const site = await testLinkedSite()
  const { owner, ...link } = site.link
  // The small number is a marker: linking has to add the owner and keep the rest of the row, this
  // time included.
  const legacy = { ...link, lastFetchAt: 7 }
  site.register({ root: site.root, git: legacy })
  // One pair for each site: the cloud site it is linked to, and whether the user has to confirm.
  const links = async () => (await site.service.list()).map(({ git }) => [git?.owner?.siteId, git?.linkCheck])
  return { ...site, owner, legacy, links }
}

test('the user links a copy to its cloud site, and to no other', async () => {
  const { root, git, cloudSite, cloudSites, service, legacy, owner, rows, register } = await testLegacySite()
  const linkSite = (siteId = 'shop') => service.linkCloudSite(root, siteId)
  const other = new SiteOwnershipError('本机仓库地址或分支与云端站点不一致，请核对后重试。')
  git('switch', '--quiet', '--create', 'next')
  await expect(linkSite()).rejects.toThrow(other)
  // Now the cloud names the branch that the copy is on. The link takes over next as well, in place
  // of the branch in the old row.
  cloudSites[0] = { ...cloudSite, branch: 'next' }
  const linked = { ...legacy, branch: 'next', owner }
  expect(await linkSite()).toMatchObject({ root, git: { ...linked, access: 'current' } })
  expect(rows()[0]!.git).toEqual(linked)

  cloudSites.push(
    { ...cloudSite, siteId: 'second' },
    { ...cloudSite, siteId: 'third', repoUrl: 'https://elsewhere.test/' },
  )
  // The copy already belongs to the first site, and a link is not moved to another one. The third
  // site has an address that no copy here tracks, so it gets a different answer.
  await expect(linkSite('second')).rejects.toThrow('此副本已关联其他账号、企业或站点，请使用独立目录。')
  await expect(linkSite('third')).rejects.toThrow('请选择此云端站点已拉取的本机副本，或拉取到新的独立目录。')
  // Being linked already does not help: the repository is compared again at every request.
  git('remote', 'set-url', 'origin', 'https://elsewhere.test/')
  await expect(linkSite()).rejects.toThrow(other)
  register()
  await expect(linkSite()).rejects.toThrow('请选择此云端站点已拉取的本机副本')
})

test('an older copy is linked by itself, once in a while', async () => {
  const { root, service, rows, register, legacy, owner, links, account } = await testLegacySite()
  // Only the date is replaced. Git and the timers go on in real time, while the test can move the
  // clock past the waiting time.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  await Promise.all([service.autoLinkLegacySites(), service.autoLinkLegacySites()])
  expect(rows()[0]!.git).toEqual({ ...legacy, owner })
  // Puts the copy back without its owner. The check has just run, so another one at once changes
  // nothing; 30 seconds later it links the copy.
  register({ root, git: legacy })
  await service.autoLinkLegacySites()
  expect(await links()).toEqual([[undefined, 'confirmation-required']])
  vi.advanceTimersByTime(30_000)
  await service.autoLinkLegacySites()
  expect(await links()).toEqual([['shop', undefined]])
  register({ root, git: legacy })
  // A new object with the same values stands for a new sign-in, and that is checked without
  // waiting.
  account.current = { ...MEI }
  await service.autoLinkLegacySites()
  expect(await links()).toEqual([['shop', undefined]])
})

test('where there is any doubt, the user is asked', async () => {
  const { root, git, copy, service, register, legacy, links, cloudSite, cloudSites, account } = await testLegacySite()
  const outcome = async () => {
    // Without a new sign-in, the waiting time between two checks would hide the outcome of every
    // step after the first.
    account.current = { ...MEI }
    await service.autoLinkLegacySites()
    return await links()
  }
  const open = [undefined, 'confirmation-required']
  const second = { root: copy().root, git: legacy }
  // Two copies of one repository: neither is preferred, and both stay open.
  register({ root, git: legacy }, second)
  expect(await outcome()).toEqual([open, open])
  register({ root, git: legacy })
  // The second site has the same address and no branch, so it cannot be ruled out. With the same
  // branch it would fit just as well; with next it no longer competes.
  cloudSites.push({ ...cloudSite, siteId: 'other', branch: undefined })
  expect(await outcome()).toEqual([open])
  cloudSites[1] = { ...cloudSite, siteId: 'other' }
  expect(await outcome()).toEqual([open])
  cloudSites[1] = { ...cloudSite, siteId: 'other', branch: 'next' }
  // Fetching and pushing now lead to different places. That alone leaves the copy open, though
  // just one cloud site fits.
  git('remote', 'set-url', '--push', 'origin', 'https://elsewhere.test/')
  expect(await outcome()).toEqual([open])
  git('remote', 'set-url', '--push', 'origin', legacy.remoteUrl)
  expect(await outcome()).toEqual([['shop', undefined]])
})

test('a site whose folder was moved is linked when it is added, and another copy of it is not', async () => {
  const { root, git, service, rows, register, link, cloudSite, cloudSites, account } = await testLinkedSite()
  cpSync(testProject(), root, { recursive: true })
  const add = async (folder: string) => (await service.add(folder)).site?.git
  const copy = path.join(testFolder(), 'copy')
  cpSync(root, copy, { recursive: true })
  // The registered copy is still in its place, so this one is a second copy and not a moved one:
  // it gets a row of its own without a link.
  expect([await add(copy), rows().length]).toEqual([undefined, 2])

  register({ root, git: link })
  const moved = `${root} 2027`
  renameSync(root, moved)
  // A server may write its cache to the old path after the move. Such a remainder must not pass
  // for a copy that is still there.
  mkdirSync(path.join(root, 'node_modules/.vite'), { recursive: true })
  account.current = undefined
  expect(await add(moved)).toBeUndefined()
  account.current = MEI
  // Two cloud sites with the same address and branch leave no single answer. Giving the second
  // another branch settles it.
  cloudSites.push({ ...cloudSite, siteId: 'twin' })
  expect(await add(moved)).toBeUndefined()
  cloudSites[1] = { ...cloudSite, siteId: 'next', branch: 'next' }
  const known = git('-C', moved, 'rev-parse', 'origin/main')
  // Without the remote branch in the repository the copy is not linked. Restoring the reference to
  // the commit noted above makes the next attempt succeed.
  git('-C', moved, 'update-ref', '-d', 'refs/remotes/origin/main')
  expect(await add(moved)).toBeUndefined()
  git('-C', moved, 'update-ref', 'refs/remotes/origin/main', known)
  expect(await add(moved)).toMatchObject({ ...link, access: 'current' })
  expect(rows()).toMatchObject([{ root: moved, git: link }])
  expect(await service.gitStatus(moved)).toMatchObject({ changed: expect.any(Number), ahead: 0 })

  // It is the other site's, whose copy is here too.
  const other = path.join(testFolder(), 'other')
  cpSync(moved, other, { recursive: true })
  git('-C', other, 'switch', '--quiet', '--create', 'next')
  // Pushing also creates the reference to the remote branch, without which the copy would not be
  // linked.
  git('-C', other, 'push', '--quiet', 'origin', 'next')
  expect(await add(other)).toMatchObject({ branch: 'next', owner: { ...MEI, siteId: 'next' } })

  // Its former name still leads there.
  const drive = path.join(testFolder(), 'shop')
  renameSync(moved, drive)
  // The old path still exists, but leads to the same folder. It must not count as another copy, so
  // the row moves to the new path.
  symlinkSync(drive, moved, 'junction')
  expect(await add(drive)).toMatchObject(link)
  expect(rows().map((site) => site.root)).toEqual([drive, other])
})

test('a site that is removed while its cloud site is looked for stays removed', async () => {
  const { root, service, rows, register } = await testLinkedSite()
  register({ root })
  // The expectation is attached before the removal starts, so the search is under way by then and
  // its rejection does not go unhandled.
  const refused = expect(service.recognise(root)).rejects.toThrow('项目已移除')
  await service.remove(siteId(root))
  await refused
  expect(rows()).toEqual([])
})

test('a site that is added is linked as the repository in its folder says, whatever was there before', async () => {
  const { root, service, ownership, rows, register, link, cloudSites, cloudSite } = await testLinkedSite()
  const another = testCloud()
  const other = another.copy().root
  const otherLink = { ...link, remoteUrl: another.remoteUrl, owner: { ...link.owner!, siteId: 'other' } }
  cloudSites.push({ ...cloudSite, siteId: 'other', repoUrl: another.remoteUrl })
  for (const folder of [root, other]) cpSync(testProject(), folder, { recursive: true })
  register({ root, git: link }, { root: other, git: otherLink })
  const { addedAt } = rows()[0]!
  const add = async (folder: string) => {
    expect(await service.add(folder)).toMatchObject({ issues: [] })
    // Relies on the site that was added last being the first row.
    return rows()[0]!
  }
  const listCloud = vi.spyOn(ownership, 'currentCloudSites')

  const away = `${root}-away`
  renameSync(root, away)
  // The folder at this path is a new one with the same repository in it, so link and date of
  // adding are kept. Once the repository is gone, the site counts as a new one and loses both.
  cpSync(away, root, { recursive: true })
  expect(await add(root)).toMatchObject({ root, git: link, addedAt })
  rmSync(path.join(root, '.git'), { recursive: true })
  const fresh = await add(root)
  expect([fresh.git, fresh.addedAt === addedAt]).toEqual([undefined, false])
  gitIn(root)('init', '--quiet')
  expect((await add(root)).git).toBeUndefined()
  // Without an address there is nothing to ask for, and the cloud may be out of reach.
  expect(listCloud).not.toHaveBeenCalled()

  // The two paths exchange their repositories: root gets the one of other, and other gets the one
  // that was set aside. The links have to follow the repositories, not the paths.
  renameSync(root, `${root}-new`)
  renameSync(other, root)
  renameSync(away, other)
  expect(await add(root)).toMatchObject({ root, git: otherLink })
  const swapped = await add(other)
  expect(swapped).toMatchObject({ root: other, git: link })
  // The link has come back to a different path, but the date belongs to the former entry and is
  // not carried along.
  expect(swapped.addedAt).not.toBe(addedAt)
  expect(rows()).toHaveLength(2)
  for (const folder of [root, other]) expect(await service.gitStatus(folder)).toMatchObject({ ahead: 0 })
})
