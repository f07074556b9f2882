/*
 * Drives the cloning and pulling of sites from outside, through the service, and then compares
 * what a call answers or throws, which rows the registry holds and what lies on disk. The first
 * tests go through testCloning, with a login for Git; most later ones use testLocalCloning, which
 * fetches from a repository on this machine. Within a test the steps build on each other: the
 * folders, rows, cloud sites and Git settings that one step leaves are where the next one starts,
 * so their order matters.
 */
import { existsSync, mkdirSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { makeOwnedFolder } from '../../../common/owned-folder.ts'
import { testFolder, writeFiles } from '../../../common/test-folder.ts'
import {
  LocalSiteCloneConflictError,
  LocalSiteGitPermissionError,
  LocalSiteGitProcessActiveError,
  SiteOwnershipError,
  UntrustedRepositoryError,
} from '../../errors.ts'
import { gitIn, lendLogin } from '../../git/test-git.ts'
import { MEI, testCloning, testLinkedSite } from '../test-copies.ts'
import { MANIFEST } from '../test-project.ts'
import type { LocalSiteCloneRequest } from './clone.ts'

test('a site of the cloud is cloned once, and kept up to date from then on', async () => {
  const { home, service, rows, heard, site, request, join, publish, clone } = await testCloning()
  const root = path.join(home, 'sites/my-site')
  await join()
  await publish({ 'package.json': MANIFEST })
  const onClone = vi.spyOn(heard, 'onClone')
  // Both calls start before either has an answer. They carry the same wish, made of account,
  // tenant, site and address, so the second joins the first: one run of Git, and the very same
  // object for both.
  const [one, two] = await Promise.all([clone(), clone()])
  expect(two).toBe(one)
  expect(onClone).toHaveBeenCalledOnce()
  const { remoteUrl, branch, provider } = request
  const owner = { ...MEI, siteId: site.siteId }
  const git = { owner, remoteUrl, branch, provider, lastFetchAt: expect.any(Number) }
  // The port is the default that a new row gets. The access is part of the view, which is why the
  // rows below are compared without it.
  expect(one).toMatchObject({ name: '我的站点', root, port: 4321, git: { ...git, access: 'current' } })
  expect(rows()).toMatchObject([{ root, git }])
  expect(gitIn(root)('config', 'credential.helper')).toBe('manager')
  // An attachment that turns up later stays out of the status, because the clone tells Git to
  // leave such files out before the copy is moved into place.
  writeFiles(root, { '.velquarin/attachments/1/salaries.csv': '' })
  expect(gitIn(root)('status', '--short')).toBe('')
  // The package records look at the root while it is still empty and again after the move, so the
  // package.json that came with the clone counts as something to install.
  expect(await service.dependenciesPending(root)).toBe(true)

  await publish({ 'index.html': 'new\n' })
  // The user's copy is already registered at the first root. Asking for another parent folder
  // brings that copy up to date and puts nothing into the new place.
  const parentDir = testFolder()
  expect(await clone({ parentDir })).toMatchObject({ root })
  expect([existsSync(path.join(root, 'index.html')), readdirSync(parentDir)]).toEqual([true, []])
  // With the registered folder gone there is nothing to refresh, so the site is downloaded to
  // where it is now asked for. The former row is dropped after the new one is stored, which leaves
  // one.
  rmSync(root, { recursive: true })
  const moved = path.join(parentDir, 'my-site')
  expect(await clone({ parentDir })).toMatchObject({ root: moved })
  expect(rows()).toHaveLength(1)

  await publish({ 'index.html': 'newer\n' })
  // One untracked file here and one new commit there are enough for the pull to stop. The error
  // names the root, so that a caller can tell which copy is meant.
  writeFiles(moved, { mine: '' })
  const failure = await service.gitPull(moved).catch((error) => error)
  expect(failure).toMatchObject({ reason: 'local-and-remote', context: { root: moved } })
})

test('an address that brings its own login is never kept', async () => {
  const { home, login, site, request, clone } = await testCloning()
  const remoteUrl = Object.assign(new URL(request.remoteUrl), login).href
  // The cloud has to list the same address. Otherwise the search for the site could fail first,
  // and the check for a login inside the address would not be reached.
  site.repoUrl = remoteUrl
  await expect(clone({ remoteUrl })).rejects.toThrow('仓库地址必须是未包含凭据的 HTTPS 地址。')
  // The refusal comes before the parent folder is made or a row is written, so the home stays
  // empty.
  expect(readdirSync(home)).toEqual([])
})

test('a clone that fails leaves nothing behind, and says so when the sign-in has ended', async () => {
  const { home, account, runtime, heard, login, join, signOut, clone } = await testCloning()
  const windows: unknown[] = []
  // Notes for every clone whether Git Credential Manager may open a window: auto lets it, never
  // forbids it.
  heard.onClone = ({ env }) => void windows.push(env?.GCM_INTERACTIVE)
  await expect(clone()).rejects.toBeInstanceOf(LocalSiteGitPermissionError)
  lendLogin(runtime, { username: 'mei', password: 'old' })
  // Whoever was refused is not asked to sign in there again by itself.
  await expect(clone()).rejects.toMatchObject({ name: 'LocalSiteGitAuthenticationError', loginSuppressed: true })
  // The password is still the old one, so this fails too, but the explicit retry lifts the
  // suppression: the third entry is auto again, after the never of the second attempt.
  const retry = clone({}, { retryAuthentication: true })
  await expect(retry).rejects.toMatchObject({ name: 'LocalSiteGitAuthenticationError', loginSuppressed: false })
  expect(windows).toEqual(['auto', 'never', 'auto'])

  lendLogin(runtime, login)
  await join()
  // The sign-in ends while Git is being run, after the checks at the start have passed. Whatever
  // failure follows is then reported as the change of account, which is its cause.
  heard.onClone = () => {
    signOut()
    account.current = undefined
  }
  await expect(clone()).rejects.toThrow(new SiteOwnershipError('账号或企业已切换，请重新打开站点后重试。'))
  expect(readdirSync(home)).toEqual(['site-dependencies', 'sites'])
  // The parent folder may stay, but the temporary folder inside it has to be gone.
  expect(readdirSync(path.join(home, 'sites'))).toEqual([])
})

test('a copy is registered where it really lies, and is never taken from another account', async () => {
  const { clone, join, rows, service, account } = await testCloning()
  await join()
  const folder = testFolder({ 'taken/my-site/mine': '' })
  const parentDir = path.join(testFolder(), 'link')
  // The parent folder is reached through a link. The download resolves it first, so the row gets
  // the real path and not the one that was asked for.
  symlinkSync(folder, parentDir)
  const root = path.join(folder, 'my-site')
  expect(await clone({ parentDir })).toMatchObject({ root })
  // The second request spells the target through the link, which differs from the registered root.
  // The copy is therefore found as one that lies elsewhere, and is refreshed without a second row.
  expect(await clone({ parentDir })).toMatchObject({ root })
  expect(rows()).toHaveLength(1)
  expect(await service.gitPull(root)).toMatchObject({ changed: false, repo: { root } })

  // The same site under another account. The search for the user's own copy compares the whole
  // owner and passes over this one; the target itself is then found registered to somebody else.
  account.current = { ...MEI, accountId: 'li' }
  const refused = { name: 'LocalSiteCloneConflictError' }
  await expect(clone({ parentDir: folder })).rejects.toMatchObject({ ...refused, reason: 'other-owner' })
  const taken = path.join(folder, 'taken')
  // Here no row exists for the folder, and it holds a file but no repository. The reason is
  // therefore occupied, and the file has to survive.
  await expect(clone({ parentDir: taken })).rejects.toMatchObject({ ...refused, reason: 'occupied' })
  expect(readdirSync(path.join(taken, 'my-site'))).toEqual(['mine'])
  expect(rows()).toMatchObject([{ root, git: { owner: MEI } }])
})

/** The same with a repository on this machine, for all that does not depend on the way into the cloud. */
async function testLocalCloning() {
  const site = await testLinkedSite()
  // Empties the registry. The fixture's own copy has the same address and owner, so as long as it
  // were registered, a clone would refresh it and not download anything to the target.
  site.register()
  const { remoteUrl, home, service } = site
  const request = { siteSlug: 'shop', name: 'Shop', remoteUrl, branch: 'main', provider: 'gitea' as const }
  const target = path.join(home, 'sites/shop')
  const clone = (changes: Partial<LocalSiteCloneRequest> = {}) => service.clone({ ...request, ...changes })
  return { ...site, target, clone }
}

test('a folder that is taken is left alone', async () => {
  const { clone, target, register, rows, link, cloudSites, cloudSite, remoteUrl, copy, git } = await testLocalCloning()
  const refusal = async () => {
    const failure = await clone().catch((error) => error)
    expect(failure).toBeInstanceOf(LocalSiteCloneConflictError)
    return [failure.reason, failure.message]
  }
  mkdirSync(path.dirname(target))
  writeFileSync(target, '')
  // A registered copy whose folder does not exist does not stop the clone from going on to the
  // target. Its row must outlast the refusal, since a former row is dropped after a success and
  // not before.
  register({ root: '/nowhere/shop', git: link })
  expect(await refusal()).toEqual(['occupied', `local site clone target is not a directory: ${target}`])
  expect(rows()).toHaveLength(1)
  rmSync(target)
  // A link that leads nowhere. It passes for an absent folder at first, and is caught by the look
  // at the path itself just before the download.
  symlinkSync(`${target}-nowhere`, target)
  expect(await refusal()).toEqual(['occupied', `clone target appeared before creation: ${target}`])
  rmSync(target)
  // An empty folder without a row is not known to be the user's copy, so it is not filled. The
  // test of emptied copies below shows the opposite case.
  mkdirSync(target)
  expect(await refusal()).toEqual(['occupied', `local site clone target is not a git repository: ${target}`])
  gitIn('.')('clone', '--quiet', remoteUrl, target)
  const there = gitIn(target)
  // The owner in the row is compared before Git is asked for the origin, so a proper checkout of
  // the right repository is still refused.
  register({ root: target, git: { ...link, owner: { ...link.owner!, accountId: 'li' } } })
  expect(await refusal()).toEqual(['other-owner', expect.stringContaining('another account, tenant or site')])
  register()
  there('remote', 'set-url', 'origin', 'https://elsewhere.test/')
  expect(await refusal()).toEqual(['occupied', expect.stringContaining('tracks https://elsewhere.test/')])
  there('remote', 'set-url', 'origin', remoteUrl)
  // Address and branch must both match before an unregistered checkout is taken over. Here the
  // address is right again and the branch is not.
  there('switch', '--quiet', '--create', 'other')
  expect(await refusal()).toEqual(['occupied', expect.stringContaining('保留目录的推送地址或分支与云端项目不一致')])
  rmSync(target, { recursive: true })
  // The link leads to a proper checkout of the same repository, and is refused because the target
  // is not its real root.
  symlinkSync(copy().root, target)
  expect(await refusal()).toEqual(['occupied', expect.stringContaining('请选择仓库的真实根目录')])
  rmSync(target)

  // Joined to the parent folder, this name would lead out of it: sites/../shop is a folder beside
  // sites.
  await expect(clone({ siteSlug: '../shop' })).rejects.toThrow('local site clone directory name is invalid')
  await expect(clone({ branch: 'next' })).rejects.toThrow('站点仓库配置已变化，请刷新列表后重试。')
  // Two sites now share the address, and the request names neither, so the clone cannot tell for
  // whom it would be.
  cloudSites.push({ ...cloudSite, siteId: 'second' })
  await expect(clone()).rejects.toThrow('同一仓库关联了多个站点，请从网站列表选择具体站点。')
  expect(git('status', '--short')).toBe('')
})

test('a folder in which Git may still be at work is neither removed nor used', async () => {
  const { clone, target, runtime } = await testLocalCloning()
  const { subprocess } = runtime
  let isOver = false
  // The callback is how the quarantine learns whether the process has ended; the test decides that
  // through isOver.
  const failure = new LocalSiteGitProcessActiveError(target, async () => isOver)
  const spawn = () => {
    throw failure
  }
  runtime.subprocess = { spawn }
  await expect(clone()).rejects.toBe(failure)
  runtime.subprocess = subprocess
  // Git would work again, but the failed attempt has closed both the wish and the folder. The very
  // same error comes back without a new attempt.
  await expect(clone()).rejects.toBe(failure)
  // Another parent folder means another place but the same wish, and that is closed as well.
  await expect(clone({ parentDir: testFolder() })).rejects.toBe(failure)
  const left = readdirSync(path.dirname(target))
  expect(left).toHaveLength(1)
  isOver = true
  expect(await clone()).toMatchObject({ root: target })
  // The folder of the failed attempt was never released, so it does not count as abandoned and the
  // sweep before the new download passes over it.
  expect(readdirSync(path.dirname(target))).toEqual([...left, 'shop'])
})

test("a clone that died with the application is in nobody's way", async () => {
  const { clone, target } = await testLocalCloning()
  const parent = path.dirname(target)
  mkdirSync(parent)
  // The prefix has to be the one that the download uses, as its sweep looks for abandoned folders
  // by that name. Releasing the folder stands for the end of the application that made it.
  const left = await makeOwnedFolder(path.join(parent, '.vlq-clone-'))
  writeFiles(left.path, { 'shop/.git/HEAD': '' })
  left.release()
  expect(await clone()).toMatchObject({ root: target })
  expect(readdirSync(parent)).toEqual(['shop'])
})

test('a copy of which the user has left nothing but the folder is fetched anew', async () => {
  const { clone, target, service, rows, root: elsewhere, register, link } = await testLocalCloning()
  const isGone = async () => (await service.list()).map(({ directoryExists }) => directoryExists === false)
  // Leaves the folder itself in place, so that what is tested is a copy without content and not a
  // missing path.
  const empty = (folder: string) => {
    rmSync(folder, { recursive: true })
    mkdirSync(folder)
  }
  await clone()
  expect(await isGone()).toEqual([false])
  empty(target)
  expect(await isGone()).toEqual([true])
  // Empty and registered to this owner, the folder may be replaced: it is removed and the site
  // downloaded anew.
  expect(await clone()).toMatchObject({ root: target })
  expect([await isGone(), gitIn(target)('status', '--short')]).toEqual([[false], ''])

  // The same where it lies in another folder than the one that is asked for.
  rmSync(target, { recursive: true })
  register({ root: elsewhere, git: link })
  empty(elsewhere)
  expect(await clone()).toMatchObject({ root: target })
  expect(rows()).toMatchObject([{ root: target }])

  // What a server writes into a folder that was emptied under it is no copy either.
  rmSync(target, { recursive: true })
  register({ root: elsewhere, git: link })
  writeFiles(elsewhere, { '.astro/types.d.ts': '' })
  expect(await clone()).toMatchObject({ root: target })
  expect(rows()).toMatchObject([{ root: target }])
  empty(target)
  // The same for packages that a server has cached in the target itself: the list reports the copy
  // as gone, and the next clone replaces what is left.
  writeFiles(target, { 'node_modules/.vite/deps/package.json': '' })
  expect(await isGone()).toEqual([true])
  await clone()
  expect([await isGone(), gitIn(target)('status', '--short')]).toEqual([[false], ''])
})

test('a copy that has come back from an archive without its repository says so, and is not fetched a second time', async () => {
  const { clone, target, root: elsewhere, register, link, rows } = await testLocalCloning()
  const missing = 'The hidden folder “.git” of this site is missing.'
  await clone()
  // The files are still there and may hold work, so the folder is not treated as emptied. The
  // refusal names what is missing.
  rmSync(path.join(target, '.git'), { recursive: true })
  await expect(clone()).rejects.toThrow(missing)
  const above = gitIn(path.dirname(target))
  // Git looks for a repository in the folders above as well. Were that not ruled out, it would
  // answer with the origin of this one, and the refusal would speak of a wrong address.
  above('init', '--quiet')
  above('remote', 'add', 'origin', 'https://elsewhere.test/')
  await expect(clone()).rejects.toThrow(missing)

  rmSync(target, { recursive: true })
  register({ root: elsewhere, git: link })
  rmSync(path.join(elsewhere, '.git'), { recursive: true })
  await expect(clone()).rejects.toThrow(missing)
  // The registered copy in the other folder is refused in the same way: nothing is downloaded to
  // the target, and the row stays.
  expect([existsSync(target), rows().length]).toEqual([false, 1])
})

test('a checkout that is there already becomes the copy, with its files', async () => {
  const { clone, target, rows, remoteUrl, link, publishTheirs } = await testLocalCloning()
  gitIn('.')('clone', '--quiet', remoteUrl, target)
  // The checkout's own exclude file keeps this file out of the status. Otherwise it would count as
  // a local change and stop the pull, as the new commit is waiting on the other side.
  writeFiles(target, { '.git/info/exclude': 'mine\n', mine: 'mine\n' })
  const newest = publishTheirs({ 'index.html': 'theirs\n' })
  // It may be a stranger's.
  gitIn(target)('config', 'core.sshCommand', 'own')
  // This setting names a program that Git would start by itself, so the checkout is refused until
  // it is taken out.
  await expect(clone()).rejects.toBeInstanceOf(UntrustedRepositoryError)
  gitIn(target)('config', '--unset', 'core.sshCommand')
  await clone()
  expect(rows()).toMatchObject([{ root: target, git: link }])
  expect([gitIn(target)('rev-parse', 'HEAD'), existsSync(path.join(target, 'mine'))]).toEqual([newest, true])
})

test('a pull takes what is new, unless both sides have something', async () => {
  const { root, git, commit, service, register, link, rows, publishTheirs } = await testLinkedSite()
  writeFiles(root, { mine: '' })
  // A local change alone is no obstacle while the other side has nothing new.
  expect(await service.gitPull(root)).toMatchObject({ changed: false, repo: { changed: 1 } })
  const pull = () => service.gitPull(root).catch(({ reason }) => reason)
  publishTheirs({ 'package.json': '{}' })
  expect(await pull()).toBe('local-and-remote')
  rmSync(path.join(root, 'mine'))
  register({ root, git: link })

  const [one, two] = [service.gitPull(root), service.gitPull(root)]
  const phases = new Set()
  // Asks for the phase over and over until the pull has ended. The race against setImmediate lets
  // the event loop turn between two questions; the set keeps one of each phase in the order of
  // appearance, and the filter drops the answers outside of them.
  for (let isOver = false; !isOver; ) {
    phases.add(await service.gitPullProgress(root))
    isOver = await Promise.race([one.then(() => true), new Promise<boolean>((next) => setImmediate(next, false))])
  }
  expect([...phases].filter(Boolean)).toEqual(['checking', 'updating', 'verifying'])
  expect(await one).toMatchObject({ changed: true, dependenciesPending: true, repo: { behind: 0 } })
  expect(await two).toBe(await one)
  expect(rows()[0]!.git!.lastFetchAt).toBe((await one).repo.checkedAt)

  publishTheirs({ 'index.html': 'theirs\n' })
  commit({ 'index.html': 'mine\n' })
  expect(await pull()).toBe('diverged')
  // Both sides changed index.html, so the merge stops with a conflict and stays open. From then on
  // the pull reports the unfinished merge and no longer the divergence.
  expect(() => git('merge', 'origin/main')).toThrow()
  expect(await pull()).toBe('unfinished')
})
