import { existsSync } from 'node:fs'
import path from 'node:path'
import type { CloudSite } from 'kvr-plugin-velquarin-provider'
import { expect, test, vi } from 'vitest'
import { testFolder, writeFiles } from '../../common/test-folder.ts'
import { hostWithPage, said } from '../../common/test-page.ts'
import { LocalSiteCloneConflictError, LocalSiteGitProcessActiveError, SiteNeedsIntegrationError } from '../errors.ts'
import { lendLogin, testCopy, waitForLogin } from '../git/test-git.ts'
import { cloudSiteSlug } from './download.ts'
import { handleVelquarinSiteGitRequest } from './route.ts'
import { testCloudPage } from './test-cloud.ts'

const ATTEMPT = { accessVersion: 'a'.repeat(36) }
const failed = (message: string) => expect.objectContaining({ status: 'error', code: 'failed', message })

test('only the page may ask, and nobody else even reads the list', async () => {
  const { request, parts, site, account } = await testCloudPage()
  const get = (headers = {}) => said(request('/git', 'GET', undefined, headers))
  const list = [200, { status: 'ready', sites: [site] }]
  const forbidden = [403, { error: 'forbidden' }]
  expect(await get()).toEqual(list)
  expect(await get({ origin: 'https://elsewhere.test' })).toEqual(forbidden)
  expect(await get({ 'sec-fetch-site': 'cross-site' })).toEqual(forbidden)
  // As when another website's name leads to this machine.
  const origin = 'http://127.0.0.1:1'
  const renamed = await hostWithPage({
    '/git': (...asked) => handleVelquarinSiteGitRequest(asked[0], asked[1], origin, parts),
  })
  expect(await said(renamed('/git', 'GET', undefined, { origin }))).toEqual(forbidden)

  const post = (body: unknown, headers = {}) => said(request('/git', 'POST', body, headers))
  expect(await post({ action: 'list' })).toEqual(list)
  expect(await post({ action: 'list' }, { origin: 'https://elsewhere.test' })).toEqual(forbidden)
  expect((await post({ action: 'list' }, { 'content-type': 'text/plain' }))[0]).toBe(415)
  expect((await said(request('/git', 'PUT', {})))[0]).toBe(405)
  const { siteId } = site
  for (const wish of [
    { action: 'list', siteId },
    { action: 'join', siteId, username: ' ', ...ATTEMPT },
    { action: 'reset-access', siteId, accessVersion: 'A'.repeat(36) },
    { action: 'link', siteId, root: 'relative' },
    { action: 'build', siteId, target: 'DE' },
    JSON.stringify({ action: 'list' }).padEnd(16_385),
  ]) {
    expect(await post(wish)).toEqual([400, { error: 'invalid site git request' }])
  }
  expect(await post(JSON.stringify({ action: 'list' }).padEnd(16_384))).toEqual(list)
  account.current = undefined
  expect(await post({ action: 'list' })).toEqual([
    200,
    { status: 'error', code: 'unauthorized', message: '请先登录，再重新打开站点。' },
  ])
})

test('a member of the repository gets a copy, keeps it up to date and has it built', async () => {
  const { ask, parts, login, join, site, home, service, builds, reported, cloud } = await testCloudPage()
  const { siteId } = site
  const account = { username: login.username, ...ATTEMPT }
  const notYet = '请先确认已加入仓库、通过 Git 访问验证并选择本地文件夹后再拉取。'
  expect(await ask('maintain')).toEqual(failed(notYet))
  expect(await ask('build', { target: 'CN' })).toMatchObject({ code: 'not-cloned' })
  expect(await ask('join', account)).toEqual({ status: 'join-requested', siteId })
  expect(await ask('check-membership', account)).toEqual(failed('该账号尚未加入仓库，请前往确认邀请后重新检测。'))
  expect(await ask('check-membership', { ...account, username: 'nobody' })).toEqual(
    failed('账号不存在，请检查账户名是否填写正确。'),
  )
  await join()
  expect(await ask('check-membership', account)).toMatchObject({ joined: true, ...account })
  expect(await ask('choose-parent-directory')).toEqual(failed('请先确认已加入仓库并通过 Git 访问验证，再选择文件夹。'))
  expect(await ask('verify-access')).toMatchObject({ status: 'access-status', verifiedUntil: expect.any(Number) })
  expect(await ask('choose-parent-directory')).toEqual({ status: 'directory', directory: null })
  const parentDir = testFolder()
  parts.pickDirectory = async () => parentDir
  expect(await ask('choose-parent-directory')).toEqual({ status: 'directory', directory: parentDir })

  const download = { parentDir, ...ATTEMPT }
  writeFiles(parentDir, { 'my-site/mine': '' })
  const taken = await ask('maintain', download)
  expect(taken).toMatchObject({ code: 'clone-conflict', access: { siteId, joined: true, downloading: false } })
  expect(taken.message).toMatch(/^目标文件夹已存在，.*\n目标文件夹：my-site$/)
  const other = testFolder()
  parts.pickDirectory = async () => other
  await ask('choose-parent-directory')
  const root = path.join(other, 'my-site')
  const first = await ask('maintain', { ...download, parentDir: other })
  expect(first).toMatchObject({
    status: 'maintained',
    site: { root, git: { access: 'current' } },
    cloudSite: { siteId },
  })
  expect(first).not.toHaveProperty('changed')
  expect(await ask('download-status', ATTEMPT)).toEqual({
    status: 'download-status',
    siteId,
    ...ATTEMPT,
    running: false,
    result: first,
  })
  expect(await ask('maintain')).toMatchObject({ status: 'maintained', changed: false })
  expect(await ask('choose-parent-directory')).toEqual({ status: 'directory', directory: other })

  const commitSha = testCopy(root).git('rev-parse', 'HEAD')
  const built = { status: 'built', siteId, commitSha, build: { buildStatus: 'QUEUED' } }
  expect(await ask('build', { target: 'CN' })).toMatchObject({
    ...built,
    target: 'CN',
    sites: [{ cnStatus: 'QUEUED' }],
  })
  const { status, check } = await ask('build', { target: 'US' })
  expect([status, check.commitSha]).toEqual(['publish-check', commitSha])
  vi.spyOn(cloud, 'listSites').mockResolvedValueOnce([{ ...site, branch: 'former' }])
  expect(await ask('build', { target: 'CN' })).toEqual(failed('站点关联已变化，请重新检查后发布。'))
  writeFiles(root, { new: '' })
  expect(await ask('build', { target: 'CN' })).toEqual({
    status: 'publish-choice',
    message: '本地有尚未保存到云端的改动。',
  })
  expect(await ask('build', { target: 'CN', source: 'cloud' })).toMatchObject(built)
  expect(builds).toEqual([`${siteId} CN`, `${siteId} CN`])
  expect(existsSync(path.join(home, 'sites'))).toBe(false)
  expect(reported).toEqual([])

  // An agent may merge what a pull can't.
  const conflict = new SiteNeedsIntegrationError('diverged')
  vi.spyOn(service, 'clone').mockRejectedValue(conflict)
  const bothNew = { ...failed(conflict.message).sample, integrationRoot: root }
  expect(await ask('maintain')).toEqual(bothNew)
  const offer = { token: 'token', action: 'pull' }
  parts.integration = { invalidateOffers: vi.fn(), offer: async () => offer }
  expect(await ask('maintain')).toEqual({ ...bothNew, integration: offer })
  expect(parts.integration.invalidateOffers).toHaveBeenCalledWith(root)
  vi.spyOn(cloud, 'listSites').mockResolvedValue([{ ...site, provider: 'svn' }])
  expect(await ask('maintain')).toMatchObject({
    code: 'unsupported-provider',
    message: '暂不支持自动拉取代码平台“svn”，请联系Velquarin处理。',
  })
})

test('whoever is refused by the repository hears why, and signs in again', async () => {
  const { ask, runtime, login, join, parts, service } = await testCloudPage()
  await join()
  const account = { username: login.username, ...ATTEMPT }
  const parentDir = testFolder()
  parts.pickDirectory = async () => parentDir
  const prepare = async () => {
    await ask('check-membership', account)
    lendLogin(runtime, login)
    await ask('verify-access')
    await ask('choose-parent-directory')
  }
  await prepare()
  lendLogin(runtime, { ...login, password: 'wrong' })
  const refused = await ask('maintain', { parentDir, ...ATTEMPT })
  expect(refused).toMatchObject({ code: 'failed', canRetryAuthentication: true, access: { joined: true, parentDir } })
  expect(refused.message).toMatch(/^代码平台未接受当前访问凭证.*\n.*Authentication failed/s)
  expect(refused.access).not.toHaveProperty('verifiedUntil')
  expect(await ask('verify-access')).toEqual(failed(expect.stringContaining('代码平台未接受当前访问凭证')))

  await prepare()
  const clone = vi.spyOn(service, 'clone')
  clone.mockRejectedValue(new LocalSiteCloneConflictError('taken', 'other-owner'))
  const { message } = await ask('maintain', { parentDir, ...ATTEMPT })
  expect(message).toMatch(/^已有文件夹关联了其他账号、企业或项目。/)
  await ask('choose-parent-directory')
  clone.mockRejectedValue(new LocalSiteGitProcessActiveError(parentDir))
  await ask('maintain', { parentDir, ...ATTEMPT })
  expect(await ask('choose-parent-directory')).toEqual(failed('上次拉取仍在进行，请等待进程结束后重新拉取。'))
  expect(await ask('download-status', ATTEMPT)).toMatchObject({ running: true })
})

test('who signs in as somebody else meanwhile hears that, and not that Git was ended', async () => {
  const { ask, runtime, login, join, parts, account, cloud } = await testCloudPage()
  await join()
  const mei = account.current
  const attempt = { username: login.username, ...ATTEMPT }
  const parentDir = testFolder()
  const download = { parentDir, ...ATTEMPT }
  parts.pickDirectory = async () => parentDir
  const prepare = async () => {
    account.current = mei
    lendLogin(runtime, login)
    await ask('check-membership', attempt)
    await ask('verify-access')
    await ask('choose-parent-directory')
  }
  const switched = failed('账号或企业已切换，请重新打开站点后重试。')
  const leaveDuring = async (begun: () => Promise<unknown>, ...wish: Parameters<typeof ask>) => {
    const answer = ask(...wish)
    await begun()
    account.current = { accountId: 'li', tenantId: 'acme' }
    expect([wish[0], await answer]).toEqual([wish[0], switched])
    await prepare()
  }
  const git = () => waitForLogin(runtime)
  await prepare()
  await leaveDuring(git, 'verify-access')
  await leaveDuring(git, 'maintain', download)
  await ask('maintain', download)
  await leaveDuring(git, 'maintain')
  await leaveDuring(git, 'build', { target: 'CN' })

  const requests = [
    ['joinRepository', 'join', attempt],
    ['checkRepositoryMembership', 'check-membership', attempt],
    ['triggerBuild', 'build', { target: 'CN' }],
  ] as const
  for (const [request, action, more] of requests) {
    const begun = Promise.withResolvers<void>()
    const send = cloud[request].bind(cloud) as () => Promise<never>
    vi.spyOn(cloud, request).mockImplementationOnce(async (...given: any[]) => {
      begun.resolve()
      await vi.waitFor(() => expect(account.current).not.toBe(mei))
      return await send(...(given as []))
    })
    await leaveDuring(() => begun.promise, action, more)
  }
})

test('a page that goes away gives up its check, and a repository that changes meanwhile is checked anew', async () => {
  const { ask, cloud, site, login, join, request } = await testCloudPage()
  await join()
  const { siteId } = site
  const account = { username: login.username, ...ATTEMPT }
  const answered = Promise.withResolvers<void>()
  const check = vi.spyOn(cloud, 'checkRepositoryMembership')
  check.mockImplementationOnce(async (_id, _username, signal) => {
    answered.resolve()
    return await new Promise((_resolve, reject) => signal!.addEventListener('abort', () => reject(signal!.reason)))
  })
  const gone = new AbortController()
  const wish = { action: 'check-membership', siteId, ...account }
  const asked = request('/git', 'POST', wish, {}, gone.signal).catch(({ name }) => name)
  await answered.promise
  expect(await ask('check-membership', account)).toEqual(failed('正在检测是否已加入仓库，请等待当前检测完成。'))
  gone.abort()
  expect(await asked).toBe('AbortError')
  await vi.waitFor(async () => expect(await ask('join', account)).toEqual(failed('此操作已取消，请重新操作。')))

  const next = { ...account, accessVersion: 'b'.repeat(36) }
  const list = vi.spyOn(cloud, 'listSites')
  list.mockResolvedValueOnce([{ ...site, branch: 'former' }])
  expect(await ask('check-membership', next)).toEqual(failed('账户名或仓库已变化，请刷新后重新检测。'))
  expect(await ask('access-status')).toMatchObject({ joined: false })
  list.mockResolvedValue([{ ...site, provider: 'codeup' }])
  expect(await ask('join', next)).toMatchObject({ code: 'unsupported-provider' })
  expect(await ask('verify-access')).toEqual(failed('此仓库暂不支持 Git 访问验证，请刷新列表后重试。'))
  list.mockResolvedValue([{ ...site, repoUrl: 'https://me:secret@git.test/a.git' }])
  expect(await ask('verify-access')).toEqual(failed('仓库地址必须是未包含凭据的 HTTPS 地址。'))
  list.mockResolvedValue([])
  expect(await ask('link', { root: '/site' })).toMatchObject({ code: 'unknown-site' })
})

test('a copy gets the name that its repository has, or the next best', () => {
  const site = {
    siteId: 'Shop_1',
    name: '商店',
    repoUrl: 'https://git.test/a/shop.git',
    repoName: 'My-Shop',
  } as CloudSite
  const names = [site, { ...site, repoName: 'a/b' }, { ...site, repoName: 'con', repoUrl: '', name: 'My Shop' }]
  const last = { ...site, repoName: undefined, repoUrl: '' }
  expect([...names, last, { ...last, siteId: '_' }].map(cloudSiteSlug)).toEqual([
    'My-Shop',
    'shop',
    'my-shop',
    'shop-1',
    expect.stringMatching(/^site-[\da-f]{12}$/),
  ])
})
