/*
 * Runs the real pnpm on a temporary profile with one local plugin, using the environment that was
 * handed to installDesktopPnpmRuntime. The plugin's postinstall script writes the value of NODE
 * into a file, which shows later whether and by which runtime it was built. The test installs,
 * renames the profile, edits the recorded store path and lets materializeMovedProfile repair the
 * result.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterEach, expect, vi } from 'vitest'
import { posixTest } from '../../tests/posix-test.ts'
import { testFolder } from '../common/test-folder.ts'
import { packagedDependencyPath } from '../profiles/packages/archive-paths.ts'
import { hasMovedProfileVirtualStore, materializeMovedProfile } from '../profiles/packages/profile-materializer.ts'
import { installDesktopPnpmRuntime } from './command-runtime.ts'

afterEach(() => vi.unstubAllEnvs())

posixTest('a profile that was installed with the pnpm command repairs itself after a move', async () => {
  const folder = testFolder({
    'plugin/package.json': { name: 'plugin', version: '1.0.0', scripts: { postinstall: 'node build.cjs' } },
    'plugin/build.cjs': `require('node:fs').writeFileSync('built', process.env.NODE)`,
    'profiles/old/package.json': { dependencies: { plugin: 'file:../../plugin' } },
    'profiles/old/pnpm-workspace.yaml': 'allowBuilds:\n  plugin@file:../../plugin: true\n',
  })
  // These must be set before process.env is copied below, so that pnpm keeps its data, cache and
  // state inside the test folder.
  for (const name of ['XDG_DATA_HOME', 'XDG_CACHE_HOME', 'XDG_STATE_HOME']) vi.stubEnv(name, path.join(folder, name))
  const program = {
    appExecutable: process.execPath,
    pnpmBinPath: packagedDependencyPath(import.meta.url, 'pnpm/bin/pnpm.mjs'),
    runtimeVersion: '1.2.3',
  }
  const environment: NodeJS.ProcessEnv = { ...process.env, CI: 'true' }
  const stateDir = path.join(folder, 'commands')
  const runtime = installDesktopPnpmRuntime({ ...program, platform: process.platform, stateDir, environment })
  const old = path.join(folder, 'profiles', 'old')
  execFileSync('pnpm', ['install'], { cwd: old, env: environment })
  const built = (profile: string) => readFileSync(path.join(profile, 'node_modules/plugin/built'), 'utf8')
  expect(built(old)).toBe(runtime.nodeShimPath)

  const profileDir = path.join(folder, 'profiles', 'new')
  renameSync(old, profileDir)
  // A rename alone does not count as a move here, because the metadata names the store relatively,
  // as `.pnpm`.
  expect(await hasMovedProfileVirtualStore(profileDir)).toBe(false)
  // What a move leaves on Windows: packages are sought, and linked, where the profile was.
  const metadata = path.join(profileDir, 'node_modules/.modules.yaml')
  const store = JSON.stringify(path.join(old, 'node_modules/.pnpm'))
  writeFileSync(metadata, readFileSync(metadata, 'utf8').replace(/(?<="virtualStoreDir": )".pnpm"/, store))
  // Without the store, the plugin's file can be read again only if the repair really links and
  // builds the package.
  rmSync(path.join(profileDir, 'node_modules/.pnpm'), { recursive: true })
  await materializeMovedProfile({ ...program, ...runtime, homeDir: folder, profileDir })
  expect(built(profileDir)).toBe(runtime.nodeShimPath)
  expect(await hasMovedProfileVirtualStore(profileDir)).toBe(false)
  // The metadata pointed to the old place, and the repair must not create anything there.
  expect(existsSync(old)).toBe(false)
})
