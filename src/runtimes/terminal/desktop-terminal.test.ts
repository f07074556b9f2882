/*
 * Tests openDesktopTerminal by the files it writes, the environment it passes on and the program
 * it starts. The helper `open` sets up a new folder and by default records a spawn instead of
 * performing it, so no window appears. The POSIX tests run the generated files for real, with a
 * small script that prints what reached it. The Windows files are compared as text, and the
 * Windows shells exist only in injected lookups. The last tests cover file permissions, refused
 * input and the reporting of launch errors.
 */
import { type ChildProcess, execFileSync, type SpawnOptions, spawn } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { NATIVE_HEADERS_URL, PLAIN_SCRIPT_SWITCH, RUNTIME_NAME } from 'desktop-webview/constants'
import { expect, test, vi } from 'vitest'
import { posixTest } from '../../../tests/posix-test.ts'
import { testFolder } from '../../common/test-folder.ts'
import { type DesktopTerminalOptions, desktopTerminalStateDirectory, openDesktopTerminal } from './desktop-terminal.ts'

/** Opens a terminal for the profile "work" below a folder with a quote in its name, and notes what is started. */
function open(platform: string, own: Partial<DesktopTerminalOptions> = {}) {
  // The space and the quote would break a generated file that puts a path into shell code
  // unquoted.
  const folder = path.join(testFolder(), "Ann's files")
  const profileDir = path.join(folder, 'home', 'profiles', 'work')
  mkdirSync(profileDir, { recursive: true })
  const script = path.join(folder, 'show.cjs')
  // Stands in for both the kvr bootstrap and pnpm. The printed array holds Node's own flags at 0,
  // the arguments at 1 and the environment at 2.
  writeFileSync(script, 'console.log(JSON.stringify([process.execArgv, process.argv.slice(2), process.env]))')
  const started: { command: string; args: readonly string[]; options: SpawnOptions }[] = []
  // The empty environment keeps variables of the machine out of the expectations. What a test
  // passes in `own` is spread last and replaces these values.
  const options: DesktopTerminalOptions = {
    platform,
    appExecutable: process.execPath,
    kvrBootstrapPath: script,
    pnpmBinPath: script,
    runtimeVersion: '1.2.3',
    profileName: 'work',
    productVersion: '4.5.6',
    profileDir,
    homeDir: path.join(folder, 'home'),
    userData: folder,
    stateDir: desktopTerminalStateDirectory(folder, 'work'),
    environment: {},
    spawn: (command, args, options) => {
      started.push({ command, args, options })
      // The child is a bare emitter, on which tests can fire `error` and `exit` by hand.
      return Object.assign(new EventEmitter(), { unref: () => undefined }) as ChildProcess
    },
    ...own,
  }
  return { folder, options, launch: openDesktopTerminal(options), started }
}

function run(file: string, args: string[], env: NodeJS.ProcessEnv, input = ''): string {
  // `env` replaces the whole environment instead of adding to it, and a program that exits with
  // another code than 0 makes this throw.
  return execFileSync(file, args, { env, input, encoding: 'utf8', stdio: ['pipe', 'pipe', 'ignore'] })
}

posixTest('every profile has its own state directory, whatever its name', () => {
  // Pinned in full, because a different derivation would no longer lead to state directories that
  // exist already.
  expect(desktopTerminalStateDirectory('/data', 'desktop')).toBe(
    '/data/cli/68693d02ab4fbb2331b8cc39915322e48e61f06d4d1b31e7d19913202857bc8a',
  )
  expect(() => desktopTerminalStateDirectory('/data', '..')).toThrow('invalid desktop profile name')
  expect(() => desktopTerminalStateDirectory('', 'a')).toThrow('terminal user data directory must not be empty')
})

posixTest('the commands of a macOS terminal run the shipped programs', () => {
  const { folder, launch } = open('darwin')
  // The shim starts with an empty environment, so the variables expected below can only have been
  // set by the shim itself.
  const show = (file: string, ...args: string[]) => JSON.parse(run(file, args, {}))
  const { KVR_DESKTOP_DEFAULT_PROFILE: _, ...pnpmOnly } = show(launch.pnpmShimPath)[2]
  // The argument with spaces, quotes and `$c` must arrive as one word, with nothing expanded on
  // the way.
  expect(show(launch.kvrShimPath, 'plugin', "a 'b' $c")).toEqual([
    ['--expose-internals'],
    ['plugin', "a 'b' $c"],
    expect.objectContaining({
      KVR_DESKTOP_DEFAULT_PROFILE: 'work',
      KVR_DESKTOP_INSTALL_RECOVERY_STATE_PATH: path.join(folder, 'plugin-install-recovery/state.json'),
      [PLAIN_SCRIPT_SWITCH]: '1',
    }),
  ])
  expect(pnpmOnly).toMatchObject({
    [PLAIN_SCRIPT_SWITCH]: '1',
    npm_config_runtime: RUNTIME_NAME,
    npm_config_target: '1.2.3',
    npm_config_disturl: NATIVE_HEADERS_URL,
  })
  expect(run(launch.nodeShimPath, ['-p', `process.env.${PLAIN_SCRIPT_SWITCH}`], {})).toBe('1\n')
})

posixTest('the macOS terminal greets and becomes the shell of the user, with our commands in it', () => {
  const { folder, options, launch, started } = open('darwin')
  // `shell: false` passes the welcome path on as a single argument, so the quote in the folder
  // name needs no escaping.
  expect(started).toMatchObject([
    {
      command: '/usr/bin/open',
      args: ['-a', 'Terminal', launch.welcomePath],
      options: { cwd: options.profileDir, detached: true, shell: false, stdio: 'ignore' },
    },
  ])

  // The user's file sets another KVR_HOME, yet the answers must show ours next to `OWN=yes`. That
  // works only if the user's file is read first and our values are bound after it.
  writeFileSync(path.join(folder, '.bashrc'), 'export PATH=/own:$PATH OWN=yes KVR_HOME=/other')
  const user = { HOME: folder, PATH: '/usr/bin:/bin', [PLAIN_SCRIPT_SWITCH]: '1' }
  // The first `echo` makes the blank line at which the output is split into greeting and answers.
  // `${NAME-gone}` prints `gone` only for an unset variable, so the switch that `user` carries
  // must have been removed.
  const asked = `echo; command -v kvr; echo "$PWD|$KVR_HOME|$OWN|\${${PLAIN_SCRIPT_SWITCH}-gone}|$KVR_DESKTOP_USER_BASHRC"`
  const [greeting, answers] = run(launch.welcomePath, [], { ...user, SHELL: '/bin/bash' }, asked).split('\n\n')
  // Drops everything up to the last `[H`, the end of the escape sequence that moves the cursor
  // home, so that only the visible text is compared.
  expect(greeting?.replace(/^.*\[H/s, '').split('\n')).toEqual([
    'Velquarin 4.5.6 terminal',
    'Profile: work',
    `Profile directory: ${options.profileDir}`,
    `Vantrel home: ${options.homeDir}`,
    'Plugin commands without --profile modify the work profile.',
    'Commands:',
    '  kvr --dump-config',
    '  kvr plugin add <third-party-plugin>',
    '  kvr plugin remove <third-party-plugin>',
    '  kvr plugin update',
    'Restart Velquarin after plugin changes.',
  ])
  expect(answers).toBe(`${launch.kvrShimPath}\n${options.profileDir}|${options.homeDir}|yes|gone|\n`)

  // The start-up file of zsh is found through its directory; the user's own directory is remembered.
  const zsh = path.join(folder, 'zsh')
  // A script with the name `zsh` takes the place of the shell, so none has to be installed. It
  // prints its first argument and the two directories.
  writeFileSync(zsh, '#!/bin/sh\necho "$1|$ZDOTDIR|$KVR_DESKTOP_USER_ZDOTDIR"', { mode: 0o700 })
  const zshOutput = run(launch.welcomePath, [], { ...user, SHELL: zsh, ZDOTDIR: '/dots' })
  expect(zshOutput).toContain(`\n-i|${options.stateDir}|/dots\n`)
})

posixTest('the bash start-up file leaves a search path alone that has our commands', () => {
  const { options, launch } = open('darwin')
  // `--norc` keeps other start-up files out. The `-` fills `$0`, so the path of our file arrives
  // as `$1`.
  const searchPathAfter = (before: string) =>
    run('/bin/bash', ['--norc', '-c', '. "$1"; echo "$PATH"', '-', path.join(options.stateDir, 'bashrc')], {
      PATH: before,
    })
  // A directory in the middle of the path is neither moved to the front nor added again.
  expect(searchPathAfter(`/a:${launch.shimDir}:/b`)).toBe(`/a:${launch.shimDir}:/b\n`)
  expect(searchPathAfter('/a')).toBe(`${launch.shimDir}:/a\n`)
})

test('the environment is the inherited one, bound anew', () => {
  // Two spellings of PATH are present, and on both platforms the first one counts: `first` follows
  // the shim directory and `second` is dropped. The lower-case `kvr_home` and switch must vanish
  // too.
  const inherited = {
    OTHER: 'kept',
    Path: 'first',
    PATH: 'second',
    kvr_home: 'old',
    KVR_DESKTOP_DEFAULT_PROFILE: 'old',
    kvr_desktop_shell_executable: 'old',
    [PLAIN_SCRIPT_SWITCH.toLowerCase()]: '1',
  }
  const common = ({ options, launch }: ReturnType<typeof open>, separator: string) => ({
    OTHER: 'kept',
    PATH: `${launch.shimDir}${separator}first`,
    KVR_HOME: options.homeDir,
    KVR_DESKTOP_INSTALL_RECOVERY_STATE_PATH: path.join(options.userData, 'plugin-install-recovery', 'state.json'),
  })
  // The two `old` values stay on macOS, where the terminal's environment does not bind these
  // names. The kvr shim sets the profile itself, as the test of the macOS commands shows.
  const mac = open('darwin', { environment: inherited })
  expect(mac.started[0]!.options.env).toEqual({
    ...common(mac, ':'),
    KVR_DESKTOP_DEFAULT_PROFILE: 'old',
    kvr_desktop_shell_executable: 'old',
  })

  // This resolver finds whatever it is asked for, so the shell is the first choice, pwsh.exe.
  const windows = open('win32', { environment: inherited, windowsExecutableResolver: (command) => `C:\\${command}` })
  const { options, launch } = windows
  // On Windows the environment has to carry all of these, because the generated files contain
  // names of variables instead of values.
  expect(windows.started[0]!.options.env).toEqual({
    ...common(windows, ';'),
    KVR_DESKTOP_DEFAULT_PROFILE: 'work',
    KVR_DESKTOP_APP_EXECUTABLE: options.appExecutable,
    KVR_DESKTOP_KVR_BOOTSTRAP: options.kvrBootstrapPath,
    KVR_DESKTOP_RUNTIME_VERSION: '1.2.3',
    KVR_DESKTOP_PNPM_ENTRY: options.pnpmBinPath,
    KVR_DESKTOP_PROFILE_DIRECTORY: options.profileDir,
    KVR_DESKTOP_PRODUCT_VERSION: '4.5.6',
    KVR_DESKTOP_SHIM_DIRECTORY: launch.shimDir,
    KVR_DESKTOP_POWERSHELL_WELCOME: path.join(options.stateDir, 'welcome.ps1'),
    KVR_DESKTOP_CMD_WELCOME: path.join(options.stateDir, 'welcome.cmd'),
    KVR_DESKTOP_SHELL_EXECUTABLE: 'C:\\pwsh.exe',
  })
  // Nothing may follow our directory when PATH is empty: a POSIX shell reads a trailing colon as
  // the current directory.
  expect(open('darwin', { environment: { PATH: '' } }).started[0]!.options.env!.PATH).toMatch(/bin$/)
})

const SYSTEM = 'C:\\Windows\\System32'
const SYSTEM_POWERSHELL = `${SYSTEM}\\WindowsPowerShell\\v1.0\\powershell.exe`

// A row holds its name, the files that exist, the shell expected to greet the user and the command
// processor expected to run the launcher. In the second row the powershell.exe of the system is
// preferred to the one on the path.
test.each([
  [
    'pwsh first',
    ['D:\\b c\\pwsh.exe', SYSTEM_POWERSHELL, `${SYSTEM}\\cmd.exe`],
    'D:\\b c\\pwsh.exe',
    `${SYSTEM}\\cmd.exe`,
  ],
  [
    'the powershell of the system',
    ['D:\\a\\powershell.exe', SYSTEM_POWERSHELL, 'E:\\cmd.exe'],
    SYSTEM_POWERSHELL,
    'E:\\cmd.exe',
  ],
  ['only the command prompt', ['D:\\a\\cmd.exe'], 'D:\\a\\cmd.exe', 'D:\\a\\cmd.exe'],
])('Windows shells: %s', (_name, files, shell, processor) => {
  // The spelling of `systemroot` and `Path` must not matter. The path has an empty entry and a
  // quoted one, and the first row finds `D:\b c\pwsh.exe` only with the quotes taken off. COMSPEC
  // counts only if its file exists: the second row uses `E:\cmd.exe`, the first falls back to
  // System32.
  const environment = { systemroot: 'C:\\Windows', COMSPEC: 'E:\\cmd.exe', Path: ';D:\\a;"D:\\b c"' }
  const windowsExecutableExists = (file: string) => files.includes(file)
  const { options, launch, started } = open('win32', { environment, windowsExecutableExists })
  // The launcher is named without its directory, which is the working directory instead. So
  // cmd.exe gets no path on its command line that it could misread.
  expect(started).toMatchObject([
    {
      command: processor,
      args: ['/D', '/S', '/C', 'launch.cmd'],
      options: {
        cwd: options.stateDir,
        detached: false,
        windowsHide: true,
        env: { KVR_DESKTOP_SHELL_EXECUTABLE: shell },
      },
    },
  ])
  const args = shell.endsWith('cmd.exe')
    ? '/D /K call "!KVR_DESKTOP_CMD_WELCOME!"'
    : '-NoLogo -NoExit -ExecutionPolicy Bypass -File "!KVR_DESKTOP_POWERSHELL_WELCOME!"'
  // cmd.exe fills in `!NAME!` after it has parsed the line, so `&`, `^` or `%` in a path is not
  // taken for syntax. The empty last item stands for the line end after `exit`.
  expect(readFileSync(launch.windowsLauncherPath!, 'utf8').split('\r\n')).toEqual([
    '@echo off',
    'setlocal EnableDelayedExpansion',
    `start "Velquarin" /D "!KVR_DESKTOP_PROFILE_DIRECTORY!" "!KVR_DESKTOP_SHELL_EXECUTABLE!" ${args}`,
    'exit /b %errorlevel%',
    '',
  ])

  const windowsTerminal = { executable: 'C:\\wt.exe', arguments: ['new-tab'] }
  // With a terminal program given, it is started directly: its own arguments come first, then the
  // shell, and the welcome file last. No launch.cmd is written then.
  const hosted = open('win32', { environment, windowsExecutableExists, windowsTerminal })
  const welcome = path.join(hosted.options.stateDir, shell.endsWith('cmd.exe') ? 'welcome.cmd' : 'welcome.ps1')
  expect(hosted.started).toMatchObject([{ command: 'C:\\wt.exe', options: { detached: true, windowsHide: false } }])
  expect(hosted.started[0]!.args.slice(0, 2)).toEqual(['new-tab', shell])
  expect(hosted.started[0]!.args.at(-1)).toBe(welcome)
  expect(existsSync(path.join(hosted.options.stateDir, 'launch.cmd'))).toBe(false)
})

test('the Windows files read every value from the environment', () => {
  const { folder, options, launch } = open('win32', { windowsExecutableResolver: (command) => command })
  const files = [launch.kvrShimPath, launch.pnpmShimPath, launch.nodeShimPath, launch.welcomePath]
  const [kvr, pnpm, node, welcome, prompt] = [...files, launch.windowsCmdWelcomePath!].map((file) => {
    const text = readFileSync(file, 'utf8')
    // All lines must end in CRLF, the last one included, and none may be empty.
    expect(text).toMatch(/^([^\r\n]+\r\n)+$/)
    for (const value of [folder, 'work', options.productVersion]) expect(text).not.toContain(value)
    return text.split('\r\n')
  })
  // With delayed expansion off, a `!` in the arguments behind `%*` survives. `setlocal` also keeps
  // the variables from leaking into the calling session.
  const start = ['@echo off', 'setlocal DisableDelayedExpansion', `set "${PLAIN_SCRIPT_SWITCH}=1"`]
  // The exit code of the program becomes that of the batch file, so that callers see a failure.
  const end = ['exit /b %errorlevel%', '']
  expect(kvr).toEqual([
    ...start,
    '"%KVR_DESKTOP_APP_EXECUTABLE%" --expose-internals "%KVR_DESKTOP_KVR_BOOTSTRAP%" %*',
    ...end,
  ])
  expect(pnpm).toEqual([
    ...start,
    `set "npm_config_runtime=${RUNTIME_NAME}"`,
    'set "npm_config_target=%KVR_DESKTOP_RUNTIME_VERSION%"',
    `set "npm_config_disturl=${NATIVE_HEADERS_URL}"`,
    '"%KVR_DESKTOP_APP_EXECUTABLE%" "%KVR_DESKTOP_PNPM_ENTRY%" %*',
    ...end,
  ])
  expect(node).toEqual([...start, '"%KVR_DESKTOP_APP_EXECUTABLE%" %*', ...end])
  expect(welcome).toContain("Write-Host '  kvr plugin add <third-party-plugin>'")
  // cmd.exe would take a bare `<` or `>` for a redirection, hence the carets. PowerShell takes
  // both literally inside single quotes.
  expect(prompt).toContain('echo(  kvr plugin add ^<third-party-plugin^>')
})

posixTest('files are replaced, never written through; what is no private directory is refused', () => {
  const { folder, options, launch } = open('darwin')
  const victim = path.join(folder, 'victim')
  writeFileSync(victim, 'mine')
  rmSync(launch.kvrShimPath)
  // Writing through this link would overwrite `victim`, so opening the terminal again has to
  // replace the link itself.
  symlinkSync(victim, launch.kvrShimPath)
  openDesktopTerminal(options)
  expect(readFileSync(victim, 'utf8')).toBe('mine')
  // The mask leaves the permission bits alone. The directory and the shim are open to their owner
  // only, and the start-up file, which a shell reads but does not execute, lacks the execute bit.
  expect(
    [launch.shimDir, launch.kvrShimPath, path.join(options.stateDir, '.zshrc')].map(
      (file) => statSync(file).mode & 0o777,
    ),
  ).toEqual([0o700, 0o700, 0o600])

  const stateDir = path.join(folder, 'link')
  // The link leads to a real directory and is refused all the same, so the check must look at the
  // link and not at its target.
  symlinkSync(folder, stateDir)
  const refuse = (own: Partial<DesktopTerminalOptions>) => expect(() => openDesktopTerminal({ ...options, ...own }))
  refuse({ stateDir }).toThrow(`terminal state path is not a private directory: ${stateDir}`)
  refuse({ stateDir: victim }).toThrow('not a private directory')
  refuse({ platform: 'linux' }).toThrow('kvr-plugin-desktop: terminal is unsupported on linux')
  refuse({ homeDir: 'a\nb' }).toThrow('kvr-plugin-desktop: terminal Vantrel home must not contain NUL or newlines')
  refuse({ runtimeVersion: '' }).toThrow(`kvr-plugin-desktop: terminal ${RUNTIME_NAME} version must not be empty`)
  // On a POSIX machine with an empty environment no Windows shell can be found, which leads to
  // this error.
  refuse({ platform: 'win32' }).toThrow('terminal requires pwsh.exe, powershell.exe, or cmd.exe on Windows')
})

// Real processes are started here to get Node's true order of events: a missing program raises
// `error`, while the others report through `exit`.
posixTest.each([
  ['a launcher that is missing', () => spawn('/nowhere/open'), ['spawn /nowhere/open ENOENT']],
  [
    'one that fails',
    () => spawn(process.execPath, ['-e', 'process.exit(2)']),
    ['terminal launcher exited with code 2'],
  ],
  ['one that is killed', () => spawn('/bin/sh', ['-c', 'kill $$']), ['terminal launcher exited with signal SIGTERM']],
  ['one that succeeds', () => spawn('/bin/sh', ['-c', '']), []],
])('%s is reported once', async (_name, start, messages) => {
  const reports: string[] = []
  const { launch } = open('darwin', { spawn: start, onLaunchError: (error) => reports.push(error.message) })
  // `close` comes after the other events, so a second report would be in the list by then.
  await new Promise((resolve) => launch.child.on('close', resolve))
  expect(reports).toEqual(messages)
})

test('a report that nobody takes goes to the standard error', () => {
  // The mock keeps the messages out of the test output and collects them. Comparing the flat list
  // also proves that nothing else was written.
  const write = vi.spyOn(process.stderr, 'write').mockReturnValue(true)
  const failing = () => {
    throw new Error('no display')
  }
  open('darwin').launch.child.emit('error', new Error('gone'))
  // An exit with neither code nor signal counts as a failure too. The reporter then throws, and
  // its error must end up on the standard error instead of coming out of `emit`.
  open('darwin', { onLaunchError: failing }).launch.child.emit('exit', null, null)
  expect(write.mock.calls.flat()).toEqual([
    'kvr-plugin-desktop: failed to open terminal: gone\n',
    'kvr-plugin-desktop: terminal error reporter failed: no display\n',
  ])
  write.mockRestore()
})
