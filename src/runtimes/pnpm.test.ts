/*
 * Exercises the desktop pnpm service through real child processes and a real profile in a
 * temporary folder. Each host is built by start, which installs the command runtime, provides the
 * bootstrap and loads the plugin; small scripts that report their arguments or change the profile
 * mostly take the place of pnpm and the kvr command. The tests compare the profile's files and the
 * install log before and after an operation. They cover successful, failed, cancelled and
 * interrupted installs, refused arguments, and the handover between two generations.
 */
import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { initProfile } from '@kestrove-ai/kvr-app-boot'
import { LocalSubprocessRuntime } from '@kestrove-ai/kvr-subprocess-local'
import { Context } from '@kestrove-ai/ravlin'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { posixTest } from '../../tests/posix-test.ts'
import { packageFile } from '../common/package-paths.ts'
import { testFolder, writeFiles } from '../common/test-folder.ts'
import { DesktopInstallRecoveryStore } from '../profiles/backups/protected-install.ts'
import { packagedDependencyPath } from '../profiles/packages/archive-paths.ts'
import { installDesktopPnpmRuntime } from './command-runtime.ts'
import * as plugin from './pnpm.ts'
import type { DesktopPnpmBootstrap } from './pnpm-bootstrap.ts'

// Stubbed variables belong to the process, so without this they would leak into the tests that
// follow.
afterEach(() => vi.unstubAllEnvs())

/** Tells what it was started with. */
const TELL = `console.log(JSON.stringify({
  args: process.argv.slice(2), cwd: process.cwd(), node: process.env.NODE, ci: process.env.CI, home: process.env.KVR_HOME,
}))`
/** Changes the profile's files, says so, and then does as its last option says. */
const CHANGE = `import fs from 'node:fs'
const dir = process.env.KVR_HOME + '/profiles/work/'
fs.writeFileSync(dir + 'package.json', '{}')
fs.writeFileSync(dir + 'pnpm-lock.yaml', 'new')
console.log('changed')
const option = process.argv.at(-2)
if (option.startsWith('--exit=')) process.exitCode = Number(option.slice(7))
else setInterval(() => {}, 1000)`

/** A host with the profile "work". */
async function start(changes: Partial<DesktopPnpmBootstrap> = {}, folder = testFolder()) {
  const home = path.join(folder, 'home')
  const dir = path.join(home, 'profiles/work')
  initProfile(dir, [])
  writeFiles(folder, { 'tell.mjs': TELL, 'change.mjs': CHANGE })
  const commands = {
    appExecutable: process.execPath,
    pnpmBinPath: path.join(folder, 'tell.mjs'),
    runtimeVersion: process.versions.node,
  }
  // A separate empty object, so the command runtime isn't handed the variables of the test process
  // here.
  const environment: NodeJS.ProcessEnv = {}
  const stateDir = path.join(folder, 'commands')
  const statePath = path.join(folder, 'plugin-install-recovery/state.json')
  const root = new Context()
  // Registered before anything is loaded, so a test that fails halfway still ends its commands and
  // closes the service.
  onTestFinished(() => root.fiber.dispose())
  // The pnpm plugin injects the subprocess service, so that has to be there before the plugin
  // loads.
  await root.plugin(LocalSubprocessRuntime)
  root.provide('desktopPnpmBootstrap', {
    ...commands,
    ...installDesktopPnpmRuntime({ ...commands, platform: process.platform, stateDir, environment }),
    activeProfileName: 'work',
    activeProfileDir: dir,
    homeDir: home,
    kvrBootstrapPath: path.join(folder, 'tell.mjs'),
    installRecoveryStatePath: statePath,
    generationId: 'generation-1',
    externalMarketInstallEnabled: false,
    ...changes,
  })
  await root.plugin(plugin)
  // Reads anew at each call. A missing file yields undefined, so a comparison also notices files
  // that were created or removed.
  const files = () =>
    ['package.json', 'pnpm-lock.yaml', 'pnpm-workspace.yaml'].map((name) => textOf(path.join(dir, name)))
  return { folder, dir, root, pnpm: root.desktopPnpm, files, statePath }
}

function textOf(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return undefined
  }
}

async function outputOf(operation: plugin.DesktopPnpmOperation) {
  // Both streams are drained while waiting for the end. A child whose pipe fills up would block,
  // and done would never settle.
  const [stdout, stderr, exit] = await Promise.all([
    operation.stdout.toArray(),
    operation.stderr.toArray(),
    operation.done,
  ])
  return { text: String(Buffer.concat(stdout)), errors: String(Buffer.concat(stderr)), exitCode: exit.exitCode }
}

const receipt = { packageName: 'demo', packageVersion: '1.0.0', receiptId: 'kvr-market:1' }

test('the shipped pnpm installs a plugin, which can be verified or taken back byte for byte', async () => {
  const folder = testFolder({
    'demo/package.json': { name: 'demo', version: '1.0.0', kvr: { bundle: { patch: 'patch.yml' } } },
    'demo/patch.yml': '[]',
  })
  // Keeps the data, cache and state of the real pnpm inside the test folder.
  for (const name of ['XDG_DATA_HOME', 'XDG_CACHE_HOME', 'XDG_STATE_HOME']) vi.stubEnv(name, path.join(folder, name))
  const pnpmBinPath = packagedDependencyPath(import.meta.url, 'pnpm/bin/pnpm.mjs')
  const kvrBootstrapPath = packageFile('src/runtimes/desktop-cli.program.ts')
  const { pnpm, files, statePath } = await start({ pnpmBinPath, kvrBootstrapPath }, folder)
  // Taken before the first install; both the failed install and the final rollback are measured
  // against it.
  const before = files()
  const marked = (...disabledBundles: string[]) => [{ profileName: 'work', disabledBundles }]
  writeFiles(folder, { 'startup-recovery/state.json': { version: 1, profiles: marked('demo', 'other') } })
  // The target takes the place of the version, so the command gets demo@file:/folder/demo as its
  // package.
  const install = async (target: string) =>
    outputOf(await pnpm.installPlugin({ invokingDir: folder, recovery: { ...receipt, packageVersion: target } }))

  // Nothing exists at this target, so pnpm fails. The profile must be back and the log cleared by
  // the time done settles.
  const failed = await install(`file:${folder}/missing`)
  expect(failed.exitCode, failed.text).toBe(1)
  expect(files()).toEqual(before)
  expect(await pnpm.canInstallPlugin()).toBe(true)

  const installed = await install(`file:${folder}/demo`)
  expect(installed.exitCode, installed.text + installed.errors).toBe(0)
  expect(JSON.parse(files()[0]!)).toMatchObject({ kvr: { profile: { bundles: ['demo'] } } })
  expect(JSON.parse(textOf(statePath)!).phase).toBe('awaiting-restart')
  // What a recovery has switched off loads again, as somebody wants it.
  expect(JSON.parse(textOf(path.join(folder, 'startup-recovery/state.json'))!).profiles).toEqual(marked('other'))
  // Nothing is running any more, but the log still holds the sealed install, and that alone blocks
  // the next one.
  expect(await pnpm.canInstallPlugin()).toBe(false)
  expect((await outputOf(pnpm.run(['list', '--json']))).text).toContain('"demo"')
  // A removal made while the install awaits its restart. The rollback below has to undo this
  // change along with the install.
  const removed = await outputOf(pnpm.run(['remove', 'demo']))
  expect(removed.exitCode, removed.text).toBe(0)
  expect(files()[0]).not.toContain('file:')

  // An unknown receipt answers false and leaves the pending install alone, so the right receipt
  // still works afterwards.
  expect(await pnpm.rollbackPluginInstall('kvr-market:2')).toBe(false)
  expect(await pnpm.rollbackPluginInstall(receipt.receiptId)).toBe(true)
  expect([files(), existsSync(statePath)]).toEqual([before, false])
})

test('pnpm runs in the profile and kvr plugin where the caller is, both with the commands of this start', async () => {
  const { folder, dir, root, pnpm } = await start({ externalMarketInstallEnabled: true })
  const { homeDir: home, nodeShimPath: node } = root.desktopPnpmBootstrap
  const told = async (operation: plugin.DesktopPnpmOperation) => JSON.parse((await outputOf(operation)).text)
  const common = { node, ci: 'true', home }
  // The config options are put between the command and its operand: rm x becomes rm, the options,
  // x.
  expect(await told(pnpm.run(['rm', 'x']))).toEqual({
    args: ['rm', '--config.minimumReleaseAge=0', expect.stringContaining('--config.globalPnpmfile='), 'x'],
    cwd: dir,
    ...common,
  })
  const prefix = ['plugin', '--profile', 'work']
  expect(await told(pnpm.runPlugin(['list'], folder))).toEqual({ args: [...prefix, 'list'], cwd: folder, ...common })
  // Prerelease and build parts still make an exact version, with or without a scope.
  for (const target of ['x@1.0.0', '@scope/name@1.2.3-rc.1+build']) {
    const { args } = await told(pnpm.runPlugin(['add', '--save-exact', target], folder))
    expect(args).toEqual([...prefix, 'add', '--save-exact', target])
  }
})

// Ranges, tags, missing versions and upper-case names all fail to name one exact package.
test.each([
  [[], 'arguments must not be empty'],
  [['add', 'a\0@1.0.0'], 'must not contain NUL'],
  [['add'], 'requires add with one exact npm package target'],
  [['add', 'a@1.0.0', 'b@1.0.0'], 'accepts exactly one npm package target and flag options'],
  [['add', 'name@^1.2.3'], 'requires an exact npm package target'],
  [['add', 'name@latest'], 'requires an exact npm package target'],
  [['add', '@scope/name'], 'requires an exact npm package target'],
  [['add', 'Name@1.0.0'], 'requires an exact npm package target'],
])('a market may not ask for %j', async (args, message) => {
  const { pnpm, folder } = await start({ externalMarketInstallEnabled: true })
  // The arguments are tested before anything is spawned, so the call itself throws and there is no
  // operation to wait for.
  expect(() => pnpm.runPlugin(args, folder)).toThrow(message)
})

test('without such a market, plugins are only added in a way that can be taken back', async () => {
  const { pnpm, folder, files } = await start()
  expect(() => pnpm.runPlugin(['add', 'x@1.0.0'], folder)).toThrow('must use the recoverable install boundary')
  expect(() => pnpm.runExternalMarketPluginInstall(['add', 'x@1.0.0'], folder)).toThrow(
    'is unavailable for the selected',
  )
  expect(() => pnpm.runPlugin(['list'], 'here')).toThrow('plugin invoking directory must be an absolute path')
  for (const args of [
    ['add', 'other@1.0.0'],
    ['add', 'word', 'demo@1.0.0'],
    ['remove', 'demo@1.0.0'],
  ]) {
    await expect(pnpm.runPluginInstall(args, folder, receipt)).rejects.toThrow('requires the exact receipt target')
  }
  const before = files()
  const { text } = await outputOf(await pnpm.runPluginInstall(['add', '-E', 'demo@1.0.0'], folder, receipt))
  expect(JSON.parse(text).args).toEqual(['plugin', '--profile', 'work', 'add', '-E', 'demo@1.0.0'])
  expect(files()).toEqual(before)

  // Sealed now, so no other install can begin until a start has verified it; other runs can.
  await expect(pnpm.installPlugin({ invokingDir: folder, recovery: receipt })).rejects.toThrow('transaction is pending')
  // A pending install blocks further installs but not an ordinary run, which ends normally here.
  await pnpm.run(['list']).done
})

posixTest('an install that fails, is cancelled or loses its host leaves the profile as it was', async () => {
  const folder = testFolder()
  const { pnpm, root, files, statePath } = await start({ kvrBootstrapPath: path.join(folder, 'change.mjs') }, folder)
  const before = files()
  const install = async (option: string, signal?: AbortSignal) => {
    const request = { pnpmOptions: [option], invokingDir: folder, recovery: receipt, signal }
    const starting = pnpm.installPlugin(request)
    // The install isn't awaited yet. Its place is taken before the first wait, so a second call is
    // refused even while the install is being prepared.
    expect(() => pnpm.run(['list'])).toThrow('another desktop pnpm operation is already running')
    const operation = await starting
    expect(() => pnpm.run(['list'])).toThrow('another desktop pnpm operation is already running')
    // The script prints only after both writes, so the first chunk proves that the profile has
    // been changed.
    for await (const _output of operation.stdout) break
    expect(files()).toEqual(['{}', 'new', before[2]])
    return operation
  }
  const isClear = () => !existsSync(statePath)

  // No extra wait is needed before comparing files, as done settles after the rollback.
  expect((await (await install('--exit=2')).done).exitCode).toBe(2)
  expect([files(), isClear()]).toEqual([before, true])

  // Any option without the --exit= prefix keeps the script alive on its timer, so it ends only
  // when terminated. Its exit code is then null, as a signal ended it.
  const cancelled = await install('--stay')
  cancelled.cancel()
  expect((await cancelled.done).exitCode).toBe(null)
  expect([files(), isClear()]).toEqual([before, true])

  const abort = new AbortController()
  const aborted = await install('--stay', abort.signal)
  abort.abort(new Error('enough'))
  await aborted.done
  expect([files(), isClear()]).toEqual([before, true])
  // A signal that is already aborted throws its own reason before a process is started.
  expect(() => pnpm.run(['list'], abort.signal)).toThrow('enough')

  await install('--stay')
  // Disposal terminates the child and waits for the active operation, so the rollback is complete
  // when it returns.
  await root.fiber.dispose()
  expect([files(), isClear()]).toEqual([before, true])
  expect(() => pnpm.run(['list'])).toThrow('desktop pnpm generation is closed')
})

test('a host that ends while an install is being prepared leaves no trace of it', async () => {
  const { pnpm, root, folder, statePath } = await start()
  const install = pnpm.installPlugin({ invokingDir: folder, recovery: receipt })
  // The expectation is attached before the disposal, so the rejection has a handler by the time it
  // happens.
  const outcome = expect(install).rejects.toThrow('generation is closed')
  await root.fiber.dispose()
  expect(existsSync(statePath)).toBe(false)
  await outcome
})

test('an install that an earlier start took back is told until the market has acknowledged it', async () => {
  const { pnpm, dir, folder } = await start()
  // Writes to the same log as the service, since both use this folder as user data, but under
  // generation-0 instead of generation-1.
  const earlier = new DesktopInstallRecoveryStore({
    userData: folder,
    profileName: 'work',
    profileDir: dir,
    generationId: 'generation-0',
  })
  const { transactionId } = await earlier.begin(receipt)
  await expect(pnpm.rollbackPluginInstall(receipt.receiptId)).rejects.toThrow('belongs to another generation')
  // The install is logged but not yet rolled back, so there is nothing for the market to
  // acknowledge.
  expect(await pnpm.recoveredInstallReceiptIds()).toEqual([])
  await earlier.restoreCurrentInstall(transactionId, 'interrupted-install')
  // Another receipt is ignored without an error, and the recovered one is still reported
  // afterwards.
  await pnpm.acknowledgeRecoveredInstall('kvr-market:2')
  expect(await pnpm.recoveredInstallReceiptIds()).toEqual([receipt.receiptId])
  await pnpm.acknowledgeRecoveredInstall(receipt.receiptId)
  expect(await pnpm.canInstallPlugin()).toBe(true)
})

// The last id has nine characters and no NUL, so it passes the bootstrap check and is refused when
// the recovery store is created.
test.each([
  [{ activeProfileName: '../work' }, 'invalid desktop profile name'],
  [{ nodeShimPath: 'node' }, 'desktop pnpm Node command must be an absolute path without NUL'],
  [{ runtimeVersion: '' }, 'version must not be empty or contain NUL'],
  [{ generationId: '1234567' }, 'desktop pnpm generation id is invalid'],
  [{ generationId: 'abcd efgh' }, 'invalid plugin install recovery generation id'],
])('no service comes of the bootstrap %j', async (changes, message) => {
  const { root } = await start()
  const empty = new Context()
  const bootstrap = { ...root.desktopPnpmBootstrap, ...changes }
  expect(() => new plugin.DesktopPnpmService(empty, bootstrap)).toThrow(message)
  // The checks run before the base class registers the service, so a refused bootstrap leaves the
  // context without one.
  expect(empty.has('desktopPnpm')).toBe(false)
})
