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
import { provideCmdline } from '@kestrove-ai/kvr-cmdline'
import type {} from '@kestrove-ai/kvr-connection'
import { installProxyPolicy } from '@kestrove-ai/kvr-http-proxy'
import { KVR_LAUNCH_ENVIRONMENT_KEY } from '@kestrove-ai/kvr-launch-environment'
import type { Context } from '@kestrove-ai/ravlin'
import { packageManager } from './plugin-command.ts'
import type { Profile } from './profile.ts'
import { readLayers, readOwnPatches } from './profile.ts'

/** Runs a profile for a browser until somebody ends it; answers the exit code. */
export async function runWeb(profile: Profile, args: string[]): Promise<number> {
  const { port } = parseArgs({ args, options: { port: { type: 'string' } } }).values
  const end = Promise.withResolvers<number>()
  for (const signal of ['SIGINT', 'SIGTERM']) process.once(signal, () => end.resolve(0))
  const report = (message: string) => process.stderr.write(`kvr: ${message}\n`)
  const releaseProxy = installProxyPolicy({ bypass: [], bypassSimpleHostnames: false }, process.env, report)
  const root = await start(profile, port, end.resolve)
  process.stdout.write(`${root.connection.authenticatedUrl(root.webServer.origin)}\n`)
  const exitCode = await end.promise
  await root.fiber.dispose()
  releaseProxy()
  return exitCode
}

async function start(profile: Profile, port: string | undefined, exit: (code: number) => void): Promise<Context> {
  const { dir, home } = profile
  const layers = readLayers(profile)
  const compose = (own: readonly LoaderPatch[]): LoaderPatch[] => [
    ...layers.flatMap((layer) => layer.patches),
    ...own,
    ...(port === undefined ? [] : [{ id: 'webserver', config: { port: Number(port) } }]),
  ]
  const installAnchor = fileURLToPath(import.meta.url)
  const resolution = await resolveRuntimePackages({ installAnchor, home, profile: { ...profile, layers } })
  const rootConfig = path.join(dir, 'ravlin.yml')
  writeFileSync(rootConfig, '[]\n')
  const booted = Promise.withResolvers<void>()
  const prepare = async (root: Context) => {
    root.provide('profileContext', {
      ...profile,
      patchPath: path.join(dir, PROFILE_PATCH_FILENAME),
      installAnchor,
      cwd: process.cwd(),
      startedBundles: layers.map((layer) => layer.packageName),
      overlays: [],
      readPatches: (candidate) => compose(candidate?.patches ?? readOwnPatches(profile)),
      packageManager: packageManager(),
    })
    await root.plugin(PluginPackages, { resolution })
    root.provide(KVR_LAUNCH_ENVIRONMENT_KEY, loadLayeredEnv('kvr', process.cwd()))
    provideCmdline(root, { ready: { onReady: (listener) => onceSettled(booted.promise, listener) }, args: [], exit })
  }
  const base = pathToFileURL(path.join(dir, 'package.json')).href
  const root = await boot('kvr', rootConfig, compose(readOwnPatches(profile)), prepare, base)
  booted.resolve()
  return root
}

function onceSettled(event: Promise<void>, listener: () => void): () => void {
  let wanted = true
  void event.then(() => wanted && listener())
  return () => {
    wanted = false
  }
}
