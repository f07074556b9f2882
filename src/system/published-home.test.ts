/*
 * Checks that the home path reaches other programs on Windows and macOS, and that children learn
 * the office engine's folder. No system command runs: a recorder passed in place of the real
 * runner notes each call and returns prepared answers. The publishing tests then compare the whole
 * list of calls, so an extra, missing or reordered command fails them.
 */
import { readFileSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import { testFolder } from '../common/test-folder.ts'
import { publishDesktopOfficeEngine } from './office-engine.ts'
import { publishVelquarinHomeMacos, publishVelquarinHomeWindows, windowsReadVelquarinHome } from './published-home.ts'

/** Stands for the system's commands; `answers` by the first argument, and success without output for the others. */
function commands(answers: Record<string, { exitCode: number | null; stdout: string }> = {}) {
  const calls: string[] = []
  const run = async (command: string, args: string[]) => {
    // Only the program's name is kept, so `reg.exe` is noted as `reg` whatever folder it is
    // started from and on whatever system the test runs.
    calls.push([path.win32.basename(command, '.exe'), ...args].join(' '))
    return answers[args[0]!] ?? { exitCode: 0, stdout: '' }
  }
  return { calls, run, broadcast: async () => void calls.push('broadcast') }
}

const registry = (value: string, type = 'REG_SZ') => ({
  exitCode: 0,
  stdout: `\r\nHKEY_CURRENT_USER\\Environment\r\n    VELQUARIN_HOME    ${type}    ${value}\r\n\r\n`,
})
const home = 'C:\\Users\\a b\\Velquarin\\kvr-home'
const added = `reg add HKCU\\Environment /v VELQUARIN_HOME /t REG_SZ /d ${home} /f`

// Trailing spaces are trimmed, so the first case writes nothing. The reader matches `REG_SZ`
// alone: the same path under another type counts as absent and is written again. In the last case
// `add` ends with null instead of 0, so no broadcast follows.
test.each([
  ['the same value', { query: registry(`${home}  `) }, []],
  ['another value', { query: registry('C:\\old') }, [added, 'broadcast']],
  ['a value of another type', { query: registry(home, 'REG_EXPAND_SZ') }, [added, 'broadcast']],
  [
    'no value, and none can be written',
    { query: { exitCode: 1, stdout: '' }, add: { exitCode: null, stdout: '' } },
    [added],
  ],
])('Windows: %s', async (_name, answers, changes) => {
  const system = commands(answers)
  await publishVelquarinHomeWindows(home, system)
  expect(system.calls).toEqual(['reg query HKCU\\Environment /v VELQUARIN_HOME', ...changes])
})

test('a path that the console of Windows can not spell is read from the environment', async () => {
  const { run } = commands({ query: registry('C:\\Users\\\uFFFD\uFFFD\\Velquarin') })
  const inherited = { VELQUARIN_HOME: 'C:\\Users\\张三\\Velquarin' }
  expect(await windowsReadVelquarinHome(run, inherited)).toBe(inherited.VELQUARIN_HOME)
})

test('macOS learns the home now and at every sign-in, and its agent is written only when it differs', async () => {
  const file = path.join(testFolder(), 'Library', 'LaunchAgents', 'agent.plist')
  // A failing `unload`, as for an agent that is not loaded yet, must not keep `load` from running.
  const { calls, run } = commands({ unload: { exitCode: 1, stdout: '' } })
  const where = '/Users/R&D <a>/kvr-home'
  await publishVelquarinHomeMacos(where, { run, file })
  expect(readFileSync(file, 'utf8')).toContain('<string>/Users/R&amp;D &lt;a>/kvr-home</string>')
  await publishVelquarinHomeMacos(where, { run, file })
  const now = `launchctl setenv VELQUARIN_HOME ${where}`
  // The second call finds the file unchanged and repeats `setenv` alone.
  expect(calls).toEqual([now, `launchctl unload ${file}`, `launchctl load ${file}`, now])
})

test('children find the office engine that was shipped for their platform, and no other', () => {
  const folder = testFolder({ 'node_modules/@kestrove-ai/libreoffice-kit-win32-x64/package.json': {} })
  const engineOn = (platform: NodeJS.Platform) => {
    // The stale value must vanish even where no engine is found.
    const environment: NodeJS.ProcessEnv = { VLQ_OFFICE_ENGINE_ROOT: '/stale' }
    publishDesktopOfficeEngine(pathToFileURL(path.join(folder, 'main.js')), environment, platform, 'x64')
    return environment.VLQ_OFFICE_ENGINE_ROOT
  }
  expect(engineOn('win32')).toBe(path.join(folder, 'node_modules/@kestrove-ai/libreoffice-kit-win32-x64'))
  expect([engineOn('darwin'), engineOn('linux')]).toEqual([undefined, undefined])
})
