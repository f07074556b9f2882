/*
 * Exercises the creation of projects, from the choice of a folder to the end of the application,
 * in real temporary folders. `testCreator` builds a creator whose last step is a mock, chooses one
 * folder and hands out `begin` and `settled`, which share its token. A test starts an attempt with
 * `begin`, which answers early, and then polls with `settled` for the result. By replacing
 * `finish` a test can hold a creation open, let it fail or let it wait for its cancellation, and
 * the folder on disk shows what was left.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, symlinkSync, utimesSync } from 'node:fs'
import path from 'node:path'
import { DEFAULT_SITE_PROJECT_SETTINGS, type SiteProjectSettings } from 'kvr-plugin-velquarin-provider/contracts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { posixTest } from '../../../../tests/posix-test.ts'
import { testFolder, writeFiles } from '../../../common/test-folder.ts'
import { LocalSiteInstallError } from '../../errors.ts'
import { LocalSiteProjectCreator } from './creator.ts'
import type { ProjectCreationResult, ProjectCreationSteps } from './steps.ts'

const SETTINGS: SiteProjectSettings = DEFAULT_SITE_PROJECT_SETTINGS

/** A creator of starters, and the folder that its user has chosen. `finish` stands for the install and the start. */
async function testCreator(more: Partial<ProjectCreationSteps> = {}) {
  const finish = vi.fn<ProjectCreationSteps['finish']>(async (root) => ({ root }) as never)
  const steps = { finish, setup: () => undefined, starterEditorVersion: async () => '1.2.3', ...more }
  const allow = async (directory: string) => path.basename(directory) !== 'forbidden'
  const creator = new LocalSiteProjectCreator(steps.finish, allow, steps.setup, steps.starterEditorVersion)
  const directory = testFolder()
  const { token } = (await creator.chooseDirectory(directory))!
  const begin = (attempt: string, name = 'shop', settings = SETTINGS, owner?: string) =>
    creator.begin(token, name, attempt, settings, owner)
  // A failed expectation makes `waitFor` try again, so this returns the first answer that isn't
  // `creating`. `project-pending` would count as one, so await `begin` before calling it.
  const settled = async (attempt: string): Promise<ProjectCreationResult> =>
    await vi.waitFor(() => {
      const result = creator.status(token, attempt)
      expect(result.status).not.toBe('creating')
      return result
    })
  const root = path.join(directory, 'shop')
  return { creator, directory, token, root, finish, begin, settled }
}

const refused = (message: string, more: object = {}) => ({
  status: 'create-failed',
  message,
  retryable: false,
  ...more,
})

posixTest('a creation answers at once, tells how far it is, and is never made twice', async () => {
  // Holds the creation open in its last step, so that the calls in between meet one that runs.
  const install = Promise.withResolvers<void>()
  const { creator, token, root, finish, begin, settled } = await testCreator()
  finish.mockImplementation(async (site, { progress }) => {
    progress('dependencies', 'half')
    await install.promise
    return { root: site } as never
  })
  expect(await begin('one')).toMatchObject({ status: 'creating', stage: 'files' })
  const half = { root, stage: 'dependencies', detail: 'half' }
  await vi.waitFor(() => expect(creator.status(token, 'one')).toMatchObject(half))
  // The same id with the same name and settings starts nothing; it reads the progress that has
  // been made since.
  expect(await begin('one')).toMatchObject({ stage: 'dependencies' })
  expect(creator.status(token, 'unknown')).toEqual({ status: 'project-pending' })
  const busy = refused('这个项目正在初始化，请等待当前操作完成。')
  expect(await begin('two')).toEqual(busy)
  expect(await begin('one', 'other')).toEqual(refused('本次创建的项目名称不能更改，请重新发起创建。'))
  expect(await begin('one', 'shop', { ...SETTINGS, CART: 1 })).toEqual(
    refused('本次创建的初始化配置不能更改，请重新发起创建。'),
  )

  install.resolve()
  const created = { status: 'created', site: { root } }
  expect(await settled('one')).toEqual(created)
  // The refusal was stored under the id `two`, so it is repeated although nothing runs any more.
  // The new id `three` joins the creation that has succeeded, and `finish` is still called once.
  expect(await begin('two')).toEqual(busy)
  expect(await begin('three')).toEqual(created)
  expect(finish).toHaveBeenCalledOnce()
  expect(readdirSync(root, { recursive: true }).sort()).toEqual(
    ['.gitignore', 'astro.config.mjs', 'package.json', 'pnpm-workspace.yaml', 'src', 'src/pages', 'tsconfig.json']
      .concat('src/pages/index.astro')
      .sort(),
  )
  const { name, dependencies } = JSON.parse(readFileSync(path.join(root, 'package.json'), 'utf8'))
  expect(name).toMatch(/^website-[0-9a-f]{10}$/)
  expect(dependencies).toEqual({ astro: '^7.0.0', '@velquarin/astro-visual-editor': '1.2.3' })
})

test('no site is made where its dev server could not run, and the sentence names what is wrong', async () => {
  const { creator, directory, begin } = await testCreator()
  // This refusal comes from `begin` itself, without polling, since the name is checked before any
  // work on the disk starts.
  expect(await begin('a', 'C# course')).toEqual(refused('项目名称不能包含“#”：网站无法在这样的文件夹中运行。'))
  // Windows has no folder with a question mark.
  const folders = process.platform === 'win32' ? ['C#'] : ['C#', 'what?']
  for (const name of folders) {
    const folder = path.join(directory, name)
    mkdirSync(folder)
    const { token } = (await creator.chooseDirectory(folder))!
    const inFolder = await creator.begin(token, 'shop', 'b', SETTINGS)
    // The sign in the message is the last one of the folder's name: `#` for `C#`, `?` for `what?`.
    expect(inFolder).toEqual(refused(expect.stringContaining(`${folder}”的路径包含“${name.at(-1)}”`)))
  }
  expect(readdirSync(directory, { recursive: true })).toEqual(folders)
})

test('a failed creation goes on over the files that it has written, as long as nobody has touched them', async () => {
  const { directory, root, finish, begin, settled } = await testCreator()
  // The message of a `LocalSiteInstallError` reaches the user, while that of a plain `Error` gives
  // way to a general sentence.
  finish.mockRejectedValueOnce(new LocalSiteInstallError('磁盘已满'))
  finish.mockRejectedValueOnce(new Error('an internal text'))
  await begin('one')
  expect(await settled('one')).toEqual(refused('磁盘已满', { retryable: true, root }))
  await begin('two')
  const unknown = '项目文件已保留，但初始化未完成。请检查网络和文件夹权限后重试；也可以稍后通过“添加本地项目”继续。'
  expect(await settled('two')).toEqual(refused(unknown, { retryable: true, root }))

  // Both failures have left a root, so the offer stays bound to the name and the settings of its
  // first attempt.
  expect(await begin('three', 'other')).toEqual(refused('这个保存位置已用于另一个项目，请重新选择文件夹。'))
  expect(await begin('four', 'shop', { ...SETTINGS, API_KEY: 'key' })).toEqual(
    refused('项目已按原配置开始初始化，请保留原配置重试；如需更改配置，请新建项目。'),
  )
  const page = path.join(root, 'src/pages/index.astro')
  const moved = path.join(directory, 'moved')
  const modified = refused('项目文件已被修改，请通过“添加本地项目”继续，现有内容不会被覆盖。', { root })
  renameSync(page, moved)
  // The link leads to the very same content, yet the page counts as modified, because it is no
  // longer the file that was written.
  symlinkSync(moved, page)
  await begin('five')
  expect(await settled('five')).toEqual(modified)
  // Removes the link alone. The original page stays at `moved` and returns to its place before the
  // last attempt.
  rmSync(page)
  writeFiles(root, { 'src/pages/index.astro': 'mine' })
  await begin('six')
  expect(await settled('six')).toEqual(modified)
  expect(readFileSync(page, 'utf8')).toBe('mine')

  renameSync(moved, page)
  await begin('seven')
  expect(await settled('seven')).toEqual({ status: 'created', site: { root } })
})

test('a creation that has left nothing may begin anew as another project, also of another account', async () => {
  // Read anew by each call of `captureIdentity`, so a new value plays a switch of account.
  let tenantId = 'one'
  const setup = {
    captureIdentity: () => ({ tenantId, ownerKey: tenantId }),
    scaffold: vi.fn(async () => new Map<string, string>()),
    prepare: async () => undefined,
  }
  setup.scaffold.mockRejectedValueOnce(new LocalSiteInstallError('模板无法读取'))
  const { directory, begin, settled } = await testCreator({ setup: () => setup })
  await begin('a', 'shop', SETTINGS, 'one')
  expect(await settled('a')).toEqual(refused('模板无法读取', { retryable: true }))
  // With nothing left on disk the offer forgets its project, which is why `c` may bring another
  // name, other settings and another account.
  expect(readdirSync(directory)).toEqual([])

  tenantId = 'two'
  const otherOwner = '账号或组织已切换，请切回创建项目时的账号和组织后重试。'
  await begin('b', 'shop', SETTINGS, 'one')
  // `b` is begun for `one` while `two` is signed in. The offer has no project to compare with, so
  // the refusal comes out of the creation itself and may be retried. `d` is refused at once, since
  // the project of `c` belongs to `two`.
  expect(await settled('b')).toEqual(refused(otherOwner, { retryable: true }))
  await begin('c', 'other', { ...SETTINGS, CART: 1 }, 'two')
  expect(await settled('c')).toMatchObject({ status: 'created' })
  expect(await begin('d', 'other', { ...SETTINGS, CART: 1 }, 'one')).toEqual(refused(otherOwner))
})

test('what is there already is not touched, but for what a creation has left that died', async () => {
  const { directory, root, begin, settled } = await testCreator()
  mkdirSync(root)
  await begin('one')
  expect(await settled('one')).toEqual(
    refused('保存位置中已有同名文件或文件夹，请更换项目名称；已有项目可通过“添加本地项目”打开。'),
  )
  expect(readdirSync(root)).toEqual([])
  // Stands for what an interrupted creation leaves. `shop` and `died` get the same content, and
  // the time set on `died` below is what sets them apart.
  const stage = `.vlq-init-${randomUUID()}.tmpdir`
  writeFiles(directory, { [`shop/${stage}/package.json`]: '{}', [`died/${stage}/package.json`]: '{}' })
  await begin('at work')
  expect(await settled('at work')).toMatchObject({ status: 'create-failed' })
  expect(readdirSync(root)).toEqual([stage])
  // Dates the folder to 1970, so that its remains count as those of a dead creation. The fresh
  // ones in `shop` might still be in use and are kept.
  utimesSync(path.join(directory, 'died'), 0, 0)
  await begin('after a crash', 'died')
  expect(await settled('after a crash')).toMatchObject({ status: 'created' })
  expect(readdirSync(path.join(directory, 'died'))).not.toContain(stage)
})

test('only a folder that may be used is offered, for a name that a folder can have', async () => {
  const { creator, directory, begin, settled } = await testCreator()
  expect(await begin('two', 'a/b')).toMatchObject({ status: 'create-failed', retryable: false })

  mkdirSync(path.join(directory, 'forbidden'))
  expect(await creator.chooseDirectory(path.join(directory, 'forbidden'))).toBeUndefined()
  await expect(creator.chooseDirectory('relative')).rejects.toThrow('项目保存位置必须是本机绝对路径')

  // Puts a link in the place of the folder after it was chosen. The token alone isn't enough then:
  // the creation is refused, and nothing is written through the link.
  renameSync(directory, `${directory}-moved`)
  onTestFinished(() => rmSync(`${directory}-moved`, { recursive: true, force: true }))
  symlinkSync(`${directory}-moved`, directory)
  await begin('three', 'other')
  expect(await settled('three')).toEqual(refused('无法创建项目文件夹，请检查保存位置和写入权限。'))
  expect(existsSync(path.join(directory, 'other'))).toBe(false)
})

test('a cancelled creation ends, keeps its files and may go on', async () => {
  const { creator, token, root, finish, begin, settled } = await testCreator()
  const reached = Promise.withResolvers<void>()
  finish.mockImplementationOnce(async (_root, { signal, progress }) => {
    reached.resolve()
    // Waits for the cancellation. The progress reported after it is ignored, and the error `ended`
    // is told as a cancellation, not as a failure.
    await new Promise((resolve) => signal.addEventListener('abort', resolve))
    progress('starting')
    throw new Error('ended')
  })
  const early = { reason: 'cancelled', message: '本次创建已停止，已生成的文件会保留。' }
  // No attempt of this id has come yet. The cancellation is remembered, so the `begin` below gets
  // it as its answer and starts nothing.
  expect(creator.cancel(token, 'early')).toMatchObject({ ...early, retryable: false })
  expect(await begin('early')).toMatchObject(early)
  await begin('one')
  await reached.promise
  // An unknown id doesn't stop the creation that runs. The answer is retryable here because files
  // have been written by now.
  expect(creator.cancel(token, 'other')).toMatchObject({ ...early, retryable: true, root })
  const detail = '正在停止当前操作，项目文件会保留。'
  expect(creator.cancel(token, 'one')).toMatchObject({ stage: 'cancelling', detail, root })
  const kept = '创建已停止，项目文件已保留。可以继续初始化，也可以稍后通过“添加本地项目”打开。'
  expect(await settled('one')).toEqual(refused(kept, { reason: 'cancelled', retryable: true, root }))
  await begin('two')
  expect(await settled('two')).toMatchObject({ status: 'created' })
})

test('a chosen folder is kept for half an hour, and for as long as something happens there', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const pass = (minutes: number) => vi.setSystemTime(Date.now() + minutes * 60_000)
  const install = Promise.withResolvers<void>()
  const { creator, directory, token, finish, begin, settled } = await testCreator()
  finish.mockImplementationOnce(async () => {
    await install.promise
    throw new Error('failed')
  })
  // A second token for the same folder, on which nothing happens. It has expired after 31 minutes,
  // while the one with a running creation has not.
  const { token: idle } = (await creator.chooseDirectory(directory))!
  await begin('one')
  pass(31)
  const gone = '保存位置已失效，请重新选择文件夹。'
  expect(await creator.begin(idle, 'other', 'one', SETTINGS)).toEqual(refused(gone))
  expect(creator.status(token, 'one')).toMatchObject({ status: 'creating' })
  install.resolve()
  await settled('one')
  // 60 minutes have passed since the choice, but 29 since the failure, and the half hour counts
  // from there.
  pass(29)
  await begin('two')
  expect(await settled('two')).toMatchObject({ status: 'created' })

  const later = []
  // The idle token has expired and goes at the first choice. The used one and 31 new ones then
  // make 32, so the last choice pushes out the oldest, which is `token`.
  for (let count = 0; count < 32; count++) later.push((await creator.chooseDirectory(directory))!.token)
  expect(creator.status(token, 'two')).toMatchObject({ message: expect.stringContaining('创建状态已失效') })
  expect(creator.status(later[0]!, 'one')).toEqual({ status: 'project-pending' })

  // Without an attempt id, an offer that was not used yet is given up, and a later `create` gets
  // the same answer.
  creator.cancel(later[0]!)
  const cancelled = refused('创建已停止，请重新选择保存位置后再创建。', { reason: 'cancelled' })
  expect(await creator.create(later[0]!, 'other', SETTINGS)).toEqual(cancelled)
})

test('the end of the application ends every creation', async () => {
  const { creator, directory, token, finish, begin } = await testCreator()
  finish.mockImplementation(async (_root, { signal }) => {
    await new Promise((resolve) => signal.addEventListener('abort', resolve))
    throw signal.reason
  })
  await begin('one')
  await vi.waitFor(() => expect(finish).toHaveBeenCalled())
  await creator.close()
  // `close` has waited for the operation, so the result can be read without polling.
  expect(creator.status(token, 'one')).toMatchObject({ reason: 'cancelled' })
  expect(await begin('two')).toEqual(refused('项目创建服务已关闭，请重新打开客户端。'))
  await expect(creator.chooseDirectory(directory)).rejects.toThrow('项目创建服务已关闭')
})
