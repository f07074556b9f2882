import { randomInt } from 'node:crypto'
import path from 'node:path'
import type { SubprocessHandle, SubprocessService, SubprocessSpec } from '@kestrove-ai/kvr-subprocess'
import { LocalSubprocessRuntime } from '@kestrove-ai/kvr-subprocess-local'
import { Context } from '@kestrove-ai/ravlin'
import { onTestFinished } from 'vitest'
import { packageFile } from '../../common/package-paths.ts'
import { testFolder } from '../../common/test-folder.ts'
import { clearEnvironmentModule } from '../../runtimes/clear-environment.ts'
import { DesktopNpmRuntime } from '../../runtimes/npm.ts'
import type { LocalSite } from '../site.ts'
import { LocalSiteProcessManager, type LocalSiteProcessManagerOptions } from './processes.ts'
import { siteRunChallenge } from './run-identity.ts'

/** With real processes and the real pnpm; all of it ends with the running test. */
export async function testSiteManager(
  options: Partial<LocalSiteProcessManagerOptions> = {},
): Promise<LocalSiteProcessManager> {
  return new LocalSiteProcessManager({
    subprocess: options.subprocess ?? (await realSubprocess()),
    bootstrap: testBootstrap(),
    ensureEditorConfig: async () => undefined,
    latestEditorVersion: async () => '1.0.0',
    readinessIntervalMs: 20,
    ...options,
  })
}

export async function realSubprocess(): Promise<SubprocessService> {
  const root = new Context()
  onTestFinished(() => root.fiber.dispose())
  await root.plugin(LocalSubprocessRuntime)
  return root.subprocess
}

/** Real processes, of which only `isGone` says whether they have ended. */
export async function uncertainSubprocess(isGone = () => false): Promise<SubprocessService> {
  const real = await realSubprocess()
  const spawn = (spec: SubprocessSpec): SubprocessHandle => {
    const handle = real.spawn(spec)
    // It is ended by what it really does: by the answer below it would be killed without a pause, for ever.
    const terminate = () => handle.terminate()
    return Object.create(handle, { waitForExit: { value: async () => isGone() }, terminate: { value: terminate } })
  }
  return Object.create(real, { spawn: { value: spawn } })
}

export function testBootstrap(pnpmBinPath = packageFile('node_modules/pnpm/bin/pnpm.mjs')) {
  const homeDir = testFolder({ 'clear-environment.mjs': clearEnvironmentModule() })
  return {
    homeDir,
    pnpmBinPath,
    appExecutable: process.execPath,
    nodeBinDir: path.dirname(process.execPath),
    nodeShimPath: process.execPath,
    clearEnvironmentPath: path.join(homeDir, 'clear-environment.mjs'),
  }
}

/** With this program in the place of npm. */
export function testNpm(program: string): DesktopNpmRuntime {
  const stateDir = testFolder({ 'npm.cjs': program, 'preload.mjs': '' })
  return new DesktopNpmRuntime({
    platform: process.platform,
    nodeExecutable: process.execPath,
    npmCli: path.join(stateDir, 'npm.cjs'),
    preloadPath: path.join(stateDir, 'preload.mjs'),
    stateDir,
    homeDir: stateDir,
  })
}

/** A project whose dev server is this program; by default one that answers every request with the project's folder. */
export function testSite(program = SERVER, port = PORT, files: Record<string, unknown> = {}): LocalSite {
  const root = testFolder({ 'package.json': { scripts: { dev: 'node dev.js' } }, 'dev.js': program, ...files })
  return { id: root, name: 'site', root, port, url: `http://127.0.0.1:${port}/`, addedAt: '' }
}

/** Where other tests hardly look for one at the same time. */
const PORT = randomInt(20_000, 30_000)

const SERVER = `
const port = process.argv[process.argv.indexOf('--port') + 1]
require('node:http').createServer((_request, response) => response.end(process.cwd())).listen(port, '127.0.0.1')`

/** Whether the page is there and comes from this very run. */
export function pageOf(site: LocalSite) {
  return async (port: number, runId: string, signal: AbortSignal): Promise<LocalSite | undefined> => {
    const url = `http://127.0.0.1:${port}/`
    const { headers, matches } = siteRunChallenge(runId)
    const response = await fetch(url, { headers, signal })
    return matches(response) && (await response.text()) === site.root ? { ...site, port, url } : undefined
  }
}
