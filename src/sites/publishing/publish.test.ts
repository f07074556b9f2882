import { randomUUID } from 'node:crypto'
import { existsSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { testFolder, writeFiles } from '../../common/test-folder.ts'
import { hostWithPage, said } from '../../common/test-page.ts'
import { SITE_GIT_CREDENTIAL_ARGS } from '../git/credentials.ts'
import { runLocalSiteGit } from '../git/runner.ts'
import { lendLogin, testCloudSite, testCopy, testGitRuntime } from '../git/test-git.ts'
import { testSites } from '../projects/test-copies.ts'
import { handleSitePublishConfigRequest } from './domain-route.ts'
import { publishSiteRoot, resolveCloudSiteForRoot, type SitePublishTarget } from './publish.ts'
import { SitePublishTracker } from './tracker.ts'

const CONFIG = 'planning/site.config.json'

/** A copy of a site in the cloud, with its publications. Time passes only when somebody looks. */
async function testPublishing() {
  const runtime = await testGitRuntime()
  const { cloud, site, services, identity, login, join } = await testCloudSite()
  lendLogin(runtime, login)
  await join()
  const listed = [site]
  const sites = testSites(runtime, listed)
  const { repoUrl: remoteUrl, branch = '' } = site
  const clone = (siteSlug: string) =>
    sites.service.clone({ siteSlug, name: '我的站点', remoteUrl, branch, provider: 'gitcode' })
  const { root } = await clone('my-site')
  const parts = { client: cloud, sites: sites.service, gitRuntime: () => runtime }
  const clock = { now: Date.now() }
  const tracker = new SitePublishTracker(
    sites.service,
    (...asked) => publishSiteRoot(parts, ...asked),
    () => clock.now,
  )
  const decide = async (buildId: string | undefined, status: string) => {
    await fetch(`${services.url}/builds/${buildId}/${status}`)
    listed.splice(0, 1, ...(await cloud.listSites()))
  }
  const look = async (afterMs = 5000, target: SitePublishTarget = 'CN') => {
    clock.now += afterMs
    return await tracker.inspect(root, false, target)
  }
  const push = (files: Record<string, unknown>) => {
    writeFiles(root, files)
    const commit = testCopy(root).commit()
    return runLocalSiteGit(runtime, [...SITE_GIT_CREDENTIAL_ARGS, '-C', root, 'push'], root).then(() => commit)
  }
  const setUpWorkbench = (workbench: object) =>
    fetch(`${services.url}/api/site/v1/workbench`, {
      method: 'PUT',
      body: JSON.stringify(workbench),
      headers: { authorization: `Bearer ${identity.token}`, 'content-type': 'application/json' },
    })
  return { ...sites, runtime, cloud, site, root, parts, tracker, decide, look, push, clone, clock, setUpWorkbench }
}

test('a publication is followed to its end', async () => {
  const { tracker, root, look, decide, site, parts } = await testPublishing()
  expect(await tracker.inspect(root)).toBeNull()
  const wish = tracker.start(root, 'CN')
  const same = tracker.start(root, 'CN')
  await expect(tracker.start(root, 'CN', 'cloud')).rejects.toThrow('正在提交发布，请稍候。')
  const published = await wish
  expect(await same).toBe(published)
  const commitSha = testCopy(root).git('rev-parse', 'HEAD')
  expect(published).toMatchObject({ status: 'published', cloudSiteId: site.siteId, commitSha })
  if (published.status !== 'published') return
  const { task, build } = published
  expect(task).toMatchObject({ state: 'queued', message: '已受理，正在排队。', receipt: build })
  await expect(tracker.start(root, 'CN')).rejects.toThrow('已有构建正在跟踪，请先查看构建状态。')

  await decide(build.buildRecordId, 'BUILDING')
  expect(await look()).toMatchObject({ id: task.id, state: 'building', message: '正在构建，完成后会提示结果。' })
  await decide(build.buildRecordId, 'SUCCESS')
  expect(await look(4000)).toMatchObject({ state: 'building' })
  const message = '已观察到该环境从排队／构建中转为构建成功。'
  expect(await look()).toMatchObject({ id: task.id, state: 'succeeded', message })
  expect(await resolveCloudSiteForRoot(parts, root)).toMatchObject({ cnPreviewUrl: expect.any(String) })
  expect(await tracker.start(root, 'CN')).toMatchObject({ status: 'published' })
})

test('a publication that takes too long stands in the way of no other copy', async () => {
  const { tracker, root, look, decide, rows, register, clone, clock, account } = await testPublishing()
  const first = await tracker.start(root, 'CN')
  if (first.status !== 'published') throw new Error(first.status)
  const message = '等待构建结果已超时，结果待确认。可重新查询，不会再次发布。'
  expect(await look(600_000)).toMatchObject({ state: 'unknown', message })
  await decide(first.build.buildRecordId, 'BUILDING')
  expect(await tracker.inspect(root, true)).toMatchObject({ id: first.task.id, state: 'building' })

  register()
  const copy = await clone('another')
  expect(rows()).toMatchObject([{ root: copy.root }])
  await expect(tracker.start(copy.root, 'CN')).rejects.toThrow('该环境已有发布正在处理，请先查看构建状态。')
  await decide(first.build.buildRecordId, 'FAILURE')
  clock.now += 600_000
  expect(await tracker.start(copy.root, 'CN')).toMatchObject({ status: 'published' })
  const { current } = account
  account.current = undefined
  expect(await tracker.inspect(copy.root)).toBeNull()
  account.current = current
})

test('what cannot be published says why, and what lies in the cloud can be published all the same', async () => {
  const { tracker, root, service, push } = await testPublishing()
  const commitSha = await push({ 'index.html': 'new' })
  writeFiles(root, { 'index.html': 'newer' })
  expect(await tracker.start(root, 'CN')).toEqual({ status: 'publish-choice', message: '本地有尚未保存到云端的改动。' })
  testCopy(root).git('reset', '--quiet', '--hard', 'HEAD~1')
  expect(await tracker.start(root, 'CN')).toMatchObject({ message: '云端有本地尚未拉取的新提交。' })
  expect(await tracker.start(root, 'CN', 'cloud')).toMatchObject({ status: 'published', commitSha })
  service.holds.take('save', root)
  await expect(tracker.start(root, 'US')).rejects.toThrow('保存云端任务仍在执行')
})

test('nobody abroad gets a site without a domain, or one that its owner has not looked at', async () => {
  const { tracker, root, service, push, setUpWorkbench } = await testPublishing()
  const request = await hostWithPage({ '/domain': (...asked) => handleSitePublishConfigRequest(...asked, service) })
  const ask = async (wish: object) => (await said(request('/domain', 'POST', { root, ...wish })))[1] as any
  const check = async (confirmation?: string) => {
    const outcome = await tracker.start(root, 'US', undefined, confirmation)
    return outcome.status === 'publish-check' ? outcome.check : { issues: outcome.status, confirmation }
  }
  const titles = async () => {
    const { issues } = await check()
    return typeof issues === 'string' ? issues : issues.map(({ severity, title }) => `${severity}: ${title}`)
  }
  const broken = await check()
  expect(broken.issues).toMatchObject([{ id: 'domain', severity: 'error', title: '无法检查网站域名' }])
  expect(await check(broken.confirmation)).toEqual(broken)

  const features = { member_center: true, cart: true, personal_center: 'true' }
  const text = JSON.stringify(
    { tenantId: 0, price: 0, domain: 'localhost', '"a":"\\': '"b":', features },
    undefined,
    '\t',
  )
    .replace('"features"', '"2024": "新",\n\t"7": {},\n\t"features"')
    .replace('0', '9007199254740993')
    .replace('0,', '1.50,')
    .replaceAll('\n', '\r\n')
  await push({ [CONFIG]: text })
  expect(await titles()).toEqual([
    'error: 请填写网站域名',
    'warning: 尚未设置官网展示邮箱',
    'warning: 会员中心尚未在工作台开启',
    'warning: 购物车尚未在工作台开启',
  ])

  const { status, domain, version } = await ask({ action: 'read' })
  expect([status, domain]).toEqual(['ready', 'localhost'])
  const saved = await ask({ action: 'save', domain: ' tea.example ', version })
  expect(saved).toEqual({ status: 'ready', domain: 'tea.example', version: expect.stringMatching(/^[\da-f]{64}$/) })
  const expected = text.replace('"localhost"', '"tea.example"')
  expect(readFileSync(path.join(root, CONFIG), 'utf8')).toBe(`${expected}\r\n`)
  // As a crash in the middle of a save leaves it.
  writeFiles(root, { [`planning/.site.config.json.1.${randomUUID()}.tmp`]: '{' })
  expect(testCopy(root).git('status', '--porcelain', '--untracked-files=all')).toBe(`M ${CONFIG}`)
  for (const wish of [{ version }, { domain: ' ' }, { domain: 'a\tb' }, { domain: 'a'.repeat(2049) }]) {
    expect(await ask({ action: 'save', domain: 'x', version: saved.version, ...wish })).toMatchObject({
      status: 'failed',
    })
  }

  await setUpWorkbench({ members: { enabled: true, modules: [] }, displayEmail: 'ready' })
  await push({})
  expect(await titles()).toEqual(['warning: 购物车尚未在工作台开启'])
  const { confirmation } = await check()
  await setUpWorkbench({ members: { enabled: true, modules: ['CART'] }, displayEmail: 'ready' })
  const clean = await check(confirmation)
  expect(clean.issues).toEqual([])
  expect(await check(clean.confirmation)).toMatchObject({ issues: 'published' })
})

test('the domain is only read and set in a file of the project itself', async () => {
  const { root, service, account } = await testPublishing()
  const request = await hostWithPage({ '/domain': (...asked) => handleSitePublishConfigRequest(...asked, service) })
  const ask = (wish: unknown, headers = {}) => said(request('/domain', 'POST', wish, headers))
  const read = { action: 'read', root }
  const invalid = [400, { error: 'invalid configuration request' }]
  for (const wish of [
    { ...read, domain: 'x' },
    { ...read, root: 'site' },
    { action: 'save', root, domain: 'x' },
  ]) {
    expect(await ask(wish)).toEqual(invalid)
  }
  expect(await ask(JSON.stringify(read).padEnd(8193))).toEqual(invalid)
  expect(await ask(read, { 'content-type': 'text/plain' })).toEqual([415, { error: 'expected JSON' }])

  const statusOf = async () => ((await ask(read))[1] as { status: string }).status
  // A project that was not made here gets its configuration with the first domain.
  const [, { version }] = (await ask(read)) as [number, { version: string }]
  symlinkSync(testFolder(), path.join(root, 'planning'))
  expect((await ask({ action: 'save', root, domain: 'tea.example', version }))[1]).toMatchObject({ status: 'failed' })
  rmSync(path.join(root, 'planning'))
  expect((await ask({ action: 'save', root, domain: 'tea.example', version }))[1]).toMatchObject({ status: 'ready' })
  expect(readFileSync(path.join(root, CONFIG), 'utf8')).toBe('{\n  "domain": "tea.example"\n}\n')
  writeFiles(root, { [CONFIG]: '{"domain":1}' })
  expect((await ask(read))[1]).toMatchObject({ status: 'ready', domain: '' })
  const chinese = Buffer.concat([Buffer.from('{"name":"'), Buffer.from([0xb2, 0xe8]), Buffer.from('"}')])
  for (const content of [chinese, '[]', '1', '{', ' '.repeat(1024 * 1024).concat('{}')]) {
    writeFileSync(path.join(root, CONFIG), content)
    expect(await statusOf()).toBe('failed')
  }
  writeFiles(root, { [CONFIG]: '{}' })
  account.current = undefined
  expect(await statusOf()).toBe('failed')
  expect(existsSync(path.join(root, CONFIG))).toBe(true)
})
