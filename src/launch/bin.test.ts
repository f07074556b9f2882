/*
 * Covers the launcher in two ways: as a real process, for its output and exit codes, and through
 * `launchDesktopRuntime` with a replaced platform, executable, run or move. The replaced parts let
 * the Windows path, with its temporary copies and restarts, run on any system. Standard error is
 * watched where silence or an exact message is part of the result.
 */
import { spawnSync } from 'node:child_process'
import { chmodSync, existsSync, readdirSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import manifest from '../../package.json' with { type: 'json' }
import { RESTART_FILE } from '../common/launcher-copy.ts'
import { packageFile } from '../common/package-paths.ts'
import { testFolder } from '../common/test-folder.ts'
import { DESKTOP_CLI_HELP, launchDesktopRuntime } from './bin.ts'

test.each([
  { args: ['--help'], status: 0, stdout: DESKTOP_CLI_HELP, stderr: '' },
  { args: ['-V'], status: 0, stdout: `${manifest.version}\n`, stderr: '' },
  {
    args: ['-h', '-V'],
    status: 1,
    stdout: '',
    stderr: `kvr-plugin-desktop: unknown arguments: -h -V\n${DESKTOP_CLI_HELP}`,
  },
])('$args, through the link of a package manager', ({ args, ...answer }) => {
  const command = path.join(testFolder(), 'kvr-desktop')
  // The launcher runs its command only if the real path of `process.argv[1]` is its own file, so a
  // start through a link has to be resolved first.
  symlinkSync(packageFile('src', 'launch', 'bin.ts'), command)
  const { status, stdout, stderr } = spawnSync(process.execPath, [command, ...args], { encoding: 'utf8' })
  expect({ status, stdout, stderr }).toEqual(answer)
})

test('diagnostics are exported also where the desktop is broken', () => {
  const home = testFolder({ 'config/Velquarin-dev/logs/kvr-2000-01-01.log': 'old' })
  // Each import of the web-view package fails with this hook. The launcher then takes itself for
  // unpackaged, which is why the log above lies in the `Velquarin-dev` folder.
  const broken = `import { registerHooks } from 'node:module'
    registerHooks({ resolve(name, context, next) {
      if (name.startsWith('desktop-webview')) throw new Error('broken')
      return next(name, context)
    } })`
  const args = ['--import', `data:text/javascript,${encodeURIComponent(broken)}`, packageFile('lib/bin.js')]
  const env = { ...process.env, HOME: home, XDG_CONFIG_HOME: path.join(home, 'config') }
  const exported = spawnSync(process.execPath, [...args, '--export-diagnostics'], { env, encoding: 'utf8' })
  expect(exported).toMatchObject({ status: 0, stderr: '' })
  expect(existsSync(exported.stdout.trim())).toBe(true)
})

test('on Windows the desktop runs from a copy, which stays while a successor runs there', async () => {
  const installed = path.join(testFolder({ 'bin/desktop.exe': 'program' }), 'bin', 'desktop.exe')
  const errors = vi.spyOn(process.stderr, 'write').mockReturnValue(true)
  onTestFinished(() => errors.mockRestore())
  const copies: string[] = []
  const run = async (program: string) => {
    expect(existsSync(program)).toBe(true)
    // The program is `<copy>/dist/desktop.exe`, so two steps up is the copy itself.
    copies.push(path.dirname(path.dirname(program)))
    return 7
  }
  const windows = { platform: 'win32', findExecutable: async () => installed, run } as const
  expect(await launchDesktopRuntime(windows)).toBe(7)
  expect(errors).not.toHaveBeenCalled()
  // Stands for Windows refusing to move a folder from which a program still runs.
  const move = () => Promise.reject(new Error('EBUSY'))
  expect(await launchDesktopRuntime({ ...windows, move })).toBe(7)
  // The first copy was moved away and deleted. The second couldn't be moved, so it stays whole and
  // the exit code is still 7.
  expect(copies.map((copy) => existsSync(copy))).toEqual([false, true])
  const [, used] = copies
  rmSync(used!, { recursive: true })
  expect(errors.mock.calls).toEqual([
    [`kvr-plugin-desktop: could not remove temporary desktop-webview runtime ${used}: EBUSY\n`],
  ])
})

test('on Windows the launcher starts the desktop again when it wishes so, and removes what others have left', async () => {
  const folder = testFolder({ 'bin/desktop.exe': 'program', 'temp/velquarin-desktop-webview-old/dist/desktop.exe': '' })
  const temp = path.join(folder, 'temp')
  // An hour is beyond the ten minutes in which a copy counts as young and is left to the launcher
  // that may be filling it. The time is set after the files are made, as making them would renew
  // it.
  const anHourAgo = new Date(Date.now() - 3_600_000)
  utimesSync(path.join(temp, 'velquarin-desktop-webview-old'), anHourAgo, anHourAgo)
  // `tmpdir()` reads different variables on different systems, so all three point to the test's
  // folder.
  for (const name of ['TMPDIR', 'TEMP', 'TMP']) vi.stubEnv(name, temp)
  onTestFinished(() => void vi.unstubAllEnvs())
  const started: string[][] = []
  const run = async (program: string, args: string[]) => {
    started.push(args)
    const wish = path.join(path.dirname(path.dirname(program)), RESTART_FILE)
    // Only the first run leaves a wish. The launcher deletes it on reading, so after the second
    // run it finds none and returns that run's code, 2.
    if (started.length === 1) writeFileSync(wish, JSON.stringify(['main.js', '--later']))
    return started.length
  }
  const findExecutable = async () => path.join(folder, 'bin', 'desktop.exe')
  expect(await launchDesktopRuntime({ platform: 'win32', findExecutable, run })).toBe(2)
  expect(started[1]).toEqual(['main.js', '--later'])
  // Neither the old copy, the launcher's own nor its renamed `-unused` folder may be left.
  expect(readdirSync(temp)).toEqual([])
})

test.skipIf(process.platform === 'win32')('Ctrl-C is no failure to tell of', async () => {
  const errors = vi.spyOn(process.stderr, 'write').mockReturnValue(true)
  onTestFinished(() => errors.mockRestore())
  // A real child process exits with 130 here, which must be passed on without the message that
  // other failing codes get.
  const program = path.join(testFolder({ desktop: '#!/bin/sh\nexit 130\n' }), 'desktop')
  chmodSync(program, 0o755)
  expect(await launchDesktopRuntime({ findExecutable: async () => program })).toBe(130)
  expect(errors).not.toHaveBeenCalled()
})
