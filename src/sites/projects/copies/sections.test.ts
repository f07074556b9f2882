import { mkdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { writeFiles } from '../../../common/test-folder.ts'
import {
  LocalSiteGitProcessActiveError,
  LocalSiteGitUnmanagedError,
  LocalSiteGitWorkflowError,
  SiteNeedsIntegrationError,
  SiteOwnershipError,
} from '../../errors.ts'
import { gitIn } from '../../git/test-git.ts'
import { MEI, testLinkedSite } from '../test-copies.ts'

const done = async () => 'done'
const OTHER_BRANCH = '本机分支与关联站点不一致，请切回关联分支后重试。'
const BUSY = new LocalSiteGitWorkflowError('站点正在操作，请完成后重新检查。')
const SAVING = new LocalSiteGitWorkflowError('站点正在保存，请等待完成后重试。')

test('only a copy that is as it was registered is reached', async () => {
  const { root, git, remoteUrl, service, register, account } = await testLinkedSite()
  const access = () => service.withGitAccess(`${root}/`, done)
  expect(await access()).toBe('done')
  // Also what agents commit there with a Git of their own outlasts a loss of power.
  expect(git('config', 'core.fsync')).toBe('all')

  const otherOrigin = new SiteOwnershipError('本机 origin 或推送地址与关联站点不一致，请核对后重试。')
  git('remote', 'set-url', '--add', 'origin', 'https://elsewhere.test/')
  await expect(access()).rejects.toThrow(otherOrigin)
  git('remote', 'set-url', '--delete', 'origin', 'https://elsewhere.test/')
  git('remote', 'set-url', '--push', 'origin', 'https://elsewhere.test/')
  await expect(access()).rejects.toThrow(otherOrigin)
  git('remote', 'remove', 'origin')
  await expect(access()).rejects.toThrow(otherOrigin)
  git('remote', 'add', 'origin', remoteUrl)
  git('switch', '--quiet', '--create', 'other')
  await expect(access()).rejects.toThrow(OTHER_BRANCH)
  git('switch', '--quiet', '--detach')
  await expect(access()).rejects.toThrow(OTHER_BRANCH)
  git('switch', '--quiet', 'main')
  writeFiles(root, { '.git/vlq-save-recovery.json': '{}' })
  await expect(access()).rejects.toThrow('上次保存的本地提交事务尚未核实')
  rmSync(path.join(root, '.git'), { recursive: true })
  const gone = 'The hidden folder “.git” of this site is missing.'
  await expect(access()).rejects.toThrow(gone)
  // Git would go on to another repository above it.
  const above = path.dirname(root)
  gitIn(above)('init', '--quiet')
  writeFiles(above, { '.git/info/exclude': '' })
  await expect(access()).rejects.toThrow(gone)
  await expect(service.withRepositoryGitAccess(root, 'push', done)).rejects.toThrow(gone)
  expect(readFileSync(path.join(above, '.git/info/exclude'), 'utf8')).toBe('')

  register({ root })
  await expect(access()).rejects.toThrow(new LocalSiteGitUnmanagedError('请先从网站列表关联这个本机副本。'))
  expect(await service.cloudSetupProject(`${root}/`)).toMatchObject({ root })
  account.current = undefined
  await expect(access()).rejects.toThrow('请先登录，再重新打开站点。')
})

test("another account doesn't reach a linked copy", async () => {
  const { root, service, account } = await testLinkedSite()
  const { signal } = new AbortController()
  const sections = [
    () => service.withGitAccess(root, done),
    () => service.withRepositoryGitAccess(root, 'pull', done),
    () => service.withGitSaveContext(root, done, signal),
    () => service.withGitIntegration(root, done),
    () => service.withCloudSetup(root, done),
    () => service.gitPull(root),
  ]
  for (const other of [
    { ...MEI, accountId: 'li' },
    { ...MEI, tenantId: 'other' },
  ]) {
    account.current = other
    const refusal = new SiteOwnershipError('此副本已关联其他账号、企业或站点，请使用独立目录。')
    for (const section of sections) await expect(section()).rejects.toThrow(refusal)
  }
  account.current = MEI
  expect(await service.withGitAccess(root, done)).toBe('done')
})

test('in the middle of a rebase only an integration goes on, and its offer ends with the folder', async () => {
  const { root, git, commit, publishTheirs, service, register, link } = await testLinkedSite()
  publishTheirs({ 'index.html': 'theirs\n' })
  commit({ 'index.html': 'mine\n' })
  expect(() => git('pull', '--rebase')).toThrow()
  expect(await service.withGitIntegration(root, done)).toBe('done')
  const failure = await service.withGitSave(root, done).catch((error) => error)
  expect(failure).toBeInstanceOf(SiteNeedsIntegrationError)
  expect(failure).toMatchObject({ reason: 'unfinished', context: { root } })
  await failure.context.assertLinked()
  register({ root, git: { ...link, branch: 'other' } })
  const changed = new SiteOwnershipError('站点关联或目录已变化，请重新操作。')
  await expect(failure.context.assertLinked()).rejects.toThrow(changed)
  await expect(service.withGitIntegration(root, done)).rejects.toThrow('当前变基不属于已关联分支，请先核对。')
  register({ root, git: link })
  renameSync(root, `${root}-away`)
  await expect(failure.context.assertLinked()).rejects.toThrow(changed)
  mkdirSync(root)
  await expect(failure.context.assertLinked()).rejects.toThrow(changed)
})

test('a save keeps everything else away from the project until it ends', async () => {
  const { root, git, service, register, link, account } = await testLinkedSite()
  const { signal } = new AbortController()
  const save = service.withGitSaveContext(
    root,
    async ({ subject, run, assertLinked }) => {
      expect(subject).toEqual({ root, git: link })
      expect(await run(['rev-parse', 'HEAD'])).toBe(`${git('rev-parse', 'HEAD')}\n`)
      await expect(service.withGitSave(root, done)).rejects.toThrow(SAVING)
      await expect(service.withGitIntegration(root, done)).rejects.toThrow(SAVING)
      await expect(service.withCloudSetup(root, done)).rejects.toThrow(SAVING)
      await expect(service.withRepositoryGitAccess(root, 'fetch', done)).rejects.toThrow(BUSY)
      await expect(service.gitPull(root)).rejects.toThrow('站点正在保存云端、同步依赖或更新编辑器')
      register({ root, git: { ...link, branch: 'other' } })
      const changed = '站点关联已变化，请重新打开项目后保存。'
      await expect(assertLinked()).rejects.toThrow(changed)
      await expect(run(['commit', '--allow-empty'])).rejects.toThrow(changed)
      register({ root, git: link })
      account.current = undefined
      await run(['status'])
    },
    signal,
  )
  await expect(save).rejects.toThrow('账号或企业已切换，请重新打开站点后重试。')
  account.current = { accountId: 'mei', tenantId: 'acme' }
  const endPull = service.holds.take('pull', root)
  await expect(service.withGitSave(root, done)).rejects.toThrow(BUSY)
  endPull()
  expect(await service.withGitSave(root, done)).toBe('done')
  await expect(service.withGitSave(root, done, AbortSignal.abort(new Error('given up')))).rejects.toThrow('given up')
})

test('a root in which Git may still be at work stays closed until it has ended', async () => {
  const { root, service } = await testLinkedSite()
  const settled = vi.fn(async () => false)
  const failure = new LocalSiteGitProcessActiveError(root, settled)
  const operation = vi.fn(done)
  await expect(service.withGitSave(root, () => Promise.reject(failure))).rejects.toBe(failure)
  await expect(service.withGitAccess(root, operation)).rejects.toBe(failure)
  await expect(service.withRepositoryGitAccess(root, 'push', operation)).rejects.toBe(failure)
  await expect(service.withCloudSetup(root, operation)).rejects.toBe(failure)
  expect(operation).not.toHaveBeenCalled()
  settled.mockResolvedValue(true)
  expect(await service.withGitAccess(root, operation)).toBe('done')
})

test('an agent may fetch at any time, and pull or push when nothing is unfinished', async () => {
  const { root, git, commit, publishTheirs, service, register } = await testLinkedSite()
  register()
  const outcomes = async () => {
    const answers = []
    for (const command of ['fetch', 'push', 'pull'] as const) {
      answers.push(await service.withRepositoryGitAccess(root, command, done).catch(({ message }) => message))
    }
    return answers
  }
  expect(await outcomes()).toEqual(['done', 'done', 'done'])
  writeFiles(root, { new: '' })
  expect(await outcomes()).toEqual(['done', 'done', expect.stringContaining('本地有未提交改动')])
  publishTheirs({ 'index.html': 'theirs\n' })
  commit({ 'index.html': 'mine\n' })
  expect(() => git('pull', '--no-rebase')).toThrow()
  const conflict = expect.stringContaining('存在尚未解决的合并冲突')
  expect(await outcomes()).toEqual(['done', conflict, conflict])
  const { signal } = new AbortController()
  expect(await service.withRepositoryGitAccess(root, 'fetch', done, signal)).toBe('done')
})

test('a publication is for the cloud site that the copy belongs to', async () => {
  const { root, service, register, link, rows, cloudSite, cloudSites } = await testLinkedSite()
  const publish = () => service.withPublishAccess(root, async (_scope, { siteId }, branch) => [siteId, branch])
  expect(await publish()).toEqual(['shop', 'main'])
  // As older versions have written it.
  register({ root, git: { ...link, owner: { ...link.owner!, siteId: cloudSite.id } } })
  expect(await publish()).toEqual(['shop', 'main'])
  expect(rows()[0]!.git!.owner).toEqual(link.owner)
  cloudSites[0] = { ...cloudSite, branch: 'next' }
  await expect(publish()).rejects.toThrow('站点分支已变化，请在网站列表核对关联后重试。')
  cloudSites.length = 0
  await expect(publish()).rejects.toThrow('当前账号或企业无权操作这个云端站点')
  register({ root, git: { ...link, owner: { ...link.owner!, accountId: 'li' } } })
  await expect(publish()).rejects.toThrow('此副本属于其他账号或企业，请切换后重试。')
})

test('a first upload links the project once it is known to be there', async () => {
  const { root, service, ownership, register, rows, cloudSite, link } = await testLinkedSite()
  const complete = (assertUploaded = async () => undefined) =>
    ownership.run(() => service.completeCloudSetup(root, cloudSite, assertUploaded))
  register({ root: path.dirname(root) }, { root })
  await expect(complete(() => Promise.reject(new Error('not there')))).rejects.toThrow('not there')
  expect(rows()[1]!.git).toBeUndefined()
  await complete()
  expect(rows().map(({ git }) => git)).toEqual([undefined, { ...link, provider: 'gitcode' }])
  await complete()
  register({ root, git: { ...link, owner: { ...link.owner!, siteId: 'other' } } })
  await expect(complete()).rejects.toThrow(new SiteOwnershipError('项目关联已变化，请重新检查。'))
})
