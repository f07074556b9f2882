/*
 * Runs the materializer with real child processes, using a small script where pnpm would be, and
 * checks the result or the error. Besides a good run, the cases cover runs that fail or are
 * stopped, options refused before a start, and the decision whether a profile has moved. The
 * environment for pnpm is tested without a process, since its inputs can all be passed in.
 */
import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process'
import { once } from 'node:events'
import path from 'node:path'
import { installProxyPolicy } from '@kestrove-ai/kvr-http-proxy'
import { NATIVE_HEADERS_URL, PLAIN_SCRIPT_SWITCH, RUNTIME_NAME } from 'desktop-webview/constants'
import { expect, onTestFinished, test, vi } from 'vitest'
import { posixTest } from '../../../tests/posix-test.ts'
import { testFolder } from '../../common/test-folder.ts'
import { pnpmEnvironment } from './pnpm-environment.ts'
import {
  isMovedProfileVirtualStore,
  materializeMovedProfile,
  materializeProfile,
  type ProfileMaterializationOptions,
} from './profile-materializer.ts'

/** Options that run this script in the place of pnpm. */
function withPnpm(script: string, files: Record<string, unknown> = {}): ProfileMaterializationOptions {
  const folder = testFolder({
    'pnpm.mjs': script,
    'clear.mjs': 'globalThis.cleared = true',
    'profile/package.json': {},
    ...files,
  })
  // The bin folder isn't created here; its paths just have to be absolute to pass the option
  // checks.
  return {
    profileDir: path.join(folder, 'profile'),
    appExecutable: process.execPath,
    pnpmBinPath: path.join(folder, 'pnpm.mjs'),
    clearEnvironmentPath: path.join(folder, 'clear.mjs'),
    nodeBinDir: path.join(folder, 'bin'),
    nodeShimPath: path.join(folder, 'bin', 'node'),
    homeDir: folder,
    runtimeVersion: '1.2.3',
  }
}

posixTest('runs one fixed command in the profile', async () => {
  const system = { httpsProxy: 'http://proxy.test:8080', bypass: [], bypassSimpleHostnames: false }
  // What installProxyPolicy returns is registered as cleanup, so the proxy doesn't stay for later
  // tests.
  onTestFinished(installProxyPolicy(system, {}, () => {}))
  // The bare name "cleared" is a global that the preloaded clear.mjs sets; without the preload,
  // reading it would throw. Just the first entry of PATH is printed, as the rest depends on the
  // machine.
  const options = withPnpm(`const { env, argv } = process
console.log(JSON.stringify([cleared, process.cwd(), ...argv.slice(2), env.PATH.split(':')[0], env.NODE, env.KVR_HOME, env.CI, env.HTTPS_PROXY]))
console.error('done')`)
  const { stdout, ...result } = await materializeProfile(options)
  const { profileDir, homeDir, nodeBinDir, nodeShimPath } = options
  expect(JSON.parse(stdout)).toEqual([
    true,
    profileDir,
    'install',
    '--frozen-lockfile',
    nodeBinDir,
    nodeShimPath,
    homeDir,
    'true',
    system.httpsProxy,
  ])
  expect(result).toEqual({
    argv: [
      process.execPath,
      '--import',
      `file://${options.clearEnvironmentPath}`,
      options.pnpmBinPath,
      'install',
      '--frozen-lockfile',
    ],
    cwd: profileDir,
    exitCode: 0,
    signal: null,
    stderr: 'done\n',
  })
})

test('the environment of a pnpm run', () => {
  const options = { nodeBinDir: 'bin', nodeShimPath: 'bin/node', homeDir: 'home', runtimeVersion: '1.2.3' }
  // On Linux, PATH and Path are two separate variables, and the second is ignored.
  expect(pnpmEnvironment(options, { PATH: '/a', Path: '/b' }, 'linux')).toEqual({
    PATH: 'bin:/a',
    NODE: 'bin/node',
    [PLAIN_SCRIPT_SWITCH]: '1',
    KVR_HOME: 'home',
    CI: 'true',
    npm_config_runtime: RUNTIME_NAME,
    npm_config_target: '1.2.3',
    npm_config_disturl: NATIVE_HEADERS_URL,
    pnpm_config_strict_dep_builds: 'false',
  })
  const search = (environment: NodeJS.ProcessEnv, platform: NodeJS.Platform) =>
    pnpmEnvironment(options, environment, platform).PATH
  // A plain object is case-sensitive, unlike the real process.env on Windows, so the other
  // spelling has to be searched for. An exact PATH still goes first, as the next line shows.
  expect(search({ Path: 'C:\\b' }, 'win32')).toBe('bin;C:\\b')
  expect(search({ Path: 'C:\\b', PATH: 'C:\\a' }, 'win32')).toBe('bin;C:\\a')
  // No delimiter follows "bin" when nothing is inherited: an empty entry in a POSIX PATH would
  // mean the current folder.
  expect(search({ Path: '/b' }, 'linux')).toBe('bin')
})

// A message has the problem first, then the end of stderr, then that of stdout. The limit of
// 262144 bytes is the default of 256 * 1024. The sleep program inherits the output pipes and could
// hold them open after its parent is gone, yet the run has to end. A failed start keeps the
// system's own message, without the usual prefix.
posixTest.each<[string, string, Partial<ProfileMaterializationOptions>, string, object]>([
  [
    'fails',
    `console.log('out'); console.error('err'); process.exitCode = 1`,
    {},
    'profile materializer exited unsuccessfully (code 1, signal null)\nerr\nout',
    { exitCode: 1, signal: null, stdout: 'out\n', stderr: 'err\n' },
  ],
  [
    'is killed',
    `process.kill(process.pid, 'SIGKILL')`,
    {},
    'profile materializer exited unsuccessfully (code null, signal SIGKILL)',
    { exitCode: null, signal: 'SIGKILL' },
  ],
  [
    'writes without end',
    `console.log('out'); for (;;) await new Promise((done) => process.stderr.write('x'.repeat(1000), done))`,
    {},
    'profile materializer output exceeded 262144 bytes\nxxx****\nout',
    { signal: 'SIGTERM', stdout: 'out\n', stderr: expect.stringMatching(/^x{190000,262144}$/) },
  ],
  [
    'hangs in a program of its own',
    `import { spawn } from 'node:child_process'; spawn('sleep', ['60'], { stdio: 'inherit' })`,
    { timeoutMs: 500 },
    'profile materializer timed out after 500ms',
    { signal: 'SIGTERM' },
  ],
  ['can not be started', '', { appExecutable: '/missing' }, 'spawn /missing ENOENT', { stdout: '' }],
])('a run that %s is reported with its output', async (_name, script, options, message, result) => {
  await expect(materializeProfile({ ...withPnpm(script), ...options })).rejects.toMatchObject({
    name: 'ProfileMaterializationError',
    message,
    result,
  })
})

posixTest('a run without output to read is ended', async () => {
  let child: ChildProcess | undefined
  const run = materializeProfile({
    ...withPnpm('setInterval(() => {}, 1000)'),
    // Ignored streams leave stdout and stderr null on the child, which is the case under test.
    spawn: (command, args, options) => {
      child = spawn(command, args, { ...options, stdio: 'ignore' })
      return child
    },
  })
  await expect(run).rejects.toThrow('profile materializer subprocess did not expose piped output')
  // The rejection can come before the child is gone. Both codes are null while it runs; waiting
  // for "exit" after it has already fired would hang.
  if (child?.exitCode === null && child.signalCode === null) await once(child, 'exit')
  expect(child?.signalCode).toBe('SIGTERM')
})

posixTest('an abort stops a run, by force when asking does not help', async () => {
  const abort = new AbortController()
  const started = Promise.withResolvers<ChildProcess>()
  const run = materializeProfile({
    ...withPnpm(`process.on('SIGTERM', () => console.log('no')); setInterval(() => {}, 1000); console.log('ready')`),
    signal: abort.signal,
    spawn(command, args, options) {
      const child = spawn(command, args, options)
      started.resolve(child)
      return child
    },
  })
  // The expectation is attached before the abort, so the rejection has a handler from the start
  // and isn't reported as unhandled.
  const stopped = expect(run).rejects.toMatchObject({
    message: 'profile materializer was aborted\nready\nno',
    result: { signal: 'SIGKILL', stdout: 'ready\nno\n' },
  })
  const { stdout } = await started.promise
  // The script prints "ready" after setting its SIGTERM handler. An abort before that could end it
  // with the first signal.
  await once(stdout!, 'data')
  // Starting the fake clock here leaves the start of the child on real time, while timeouts set
  // from the abort onwards can be moved by hand. Other events, such as output from the pipe, still
  // arrive by themselves.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  try {
    abort.abort()
    // The "no" proves that SIGTERM arrived and was survived, so what ends the child next is
    // SIGKILL.
    await once(stdout!, 'data')
    vi.advanceTimersByTime(3000)
    await stopped
  } finally {
    // Runs after a failure too, or later tests would wait on a clock that stands still.
    vi.useRealTimers()
  }
})

// The first row has two bad paths, and the one checked first is reported. NaN needs its own row
// because NaN <= 0 is false. An aborted signal rejects with its own reason.
test.each<[Partial<ProfileMaterializationOptions>, string]>([
  [{ appExecutable: 'node', pnpmBinPath: '' }, 'application executable must be an absolute path without NUL'],
  [{ profileDir: '/a\0' }, 'profile directory must be an absolute path without NUL'],
  [{ runtimeVersion: '' }, 'runtime version must not be empty or contain NUL'],
  [{ timeoutMs: 0 }, 'timeout must be positive'],
  [{ maxOutputBytes: Number.NaN }, 'maximum output must be positive'],
  [{ signal: AbortSignal.abort(new Error('not now')) }, 'not now'],
])('nothing starts with %o', async (options, message) => {
  const start = vi.fn()
  await expect(materializeProfile({ ...withPnpm(''), spawn: start, ...options })).rejects.toThrow(message)
  expect(start).not.toHaveBeenCalled()
})

test('only a profile whose packages lie elsewhere is installed again', async () => {
  // Tells whether a child was started, by counting calls of a spy that still spawns. The script is
  // empty, so a started child ends at once with code 0.
  const install = async (metadata?: string) => {
    const files = metadata === undefined ? {} : { 'profile/node_modules/.modules.yaml': metadata }
    const start = vi.fn((command: string, args: string[], options: SpawnOptions) => spawn(command, args, options))
    await materializeMovedProfile({ ...withPnpm('', files), spawn: start })
    return start.mock.calls.length > 0
  }
  // An absolute path that differs from the present store means a move, while ".pnpm" resolves to
  // the store in place. Metadata without the field, or no metadata, counts as not moved, but
  // broken YAML is an error.
  expect(await install('virtualStoreDir: /elsewhere/profile/node_modules/.pnpm')).toBe(true)
  expect(await install('virtualStoreDir: .pnpm')).toBe(false)
  expect(await install('layoutVersion: 5')).toBe(false)
  expect(await install()).toBe(false)
  await expect(install('a: [')).rejects.toThrow()
  // Passing the platform lets Windows rules be tested on other systems. They ignore case, so the
  // first path is the same store and the second, under profile b, is another.
  const moved = (stored: string) => isMovedProfileVirtualStore('C:\\Home\\profiles\\a', stored, 'win32')
  expect(moved('c:\\home\\profiles\\A\\node_modules\\.pnpm')).toBe(false)
  expect(moved('C:\\Home\\profiles\\b\\node_modules\\.pnpm')).toBe(true)
})
