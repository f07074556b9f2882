/*
 * Starts a profile as a web host, prints the address that opens its page, and keeps running until
 * an exit code is known. `runWeb` holds the order together: the proxy policy is installed before
 * any plugin starts and is released only after the plugin tree has been disposed. `start` reads
 * the profile's layers once, composes them with the user's patches and hands them to `boot`, along
 * with a callback that provides services on the root context. Signals and the `appExit` service
 * settle the same promise, and the first of them decides the exit code.
 */
import { writeFileSync } from 'node:fs'
import path from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { parseArgs } from 'node:util'
import type { LoaderPatch } from '@kestrove-ai/kvr-app-boot'
import {
  boot,
  loadLayeredEnv,
  PluginPackages,
  PROFILE_PATCH_FILENAME,
  resolveRuntimePackages,
} from '@kestrove-ai/kvr-app-boot'
import type {} from '@kestrove-ai/kvr-cmdline'
import type {} from '@kestrove-ai/kvr-connection'
import { installProxyPolicy } from '@kestrove-ai/kvr-http-proxy'
import { KVR_LAUNCH_ENVIRONMENT_KEY } from '@kestrove-ai/kvr-launch-environment'
import type { Context } from '@kestrove-ai/ravlin'
import { packageManager } from './plugin-command.ts'
import type { Profile } from './profile.ts'
import { readLayers, readMachinePatches, readProfilePatches } from './profile.ts'

/** Runs a profile for a browser until somebody ends it; answers the exit code. */
export async function runWeb(profile: Profile, args: string[]): Promise<number> {
  const { port } = parseArgs({ args, options: { port: { type: 'string' } } }).values
  const end = Promise.withResolvers<number>()
  // Each listener goes after its first signal, so a second one of the same kind gets Node's
  // default, which ends the process at once, unless another listener is there. A signal during the
  // start doesn't break it off: the promise is settled by then, and the wait below ends
  // immediately.
  for (const signal of ['SIGINT', 'SIGTERM']) process.once(signal, () => end.resolve(0))
  const report = (message: string) => process.stderr.write(`kvr: ${message}\n`)
  const releaseProxy = installProxyPolicy({ bypass: [], bypassSimpleHostnames: false }, process.env, report)
  const root = await start(profile, port === undefined ? undefined : parsePort(port), end.resolve)
  if (!root.has('connection')) {
    await root.fiber.dispose()
    throw new Error(`the profile ${profile.name} has no page: its bundles bring no connection`)
  }
  process.stdout.write(`${root.connection.authenticatedUrl(root.webServer.origin)}\n`)
  const exitCode = await end.promise
  await root.fiber.dispose()
  releaseProxy()
  return exitCode
}

async function start(profile: Profile, port: number | undefined, exit: (code: number) => void): Promise<Context> {
  const { dir, home } = profile
  const layers = readLayers(profile)
  // Later patches win, so a port from the command line comes last. The default for `own` is
  // computed at each call: both user patch files are read anew, while the layers stay as they were
  // at the start.
  const compose = (own: readonly LoaderPatch[] = readProfilePatches(profile)): LoaderPatch[] => [
    ...layers.flatMap((layer) => layer.patches),
    ...own,
    ...readMachinePatches(profile),
    ...(port === undefined ? [] : [{ id: 'webserver', config: { port } }]),
  ]
  const installAnchor = fileURLToPath(import.meta.url)
  const resolution = await resolveRuntimePackages({ installAnchor, home, profile: { ...profile, layers } })
  const rootConfig = path.join(dir, 'ravlin.yml')
  // Written anew at each start, so nothing kept in this file survives; the rows come from the
  // composed patches.
  writeFileSync(rootConfig, '[]\n')
  const prepare = async (root: Context) => {
    root.provide('profileContext', {
      ...profile,
      patchPath: path.join(dir, PROFILE_PATCH_FILENAME),
      installAnchor,
      cwd: process.cwd(),
      startedBundles: layers.map((layer) => layer.packageName),
      overlays: [],
      // A candidate's patches stand in for the profile's own; without them, `undefined` brings
      // back the default, which reads the file.
      readPatches: (candidate) => compose(candidate?.patches),
      packageManager: packageManager(),
    })
    await root.plugin(PluginPackages, { resolution })
    root.provide(KVR_LAUNCH_ENVIRONMENT_KEY, loadLayeredEnv('kvr', process.cwd()))
    root.provide('appExit', exit)
  }
  return boot('kvr', rootConfig, compose(), prepare, pathToFileURL(path.join(dir, 'package.json')).href)
}

function parsePort(text: string): number {
  // `-1`, `80.5` and `1e3` fail the pattern and become NaN. The check below is negated because NaN
  // compares false with everything: `port > 65535` would let it through.
  const port = /^\d{1,5}$/.test(text) ? Number(text) : Number.NaN
  if (!(port <= 65535)) throw new Error(`--port must be a whole number from 0 to 65535, not ${JSON.stringify(text)}`)
  return port
}
