/*
 * Checks how the default program for a web address is found on Linux, macOS and Windows, all in
 * one run. The platform and the function that asks system programs are passed in, so the answers
 * are made up here. A temporary folder serves as the Linux data folder and also holds the program
 * to be found.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, expect, vi } from 'vitest'
import { posixTest } from '../../../tests/posix-test.ts'
import { defaultApplicationPath } from './default-application.ts'

const folder = mkdtempSync(path.join(tmpdir(), 'webview-default-'))
afterAll(() => rmSync(folder, { recursive: true, force: true }))

const CHOICE = 'HKCU\\Software\\Microsoft\\Windows\\Shell\\Associations\\UrlAssociations\\https\\UserChoice'
/**
 * Answers by key in the layout of reg.exe, and throws for a key it doesn't have, as a failing
 * program would.
 */
const registry =
  (values: Record<string, string>) =>
  async (program: string, [, key]: string[]) => {
    // Any other would be looked for in the working directory first.
    expect(program).toMatch(/^C:\\Windows.System32.reg\.exe$/i)
    if (!(key! in values)) throw new Error('ERROR: The system was unable to find the specified registry key or value.')
    return `${key}\r\n    (Default)    REG_SZ    ${values[key!]}\r\n`
  }

posixTest('the default program for an address is found as each system keeps it', async () => {
  mkdirSync(path.join(folder, 'applications'))
  writeFileSync(path.join(folder, 'applications', 'web.desktop'), '[Desktop Entry]\nName=Web\nExec=browser %U\n')
  writeFileSync(path.join(folder, 'browser'), '', { mode: 0o755 })
  vi.stubEnv('XDG_DATA_HOME', folder)
  // The first folder lacks the program, so the search has to go on to the second.
  vi.stubEnv('PATH', `/nowhere:${folder}`)
  const find = (platform: NodeJS.Platform, ask: (program: string, args: string[]) => Promise<string>) =>
    defaultApplicationPath('https://example.com/', platform, ask)

  expect(await find('linux', async () => 'web.desktop')).toBe(path.join(folder, 'browser'))
  expect(await find('linux', async () => 'gone.desktop')).toBeUndefined()
  // With an empty answer the joined path is the `applications` folder itself, which exists but
  // can't be read as a file.
  expect(await find('linux', async () => '')).toBeUndefined()
  expect(await find('darwin', async () => '/Applications/Web.app')).toBe('/Applications/Web.app')
  const chosen = registry({
    [CHOICE]: 'WebHTML',
    'HKCR\\WebHTML\\shell\\open\\command': '"C:\\Program Files\\Web\\web.exe" --single-argument %1',
  })
  expect(await find('win32', chosen)).toBe('C:\\Program Files\\Web\\web.exe')
  // No choice of the user is stored here, so the key of the scheme itself has to serve.
  const usual = registry({ 'HKCR\\https\\shell\\open\\command': 'C:\\Web\\web.exe %1' })
  expect(await find('win32', usual)).toBe('C:\\Web\\web.exe')
  vi.unstubAllEnvs()
})
