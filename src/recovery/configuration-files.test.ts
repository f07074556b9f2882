/*
 * Checks how configuration files are opened on each platform, and which files of a home may be
 * moved aside. A fake opener records each target or command in one list, so the order and the
 * route of the calls can be compared at the end.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { testFolder } from '../common/test-folder.ts'
import { listHomeFiles, openConfigurationPath, setHomeFileAside } from './configuration-files.ts'

test('a settings document is made before it is opened, and opens in an editor on macOS', async () => {
  const home = path.join(testFolder(), 'home')
  const file = path.join(home, 'settings.yaml')
  const paths = { settingsDocument: file, profilePatch: 'patch', profileManifest: 'manifest', profileDirectory: home }
  const opened: unknown[] = []
  // Read by openPath at each call, so setting it later makes the same opener fail.
  let failure = ''
  const opener = (platform: NodeJS.Platform) => ({
    platform,
    openPath: async (target: string) => {
      opened.push(target)
      return failure
    },
    run: async (command: string, args: string[]) => {
      opened.push([command, ...args])
      return { exitCode: 1, signal: null, stdout: '', stderr: 'no editor\n' }
    },
  })

  await openConfigurationPath(paths, 'settingsDocument', opener('linux'))
  expect(readFileSync(file, 'utf8')).toBe('')
  writeFileSync(file, 'mine')
  // The anchors show that the newline after the program's stderr is trimmed.
  await expect(openConfigurationPath(paths, 'settingsDocument', opener('darwin'))).rejects.toThrow(/^no editor$/)
  // A second opening must not empty a document that the user has written to.
  expect(readFileSync(file, 'utf8')).toBe('mine')
  await openConfigurationPath(paths, 'profilePatch', opener('darwin'))
  // On macOS the settings document goes through the command, while the patch still goes through
  // openPath.
  expect(opened).toEqual([file, ['/usr/bin/open', '-t', file], 'patch'])

  failure = 'no program for it'
  await expect(openConfigurationPath(paths, 'profileDirectory', opener('win32'))).rejects.toThrow(failure)
})

test('only what every profile starts with is set aside, and stays where it was', () => {
  const home = testFolder({ 'settings.yaml': 'a: [', 'MEMORY.md': 'tea', '.agent-presets/x': '' })
  expect(listHomeFiles(home)).toEqual(['settings.yaml', '.agent-presets'])
  const place = setHomeFileAside(home, 'settings.yaml')
  expect(path.dirname(place)).toBe(home)
  expect(readFileSync(place, 'utf8')).toBe('a: [')
  expect(listHomeFiles(home)).toEqual(['.agent-presets'])
  // Refused for different reasons: the first has already been moved, the second exists but is not
  // on the list, and the third would lead out of the home.
  for (const name of ['settings.yaml', 'MEMORY.md', '../x']) {
    expect(() => setHomeFileAside(home, name)).toThrow(`${name} is not there`)
  }
})
