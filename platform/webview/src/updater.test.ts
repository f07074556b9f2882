/*
 * Tests how the Windows installer is started and how a macOS application is unpacked and swapped,
 * without the system programs that do this work. A shell script takes the place of PowerShell, and
 * a callback that records its arguments takes the place of the macOS tools. Files lie in a
 * temporary folder for each test, removed when that test finishes.
 */
import { execFile } from 'node:child_process'
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'
import { expect, onTestFinished, test, vi } from 'vitest'
import { replaceMacApplication, unpackMacApplication } from './mac-update.ts'

function newFolder() {
  const folder = mkdtempSync(path.join(tmpdir(), 'webview-updater-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

// What Windows runs here is a program that says what it was asked.
test.skipIf(process.platform === 'win32')(
  'the installer for Windows starts when the application has gone',
  async () => {
    const folder = newFolder()
    const installer = path.join(folder, 'Setup.exe')
    writeFileSync(installer, '')
    const programs = path.join(folder, 'System32', 'WindowsPowerShell', 'v1.0')
    mkdirSync(programs, { recursive: true })
    const said = path.join(folder, 'said')
    // The script writes under another name and renames at the end, so whoever sees `said` appear
    // can read both lines of it.
    writeFileSync(
      path.join(programs, 'powershell.exe'),
      `#!/bin/sh
{ echo "$UPDATE_INSTALLER"; echo "$UPDATE_PROGRAM"; } > "${said}.partial"
mv "${said}.partial" "${said}"`,
    )
    chmodSync(path.join(programs, 'powershell.exe'), 0o755)
    // The platform is passed as `win32`, so the Windows branch runs on this system. With `-e` no
    // script path stands in `process.argv`, so the installer follows directly after the
    // executable.
    const install = `
    const { existsSync } = await import('node:fs')
    const { app, installUpdate } = await import('desktop-webview')
    const [, installer, said] = process.argv
    // Heard before whatever the install does at the end.
    process.on('exit', () => console.log(existsSync(said)))
    installUpdate(installer, { relaunch: true }, 'win32')`
    const args = ['--input-type=module', '-e', install, installer, said]
    const { stdout } = await promisify(execFile)(process.execPath, args, {
      env: { ...process.env, SystemRoot: folder },
    })
    // The child's own exit listener was added before that of `installUpdate` and runs first, so
    // `false` shows that nothing was started while the application still ran.
    expect(stdout).toBe('false\n')
    await vi.waitFor(() => expect(existsSync(said)).toBe(true))
    expect(readFileSync(said, 'utf8')).toBe(`${installer}\n${process.execPath}\n`)
  },
)

test('an application for macOS takes the place of the running one if the same people have signed it', async () => {
  const folder = newFolder()
  const running = path.join(folder, 'Running.app')
  mkdirSync(running)
  writeFileSync(path.join(running, 'version'), 'old')
  const asked: (readonly string[])[] = []
  let signature = 'Executable=/x\ndesignated => identifier "x" and anchor trusted\n'
  const unpack = () =>
    unpackMacApplication(path.join(folder, 'update', 'New.zip'), running, async (command, args) => {
      asked.push(args)
      const isArchiver = command.endsWith('ditto')
      // Like an unpacked archive, the application appears in the folder named by the last
      // argument.
      if (isArchiver) mkdirSync(path.join(args.at(-1)!, 'New.app'), { recursive: true })
      return { stdout: isArchiver ? '' : signature }
    })
  const application = await unpack()
  // The requirement is the text after `designated => ` in the faked signature, passed on with a
  // leading `=`.
  expect(asked[2]).toEqual(['--verify', '--deep', '--strict', '-R', '=identifier "x" and anchor trusted', application])
  writeFileSync(path.join(application, 'version'), 'new')
  const version = () => readFileSync(path.join(running, 'version'), 'utf8')
  // A download that is missing must fail before the running application is touched.
  expect(() => replaceMacApplication(path.join(folder, 'update', 'unpacked', 'Gone.app'), running)).toThrow('ENOENT')
  expect(version()).toBe('old')
  replaceMacApplication(application, running)
  expect(version()).toBe('new')
  // Without a `designated` line there is nothing to compare a new application with, so it is
  // refused.
  signature = 'Executable=/x'
  await expect(unpack()).rejects.toThrow('not signed')
})
