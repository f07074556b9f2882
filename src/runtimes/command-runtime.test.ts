/*
 * Installs the pnpm and kvr commands into temporary folders, then checks the files written, the
 * environment and, where the system allows, what the commands do when run. Two helpers supply
 * complete options, so a test names only what it varies; their default environment is an empty
 * object, which keeps the test process's own search path out of it. Windows scripts can be checked
 * as text on other systems, because the platform is an option. Further tests cover a second start
 * over a changed directory, refused values, and the return of the environment to its former state.
 */
import { spawnSync } from 'node:child_process'
import {
  chmodSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { NATIVE_HEADERS_URL, PLAIN_SCRIPT_SWITCH, RUNTIME_NAME } from 'desktop-webview/constants'
import { expect, test } from 'vitest'
import { posixTest } from '../../tests/posix-test.ts'
import { testFolder } from '../common/test-folder.ts'
import { installDesktopKvrRuntime, installDesktopPnpmRuntime } from './command-runtime.ts'

const UUID = '0b0e7c9a-5d3f-4c1e-8a2b-1c2d3e4f5a6b'

/**
 * Options from a test are spread last and so win over the defaults. Tests of a second start pass
 * the same `stateDir` twice.
 */
function pnpmRuntime(options: Partial<Parameters<typeof installDesktopPnpmRuntime>[0]> = {}) {
  return installDesktopPnpmRuntime({
    platform: 'linux',
    appExecutable: process.execPath,
    pnpmBinPath: '/pnpm.mjs',
    runtimeVersion: '1.2.3',
    stateDir: path.join(testFolder(), 'runtime-commands'),
    environment: {},
    ...options,
  })
}

/** A batch file with what it takes of the environment because the system's code page may not have it. */
function batchText(file: string, environment: NodeJS.ProcessEnv): string {
  // An unset name becomes empty text, so a missing variable shows as a failed comparison. `%PATH%`
  // and a doubled `%%` don't match the pattern and stay as written.
  return readFileSync(file, 'utf8').replace(/%(VLQ_\w+)%/g, (_match, name) => environment[name] ?? '')
}

/**
 * The `C:` paths are only text for the script, while `stateDir` is a real folder, so this works on
 * other systems too.
 */
function kvrRuntime(options: Partial<Parameters<typeof installDesktopKvrRuntime>[0]> = {}) {
  return installDesktopKvrRuntime({
    platform: 'win32',
    profileName: 'work',
    appExecutable: 'C:\\Velquarin.exe',
    kvrBootstrapPath: 'C:\\lib\\desktop-cli.js',
    homeDir: 'C:\\home',
    userData: 'C:\\data',
    stateDir: path.join(testFolder(), 'host-commands', 'work'),
    environment: {},
    ...options,
  })
}

posixTest.each(['sh', 'bash'])('in %s, pnpm and the scripts that it starts run on the application', (shell) => {
  // Reports what it was given, and the same of the "node" that a script of a package would start.
  const report = `const { ${PLAIN_SCRIPT_SWITCH}: mode, NODE: node, npm_config_runtime, npm_config_target, npm_config_disturl } = process.env
const given = { args: process.argv.slice(2), mode, node, build: [npm_config_runtime, npm_config_target, npm_config_disturl] }`
  // The folder names hold an apostrophe and a space, and the arguments below a double space and a
  // literal `$c`. Each of them would arrive changed if a script quoted it wrongly.
  const folder = testFolder({
    "it's here/pnpm.mjs": `import { execFileSync } from 'node:child_process'
${report}
const script = JSON.parse(execFileSync('node', [import.meta.dirname + '/script.mjs', 'x'], { encoding: 'utf8' }))
console.log(JSON.stringify({ pnpm: given, script }))`,
    "it's here/script.mjs": `${report}\nconsole.log(JSON.stringify(given))`,
  })
  // The install changes this object in place, and the shell is then started with it; that is how
  // it finds `pnpm`.
  const environment: NodeJS.ProcessEnv = { PATH: '/usr/bin:/bin' }
  const runtime = pnpmRuntime({
    environment,
    pnpmBinPath: path.join(folder, "it's here", 'pnpm.mjs'),
    stateDir: path.join(folder, "user's data", 'runtime-commands'),
  })
  const { stdout, stderr } = spawnSync(shell, ['-c', 'pnpm add "a  b" \'$c\''], {
    env: environment,
    encoding: 'utf8',
    // bash takes a socket there for a remote login, and reads the user's own start-up file.
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  expect(stderr).toBe('')
  // Has no `mode`: the preloaded module deletes the switch, and `JSON.stringify` leaves out
  // undefined values. A switch that was still inherited would show as an extra key and fail the
  // comparison.
  const shared = { node: runtime.nodeShimPath, build: [RUNTIME_NAME, '1.2.3', NATIVE_HEADERS_URL] }
  expect(JSON.parse(stdout)).toEqual({
    pnpm: { args: ['add', 'a  b', '$c'], ...shared },
    script: { args: ['x'], ...shared },
  })
  runtime.dispose()
  expect(environment).toEqual({ PATH: '/usr/bin:/bin' })
})

test('the Windows commands', () => {
  // A percent sign is legal in a Windows folder name but starts a variable in a batch file, so
  // `100% mine` has to be written as `100%% mine`.
  const appExecutable = 'C:\\100% mine\\Velquarin.exe'
  const stateDir = path.join(testFolder(), 'user data')
  const environment = {}
  const runtime = pnpmRuntime({ platform: 'win32', appExecutable, pnpmBinPath: 'C:\\pnpm.mjs', stateDir, environment })
  // The space in `user data` becomes `%20` in the file URL, and `%%20` once escaped for the batch
  // file.
  const preloader = pathToFileURL(path.join(stateDir, 'private/clear-env.mjs')).href.replaceAll('%', '%%')
  const start = `"C:\\100%% mine\\Velquarin.exe" --import "${preloader}"`
  // With delayed expansion off, an exclamation mark in a value stays literal. The last line hands
  // on the program's exit code, and the empty string gives the file its final line break.
  const batch = (...lines: string[]) =>
    ['@echo off', 'setlocal DisableDelayedExpansion', ...lines, 'exit /b %errorlevel%', ''].join('\r\n')
  expect(batchText(runtime.pnpmShimPath, environment)).toBe(
    batch(
      `set "PATH=${runtime.nodeBinDir};%PATH%"`,
      `set "NODE=${path.join(runtime.nodeBinDir, 'node.cmd')}"`,
      `set "${PLAIN_SCRIPT_SWITCH}=1"`,
      `set "npm_config_runtime=${RUNTIME_NAME}"`,
      'set "npm_config_target=1.2.3"',
      `set "npm_config_disturl=${NATIVE_HEADERS_URL}"`,
      `${start} "C:\\pnpm.mjs" %*`,
    ),
  )
  // Read without expanding variables: its texts are ASCII here, even the preloader's path, since a
  // file URL percent-encodes other characters.
  expect(readFileSync(runtime.nodeShimPath, 'utf8')).toBe(batch(`set "${PLAIN_SCRIPT_SWITCH}=1"`, `${start} %*`))
  expect(readFileSync(kvrRuntime({ appExecutable, profileName: '50%' }).kvrShimPath, 'utf8')).toBe(
    batch(
      `set "${PLAIN_SCRIPT_SWITCH}=1"`,
      'set "KVR_DESKTOP_DEFAULT_PROFILE=50%%"',
      'set "KVR_HOME=C:\\home"',
      `set "KVR_DESKTOP_INSTALL_RECOVERY_STATE_PATH=${path.join('C:\\data', 'plugin-install-recovery', 'state.json')}"`,
      '"C:\\100%% mine\\Velquarin.exe" --expose-internals "C:\\lib\\desktop-cli.js" %*',
    ),
  )
})

test('Windows commands work below folders whose names the code page has not', () => {
  const folder = testFolder({
    '张三/pnpm.mjs': 'console.log(JSON.stringify([process.argv.slice(2), process.env.NODE]))',
    '张三/kvr.mjs': 'console.log(JSON.stringify([process.argv.slice(2), process.env.KVR_HOME]))',
  })
  const stateDir = path.join(folder, '张三', 'commands')
  const homeDir = path.join(folder, '张三')
  // A copy, so the real `process.env` stays untouched while the commands can still find the
  // system's programs.
  const environment = { ...process.env }
  const before = { ...environment }
  const windows = { platform: 'win32', appExecutable: process.execPath, environment } as const
  const pnpm = pnpmRuntime({ ...windows, pnpmBinPath: path.join(homeDir, 'pnpm.mjs'), stateDir })
  const kvrBootstrapPath = path.join(homeDir, 'kvr.mjs')
  const kvr = kvrRuntime({ ...windows, kvrBootstrapPath, homeDir, stateDir: path.join(homeDir, 'host') })
  // Taken before the disposals below, which remove the variables again.
  const values = Object.values(environment)
  for (const file of [pnpm.pnpmShimPath, pnpm.nodeShimPath, kvr.kvrShimPath]) {
    // Line breaks and printable ASCII only, so the script reads the same whatever the code page. A
    // path with `张三` therefore has to travel in an environment variable.
    expect(readFileSync(file, 'utf8')).toMatch(/^[\r\n\x20-\x7e]*$/)
    expect(batchText(file, environment)).toContain(`"${process.execPath}"`)
  }
  expect(batchText(pnpm.pnpmShimPath, environment)).toContain(`set "NODE=${pnpm.nodeShimPath}"`)
  expect(values).toContain(kvrBootstrapPath)
  // Running a batch file needs Windows itself; elsewhere the checks of the text have to do.
  if (process.platform === 'win32') {
    const run = (command: string) =>
      JSON.parse(spawnSync(command, { env: environment, encoding: 'utf8', shell: true }).stdout)
    expect(run('pnpm add "a  b"')).toEqual([['add', 'a  b'], pnpm.nodeShimPath])
    expect(run('kvr plugin')).toEqual([['plugin'], homeDir])
  }
  kvr.dispose()
  pnpm.dispose()
  expect(environment).toEqual(before)
})

test('on Windows, site commands start their programs without windows', () => {
  // The module's text doesn't depend on the platform option. It asks `process.platform` when it is
  // loaded, so a Linux runtime serves here.
  const { clearEnvironmentPath } = pnpmRuntime()
  // Stands in for Windows: the platform's name, and a spawn that answers what it was asked for.
  const windows = `import childProcess from 'node:child_process'
import { syncBuiltinESMExports } from 'node:module'
Object.defineProperty(process, 'platform', { value: 'win32' })
childProcess.spawn = (...given) => given
syncBuiltinESMExports()`
  const script = `import { spawn } from 'node:child_process'
console.log(JSON.stringify([
  spawn('a'), spawn('a', ['b'], { cwd: 'c' }), spawn('a', { cwd: 'c' }), spawn('a', [], { windowsHide: false }), spawn('a', 'b'),
]))`
  const run = (background: string) => {
    // The order matters: the platform and `spawn` must be replaced before the real module checks
    // the one and wraps the other.
    const imports = [`data:text/javascript,${encodeURIComponent(windows)}`, pathToFileURL(clearEnvironmentPath).href]
    const args = [...imports.map((url) => `--import=${url}`), '--input-type=module', '-e', script]
    const env = { KVR_DESKTOP_LOCAL_SITE_BACKGROUND: background }
    return JSON.parse(spawnSync(process.execPath, args, { env, encoding: 'utf8' }).stdout)
  }
  // JSON turns the undefined arguments of the first call into null. The caller's options are
  // spread last, so an explicit `windowsHide: false` wins, and a string in place of the argument
  // list is passed on unchanged.
  expect(run('1')).toEqual([
    ['a', null, { windowsHide: true }],
    ['a', ['b'], { windowsHide: true, cwd: 'c' }],
    ['a', { windowsHide: true, cwd: 'c' }],
    ['a', [], { windowsHide: false }],
    ['a', 'b'],
  ])
  // With any value but `1` the wrapper isn't put in place, and the call keeps just its own
  // options.
  expect(run('0')[1]).toEqual(['a', ['b'], { cwd: 'c' }])
})

posixTest('every start leaves exactly its own commands, readable by their owner alone', () => {
  const stateDir = testFolder()
  const { pathDir, nodeBinDir, pnpmShimPath, clearEnvironmentPath } = pnpmRuntime({ stateDir })
  // In the command directory all of these must go, temporary file or not, since only `pnpm` may be
  // there.
  for (const stray of ['npm', `.pnpm.12.${UUID}.tmp`, '.pnpm.abc.tmp']) writeFileSync(path.join(pathDir, stray), '')
  const stale = `.clear-env.mjs.12.${UUID}.tmp`
  // The private directory loses only true leftovers. The ending `.bak` makes this a foreign file,
  // which must survive.
  const other = `.clear-env.mjs.12.${UUID}.tmp.bak`
  for (const name of [stale, other]) writeFileSync(path.join(stateDir, 'private', name), '')
  writeFileSync(pnpmShimPath, 'changed')
  // Widened so that the second start has something to narrow back to 700.
  for (const directory of [stateDir, pathDir]) chmodSync(directory, 0o755)
  pnpmRuntime({ stateDir })
  expect(readdirSync(pathDir)).toEqual(['pnpm'])
  expect(readdirSync(nodeBinDir)).toEqual(['node'])
  expect(readdirSync(path.join(stateDir, 'private')).sort()).toEqual([other, 'clear-env.mjs', 'node-bin'])
  expect(readFileSync(pnpmShimPath, 'utf8')).toMatch(/^#!\/bin\/sh\n/)
  // The mask drops the file type bits and keeps the permissions: 700 for the directories and the
  // script to be run, 600 for the module, which is only read.
  const modes = [stateDir, pathDir, pnpmShimPath, clearEnvironmentPath].map((file) => statSync(file).mode & 0o777)
  expect(modes).toEqual([0o700, 0o700, 0o700, 0o600])
})

// Each row spoils a finished installation in one way, after which the next start has to throw.
test.each<[string, (stateDir: string) => void, string]>([
  ['a directory among the commands', (dir) => mkdirSync(path.join(dir, 'bin/extra')), 'an unexpected directory: extra'],
  [
    'a command behind a link',
    (dir) => {
      // The link still leads to the genuine script, yet it must be refused: `lstat` looks at the
      // link and not at its target.
      renameSync(path.join(dir, 'bin/pnpm'), path.join(dir, 'pnpm'))
      symlinkSync('../pnpm', path.join(dir, 'bin/pnpm'))
    },
    'command runtime file is not a regular file: ',
  ],
  [
    'a directory behind a link',
    (dir) => {
      // The target is a real private directory beside it, so the link alone is the reason for the
      // refusal.
      rmSync(path.join(dir, 'bin'), { recursive: true })
      symlinkSync('private', path.join(dir, 'bin'))
    },
    'command runtime path is not a private directory: ',
  ],
  [
    'a directory with the name of a temporary file',
    (dir) => mkdirSync(path.join(dir, 'bin', `.pnpm.1.${UUID}.tmp`)),
    'command runtime stale temporary path is not a file: ',
  ],
])('a start refuses %s', (_name, change, message) => {
  const stateDir = testFolder()
  pnpmRuntime({ stateDir })
  change(stateDir)
  const environment = {}
  expect(() => pnpmRuntime({ stateDir, environment })).toThrow(message)
  // The environment is changed only after the files are written, so a failed start leaves no key
  // behind.
  expect(environment).toEqual({})
})

test('the kvr command shares its directory with nothing', () => {
  const stateDir = testFolder({ 'bin/a': '', 'bin/b': '' })
  expect(() => kvrRuntime({ stateDir })).toThrow('directory contains unexpected entries: a, b')
  // Strays beside `pnpm` are deleted, but here they must outlast the error.
  expect(readdirSync(path.join(stateDir, 'bin'))).toEqual(['a', 'b'])
})

// Each row changes one option of a working set. In a batch file a newline would end the command
// early, and a quote would close the quoted value around it.
test.each<[string, () => unknown, string]>([
  ['platform', () => pnpmRuntime({ platform: 'aix' }), 'pnpm runtime is unsupported on aix'],
  ['platform', () => kvrRuntime({ platform: 'darwin' }), 'kvr runtime is unsupported on darwin'],
  ['nothing', () => pnpmRuntime({ runtimeVersion: '' }), `command runtime ${RUNTIME_NAME} version must not be empty`],
  ['line', () => kvrRuntime({ homeDir: 'a\nb' }), 'command runtime Vantrel home must not contain NUL or newlines'],
  ['profile', () => kvrRuntime({ profileName: 'a/b' }), 'invalid desktop profile name "a/b"'],
  ['quote', () => kvrRuntime({ homeDir: 'a"b' }), 'pnpm runtime Windows environment values must not contain quotes'],
  ['quote', () => kvrRuntime({ appExecutable: 'a"b' }), 'pnpm runtime Windows arguments must not contain quotes'],
])('refuses values that no command could carry: %s', (_name, install, message) => {
  expect(install).toThrow(message)
})
