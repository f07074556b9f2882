/*
 * Starts a copy of the project through scripts/run.mjs as a child process, twice, with packages
 * and build both out of date. A held instance lock makes the first start skip all renewal; once it
 * is released, the second tries to install, fails, and falls back to the old build.
 */
import { spawnSync } from 'node:child_process'
import { appendFileSync, cpSync, existsSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { lockInstance } from '../platform/webview/src/instance-lock.ts'
import { packageFile } from '../src/common/package-paths.ts'
import { testFolder } from '../src/common/test-folder.ts'
import { defaultDesktopUserDataDirectory } from '../src/launch/app-identity.ts'

test('a start never takes away the version that was built before: not from a running one, nor without a network', async () => {
  // A clone after a pull: it was built, and nothing of it is up to date any more.
  const root = testFolder({ 'lib/main.js': '', 'lib/bin.js': `console.log('started')`, 'client-packages/new.ts': '' })
  for (const name of ['package.json', 'package-lock.json', 'scripts', 'src', 'platform', 'native-ui']) {
    cpSync(packageFile(name), path.join(root, name), { recursive: true })
  }
  symlinkSync(packageFile('node_modules'), path.join(root, 'node_modules'))
  // Still valid JSON, but another digest, so a stamp in the linked node_modules no longer matches.
  appendFileSync(path.join(root, 'package.json'), '\n')
  const home = testFolder()
  const environment = { HOME: home, XDG_CONFIG_HOME: path.join(home, 'config') }
  const start = () => {
    // An empty cache of its own keeps npm from finding the packages without the registry.
    const nowhere = { npm_config_registry: 'http://127.0.0.1:1/', npm_config_cache: path.join(home, 'npm') }
    const env = { ...process.env, ...environment, ...nowhere, KVR_CHROMIUM: process.execPath }
    const run = spawnSync(process.execPath, ['scripts/run.mjs', 'start'], { cwd: root, env, encoding: 'utf8' })
    return run.stdout + run.stderr
  }
  // The child works out the same directory from HOME and XDG_CONFIG_HOME, and so meets this lock.
  const userData = defaultDesktopUserDataDirectory(process.platform, environment, home)
  const end = await lockInstance(userData, { arguments: [], workingDirectory: '/', data: undefined }, () => undefined)
  expect(start()).toBe('started\n')
  end!()
  // The error was printed before the program started, but stdout is joined ahead of stderr, hence
  // this order.
  expect(start()).toMatch(/Installing packages …\n[\s\S]*started\n[\s\S]*registry cannot be reached/)
  // Without a stamp the next start tries to build again.
  expect([existsSync(path.join(root, 'lib/.up-to-date')), existsSync(path.join(root, 'node_modules/node'))]).toEqual([
    false,
    true,
  ])
})
