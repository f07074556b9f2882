import { existsSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { testFolder } from '../../common/test-folder.ts'
import { EditorUpdateError, EditorUpdateProcessAliveError, LocalSiteInstallError } from '../errors.ts'
import { isHalfInstalled } from './half-install.ts'
import type { LocalSiteProcessManagerOptions } from './processes.ts'
import { testBootstrap, testNpm, testSiteManager, uncertainSubprocess } from './test-processes.ts'

/** A manager whose pnpm is this program, and an empty project. */
async function withPnpm(program: string, options: Partial<LocalSiteProcessManagerOptions> = {}) {
  const root = testFolder({ 'pnpm.cjs': program })
  const ensureEditorConfig = vi.fn(async () => undefined)
  const bootstrap = testBootstrap(path.join(root, 'pnpm.cjs'))
  const manager = await testSiteManager({ bootstrap, ensureEditorConfig, ...options })
  return { root, manager, ensureEditorConfig, bootstrap }
}

const HANGS = `console.log('Progress: resolved 9, reused 5, downloaded 4, added 0'); setInterval(() => {}, 1000)`
const limits = (more = {}) => ({ signal: new AbortController().signal, timeoutMs: 60_000, ...more })

test('an install tells how far it is, is shared by the same request, and ends with the configuration', async () => {
  const { root, manager, ensureEditorConfig } = await withPnpm(`
    console.log('Progress: resolved 1, reused 0, downloaded 0, added 0\\n' +
      'Progress: resolved 9, reused 5, downloaded 4, added 0')
    setInterval(() => require('node:fs').existsSync('told') && process.exit(), 10)`)
  const onProgress = vi.fn(() => writeFileSync(path.join(root, 'told'), ''))
  ensureEditorConfig.mockRejectedValueOnce(new Error('no configuration'))
  const options = limits({ onProgress })
  const installs = [manager.installDependencies(root, 'project', options)]
  installs.push(manager.installDependencies(root, 'project', options))
  const other = manager.installDependencies(root, 'project', { ...options })
  await expect(other).rejects.toThrow('此项目正在进行另一项依赖安装，请等待完成后重试。')
  await Promise.all(installs)
  expect(onProgress).toHaveBeenCalledWith('已解析 9 个依赖 · 已下载 4 个 · 已复用 5 个')
  expect(ensureEditorConfig.mock.calls).toEqual([[root]])
})

test.each([
  ['ENOSPC, ETIMEDOUT', '磁盘空间不足，请释放保存位置的空间后重试。'],
  ['ETIMEDOUT, then EPERM', '无法写入项目文件，请检查文件夹权限或安全软件后重试。'],
  ['CERT_HAS_EXPIRED', '依赖下载失败，请检查网络、代理或证书设置后重试。'],
  [
    'ETARGET No matching version found for astro@^99.0.0.',
    'The package astro@^99.0.0 cannot be found. Please correct its name or version in package.json.',
  ],
  [
    'ERR_PNPM_FETCH_404\\n\\n@shop/none is not in the npm registry, or',
    'The package @shop/none cannot be found. Please correct its name or version in package.json.',
  ],
  ['oops', '安装环境失败，请检查网络、包管理器配置和文件夹权限后重试。'],
])('a failed install names what can be done: %s', async (output, message) => {
  const { root, manager, ensureEditorConfig } = await withPnpm(`console.error('${output}'); process.exitCode = 2`)
  await expect(manager.installDependencies(root, 'project', limits())).rejects.toThrow(
    new LocalSiteInstallError(message),
  )
  await expect(manager.installDependencies(root, 'project')).rejects.toThrow('install failed with code 2')
  expect(ensureEditorConfig).not.toHaveBeenCalled()
})

test('packages that npm could not write to the end, as the disk was full, are installed anew', async () => {
  const npmRuntime = testNpm(`console.error('npm warn tar TAR_ENTRY_ERROR ENOSPC: no space left on device, write')`)
  const { root, manager } = await withPnpm('', { npmRuntime })
  writeFileSync(path.join(root, 'package-lock.json'), '{}')
  await expect(manager.installDependencies(root, 'project', limits())).rejects.toThrow('磁盘空间不足')
  expect(await isHalfInstalled(root)).toBe(true)
  await expect(manager.runEditorUpdateCommand('npm', root, ['ci'], limits().signal)).rejects.toThrow('磁盘空间不足')
})

test('an install writes nothing through a link that the project brings along', async () => {
  const { root, manager } = await withPnpm('')
  const elsewhere = testFolder({})
  symlinkSync(elsewhere, path.join(root, '.vlq-install'))
  await manager.installDependencies(root, 'project')
  expect(readdirSync(elsewhere)).toEqual([])
})

test('an install ends with its time, its caller or the application, and each is told apart', async () => {
  const { root, manager } = await withPnpm(HANGS)
  const late = manager.installDependencies(root, 'project', limits({ timeoutMs: 50 }))
  await expect(late).rejects.toThrow('安装环境超时，已停止下载。请检查网络或代理后重试，已下载的内容会尽量复用。')

  const caller = new AbortController()
  const given = manager.installDependencies(
    root,
    'project',
    limits({ signal: caller.signal, onProgress: () => caller.abort(new Error('enough')) }),
  )
  await expect(given).rejects.toThrow('enough')
  await expect(manager.installDependencies(root, 'project', limits({ signal: caller.signal }))).rejects.toThrow(
    'enough',
  )

  const closing = [manager.installDependencies(root, 'project', limits()).catch((error: Error) => error.message)]
  await manager.stopAll()
  expect(await Promise.all(closing)).toEqual(['安装已停止，项目文件已保留。'])
})

test('a package that the user has not yet allowed to be built does not end an install', async () => {
  const root = testFolder({
    'package.json': { dependencies: { native: 'file:native' } },
    'native/package.json': { name: 'native', version: '1.0.0', scripts: { install: 'node build.js' } },
  })
  const manager = await testSiteManager()
  const settings = path.join(root, 'pnpm-workspace.yaml')
  // The second time they are there, as an earlier version has left them.
  for (const left of [undefined, 'allowBuilds:\n  native: set this to true or false\n']) {
    if (left) writeFileSync(settings, left)
    await manager.installDependencies(root, 'project', limits())
    expect([existsSync(path.join(root, 'node_modules/native')), existsSync(settings)]).toEqual([true, false])
  }
  writeFileSync(settings, 'allowBuilds:\n  native: false\n')
  await manager.installDependencies(root, 'project', limits())
  expect(readFileSync(settings, 'utf8')).toBe('allowBuilds:\n  native: false\n')
})

test.each(['UNEXPECTED_STORE', 'PUBLIC_HOIST_PATTERN_DIFF'])(
  'the editor is added to packages of another pnpm or store, too: %s',
  async (reason) => {
    const { root, manager } = await withPnpm(`
    const fs = require('node:fs')
    const [command] = process.argv.slice(2)
    fs.appendFileSync('commands', command + ' ')
    const isWhole = process.env.pnpm_config_optimistic_repeat_install === 'false'
    if (command === 'install') isWhole && fs.writeFileSync('taken-over', '')
    else if (!fs.existsSync('taken-over')) {
      console.log('[ERR_PNPM_${reason}] Run "pnpm install"')
      process.exitCode = 1
    }`)
    await manager.installDependencies(root, 'visual-editor', limits())
    expect(readFileSync(path.join(root, 'commands'), 'utf8')).toBe('add install add ')
  },
)

test('commands of an update run alone and unattended, and a failure says whether something still runs', async () => {
  const { root, manager, bootstrap } = await withPnpm(`
    require('node:fs').writeFileSync('told', JSON.stringify([process.env.CI, ...process.argv.slice(2)]))
    process.exitCode = Number(process.argv[2])`)
  const { signal } = limits()
  await manager.runEditorUpdateCommand('pnpm', root, ['0'], signal)
  const state = (name: string) => path.join(bootstrap.homeDir, name)
  expect(JSON.parse(readFileSync(path.join(root, 'told'), 'utf8'))).toEqual([
    'true',
    '0',
    '--store-dir',
    state('editor-update-pnpm-store'),
    `--config.cache-dir=${state('editor-update-pnpm-cache')}`,
  ])
  const failure = new EditorUpdateError('pnpm 更新失败，请检查网络、Node/peer 兼容性及项目配置。')
  await expect(manager.runEditorUpdateCommand('pnpm', root, ['1'], signal)).rejects.toThrow(failure)
  await expect(manager.runEditorUpdateCommand('npm', root, ['1'], signal)).rejects.toThrow('内置 npm 运行时不可用')
  const aborted = AbortSignal.abort(new Error('enough'))
  await expect(manager.runEditorUpdateCommand('pnpm', root, ['0'], aborted)).rejects.toThrow('enough')
  await manager.stopAll()
  await expect(manager.runEditorUpdateCommand('pnpm', root, ['0'], signal)).rejects.toThrow(
    '客户端正在关闭，更新已停止。',
  )
})

test.each(['npm', 'pnpm'] as const)('what %s has left running is told by its class', async (kind) => {
  const subprocess = await uncertainSubprocess()
  const { root, manager } = await withPnpm('', { subprocess, npmRuntime: testNpm('') })
  const run = manager.runEditorUpdateCommand(kind, root, ['install'], limits().signal)
  await expect(run).rejects.toBeInstanceOf(EditorUpdateProcessAliveError)
})
