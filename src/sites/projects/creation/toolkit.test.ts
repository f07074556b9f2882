/*
 * Runs site creation through `LocalSitesService` on real folders, with the toolkit and npm given
 * as program text that a test may replace. `testCreation` joins these parts for one chosen folder;
 * a test then calls `create` and compares the answer with what lies on disk. The failing cases
 * look at both: whether a retry is offered, and whether the folder is left empty, untouched or
 * with a project that a second attempt can finish.
 */
import { cpSync, existsSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import path from 'node:path'
import type { AuthSnapshot } from 'kvr-plugin-velquarin-provider'
import { DEFAULT_SITE_PROJECT_SETTINGS } from 'kvr-plugin-velquarin-provider/contracts'
import { expect, onTestFinished, test } from 'vitest'
import { testFolder, writeFiles } from '../../../common/test-folder.ts'
import { LocalSiteInstallError } from '../../errors.ts'
import { siteId } from '../../paths.ts'
import { realSubprocess, testNpm, testSiteManager } from '../../runtime/test-processes.ts'
import { LocalSitesService } from '../local-sites.ts'
import { NPM, testToolkit } from './test-toolkit.ts'
import { ToolkitSiteProjectSetup } from './toolkit.ts'

/**
 * The spaces around the id matter: the site config must hold `acme`, while the owner key in
 * `testCreation` keeps them.
 */
const AUTH: AuthSnapshot = { status: 'authenticated', tenant: { id: ' acme ' }, user: { phone: '123' } }
/**
 * The quote gives the key two forms, `a"key` as plain text and `a\"key` inside JSON. A key also
 * makes these settings differ from the defaults, so the template's answer to them is really
 * compared.
 */
const SETTINGS = { ...DEFAULT_SITE_PROJECT_SETTINGS, API_KEY: 'a"key', CART: 1 as const }

async function testCreation({ toolkit = testToolkit(), npmProgram = NPM, auth = AUTH } = {}) {
  const subprocess = await realSubprocess()
  const npmRuntime = testNpm(npmProgram)
  const manager = await testSiteManager({ subprocess, npmRuntime })
  const setup = () => new ToolkitSiteProjectSetup(toolkit, npmRuntime, subprocess, () => auth)
  const registry = path.join(testFolder(), 'local-sites.json')
  const none = undefined
  const service = new LocalSitesService(registry, fetch, manager, none, none, setup, () => '[" acme ","123"]')
  onTestFinished(() => service.closeProjectCreation())
  const directory = testFolder()
  // The token stands for the chosen folder and serves each call of `create`, which lets a test try
  // again after a failure.
  const { token } = (await service.chooseProjectDirectory(directory))!
  const create = (settings = SETTINGS) => service.createProject(token, '小店', settings)
  const root = path.join(directory, '小店')
  const text = (name: string) => readFileSync(path.join(root, name), 'utf8')
  return { service, directory, root, create, text }
}

test('a site is made of the template, with the settings of its user, and gets back the styles that it loses', async () => {
  const { service, root, create, text } = await testCreation()
  const json = (name: string) => JSON.parse(text(name))
  // Its folder has another name by now.
  const former = { id: siteId(root), name: '', root, url: 'http://127.0.0.1:4321/', port: 4321, addedAt: 'long ago' }
  await service.registry.persist(former)
  const [fingerprint, installationFingerprint] = ['0'.repeat(64), '1'.repeat(64)]
  // These made-up digests belong to whatever lay at this path before. The new site must not count
  // as pending because of them.
  await service.packages.records.write(root, { version: 1, fingerprint, pending: false, installationFingerprint })
  // Creation counts as done once files, packages and styles are there, even if the site then fails
  // to start.
  expect(await create()).toMatchObject({ status: 'created', site: { root, runtime: { status: 'failed' } } })
  // One entry with a new time: the former site at this path is replaced, not listed beside the new
  // one.
  expect((await service.list()).map((site) => [site.root, site.addedAt === former.addedAt])).toEqual([[root, false]])
  expect(await service.dependenciesPending(root)).toBe(false)
  expect(json('planning/site.config.json')).toMatchObject({
    domain: 'localhost',
    company_slug: 'local-preview',
    tenant_id: 'acme',
    api_key: 'a"key',
    features: { member_center: false, quotation_records: false, personal_center: false, cart: true },
  })
  expect(json('planning/desktop-init.json')).toEqual({
    schemaVersion: 1,
    status: 'scaffold-complete',
    packageVersion: '1',
    manifestVersion: '2',
    toolVersion: '3',
    templateDigest: 'digest',
    localPreviewPlaceholders: ['domain', 'company_slug'],
  })
  expect(json('package.json')).toMatchObject({ name: '小店', packageManager: 'npm@11.17.0' })
  expect(json('package-lock.json')).toMatchObject({ name: '小店', packages: { '': { name: '小店' } } })
  expect(text('src/pages/index.astro')).toContain('const title = "小店"')
  expect(readdirSync(root).filter((name) => name.endsWith('.tmpdir'))).toEqual([])

  const styles = text('src/styles/tokens.css')
  // Adding the project again makes a missing stylesheet anew with the same text, but a file that
  // is there stays, even if it only says `mine`.
  rmSync(path.join(root, 'src/styles/tokens.css'))
  expect(await service.add(root)).toMatchObject({ issues: [] })
  expect(text('src/styles/tokens.css')).toBe(styles)
  writeFiles(root, { 'src/styles/tokens.css': 'mine' })
  expect(await service.add(root)).toMatchObject({ issues: [] })
  expect(text('src/styles/tokens.css')).toBe('mine')
  // A record that exists but lacks its fields is refused. Taking the project for somebody else's
  // would hide the damage.
  writeFiles(root, { 'planning/desktop-init.json': {} })
  const invalid = new LocalSiteInstallError('客户端项目初始化记录无效，已保留项目文件')
  await expect(service.add(root)).rejects.toStrictEqual(invalid)
})

const OUTDATED = '建站技能包未应用所选初始化配置，请在“插件 → 技能包”中更新 vlq-site-toolkit 后重试。'
/**
 * Program text for the fake toolkit, which supplies `fs` and `site`. It changes the config after
 * the template has been written, as if the toolkit had ignored a setting.
 */
const config = (edit: string) => `
  const file = site + '/planning/site.config.json'
  const config = JSON.parse(fs.readFileSync(file, 'utf8'))
  ${edit}
  fs.writeFileSync(file, JSON.stringify(config))`

// The size is one byte over the limit: 2 ** 25 + 1 is 33,554,433, against 32 * 1024 * 1024 =
// 33,554,432. A `cart` of 0 fails because the user chose 1, for which the template may answer 1 or
// true.
test.each([
  ['has a link', `fs.symlinkSync('/', site + '/link')`, '模板包含链接或已改变的路径'],
  ['has a file that is too large', `fs.truncateSync(site + '/package.json', 2 ** 25 + 1)`, '模板文件类型或大小无效'],
  ['has no whole lock file', `fs.writeFileSync(site + '/package-lock.json', '{}')`, '官方模板的 npm 锁文件缺少根项目'],
  ['knows no settings', `throw new Error("Unknown option '--settings'")`, OUTDATED],
  ['leaves out the key', config(`config.api_key = ''`), OUTDATED],
  ['leaves out a feature', config('config.features.cart = 0'), OUTDATED],
])('a template that %s makes no site, and leaves nothing behind', async (_name, program, message) => {
  const { directory, create } = await testCreation({ toolkit: testToolkit(program) })
  expect(await create()).toEqual({ status: 'create-failed', message, retryable: true })
  // The project's own folder must go too, not just the stage inside it.
  expect(readdirSync(directory)).toEqual([])
})

test.each([
  'npm@11.17.0',
  // Which the application doesn't manage.
  'yarn@1.22.22',
])("somebody else's project runs its own script only once the user has agreed: %s", async (packageManager) => {
  const { service, root, create, text } = await testCreation()
  await create()
  // It comes into the place of one that was made here.
  await service.remove(siteId(root))
  const made = `${root} 2026`
  renameSync(root, made)
  const theirs = root
  cpSync(made, theirs, { recursive: true, verbatimSymlinks: true })
  rmSync(path.join(theirs, '.vlq-install'), { recursive: true, force: true })
  // Without this stylesheet there is something to build, so the project's script has a reason to
  // run.
  rmSync(path.join(theirs, 'src/styles/tokens.css'))
  // The script leaves a mark instead of styles: the mark shows that it ran, and the missing styles
  // make the install fail.
  writeFiles(theirs, {
    'package.json': { ...JSON.parse(text('package.json')), packageManager },
    'scripts/build-tokens.mjs': "import fs from 'node:fs'\nfs.writeFileSync('ran', '')",
  })
  const { site, setup } = await service.add(theirs)
  // Adding only asks: there is no site yet, just a token and the notice that a script would run.
  expect([site, setup?.runsScript, existsSync(path.join(theirs, 'ran'))]).toEqual([undefined, true, false])
  // Handing back the token is the consent. The script runs now, and the install fails as no styles
  // come of it.
  await expect(service.installDependencies(setup!.token)).rejects.toThrow('模板基础样式生成不完整')
  expect(existsSync(path.join(theirs, 'ran'))).toBe(true)
})

// The program's working directory is the project folder, not the stage, so its `package.json` lies
// where the manifest is to go. That file is moved last, so everything moved before it has to be
// taken back.
test('what somebody puts into the folder of a new site stays, and nothing of the site comes beside it', async () => {
  const { root, create, text } = await testCreation({
    toolkit: testToolkit(`fs.writeFileSync('package.json', 'mine')`),
  })
  expect(await create()).toMatchObject({ status: 'create-failed', retryable: false, root })
  expect(readdirSync(root)).toEqual(['package.json'])
  expect(text('package.json')).toBe('mine')
})

test('without settings, whatever the template has is taken', async () => {
  const { create, text } = await testCreation({
    toolkit: testToolkit(config(`config.domain = 'shop'; delete config.features`)),
  })
  expect(await create({ ...DEFAULT_SITE_PROJECT_SETTINGS, CART: 0 } as never)).toMatchObject({ status: 'created' })
  expect(JSON.parse(text('planning/desktop-init.json')).localPreviewPlaceholders).toEqual(['company_slug'])
})

test('a failure never shows the key of its user', async () => {
  // The settings are the last argument. The key is printed plainly and then as JSON, where its
  // quote is escaped; both forms must be hidden.
  const program = `
    const { api_key } = JSON.parse(process.argv.at(-1))
    console.error('refused', api_key, JSON.stringify({ key: [api_key] }))
    process.exit(1)`
  const { create } = await testCreation({ toolkit: testToolkit(program) })
  const message = expect.stringContaining('refused [已隐藏密钥] {"key":["[已隐藏密钥]"]}')
  expect(await create()).toEqual({ status: 'create-failed', message, retryable: true })
})

test.each([
  ['that fails', 'ENOSPC', 1],
  ['whose packages npm could not write to the end', 'npm warn tar TAR_ENTRY_ERROR ENOSPC: no space left on device', 0],
])('an install %s is made again over the same files', async (_name, output, exitCode) => {
  // The mark lies beside the npm program, so only the first `ci` fails and the next one goes
  // through. The second case ends with exit code 0: its output alone must give the failure away.
  const npmProgram = `
    const mark = __dirname + '/failed'
    if (process.argv[2] === 'ci' && !require('node:fs').existsSync(mark)) {
      require('node:fs').writeFileSync(mark, '')
      console.error('${output}')
      process.exit(${exitCode})
    }
    ${NPM}`
  const { root, create } = await testCreation({ npmProgram })
  const message = '项目文件已保留，安装或样式生成未完成：磁盘空间不足，请释放保存位置的空间后重试。'
  expect(await create()).toEqual({ status: 'create-failed', message, retryable: true, root })
  expect(await create()).toMatchObject({ status: 'created' })
})

test('a site is only made for somebody who has chosen an organisation', async () => {
  // A `tenant-selection` without `switch` doesn't count as signed in, even though a tenant is
  // still named.
  const { directory, create } = await testCreation({ auth: { ...AUTH, status: 'tenant-selection' } })
  const message = '无法获取当前企业信息，请登录并选择企业后重试初始化。'
  expect(await create()).toEqual({ status: 'create-failed', message, retryable: true })
  expect(readdirSync(directory)).toEqual([])
})
