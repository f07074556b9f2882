import { existsSync, readFileSync, statSync } from 'node:fs'
import path from 'node:path'
import { readProfileManifest } from '@kestrove-ai/kvr-app-boot'
import { withFileLock, writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'

const APP = 'plugin-manager'

/**
 * Runs the package manager on a profile, given its command and arguments, and brings the profile's
 * bundle list in line with what came and went. Answers the exit code.
 */
export async function changePackages(
  dir: string,
  args: readonly string[],
  run: (args: readonly string[]) => Promise<number>,
): Promise<number> {
  // The package manager would link what does not exist, and call it done.
  const missing = args.map(pathOfTarget).find((file) => file && !existsSync(file))
  if (missing) throw new Error(`${missing} does not exist`)
  // The package manager writes back the manifest that it read, so nobody else may change it meanwhile.
  return withFileLock(path.join(dir, 'package.json'), async () => {
    const before = dependenciesOf(dir)
    const exitCode = await run(args)
    if (exitCode === 0) {
      const after = dependenciesOf(dir)
      // Adding a package again is how people switch its bundle on again.
      const asked = args[0] === 'add' ? args.slice(1).map((target) => packageOfTarget(dir, target)) : []
      const added = after.filter((name) => !before.includes(name) || asked.includes(name))
      await updateBundles(dir, (bundles) => [
        ...bundles.filter((name) => !before.includes(name) || after.includes(name)),
        ...added.filter((name) => !bundles.includes(name) && isBundle(dir, name)),
      ])
    }
    return exitCode
  })
}

/** Switches one bundle in the profile's list; false when it was so already. */
export function switchBundle(dir: string, name: string, enabled: boolean): Promise<boolean> {
  return withFileLock(path.join(dir, 'package.json'), () =>
    updateBundles(dir, (bundles) => {
      if (enabled) return bundles.includes(name) ? bundles : [...bundles, name]
      return bundles.filter((other) => other !== name)
    }),
  )
}

export function bundlesOf(dir: string): string[] {
  const bundles = readProfileManifest(APP, dir).kvr?.profile?.bundles ?? []
  if (Array.isArray(bundles) && bundles.every((name) => typeof name === 'string')) return bundles
  throw new Error(`${path.join(dir, 'package.json')}: kvr.profile.bundles must be a list of package names`)
}

export function dependenciesOf(dir: string): string[] {
  return Object.keys(readProfileManifest(APP, dir).dependencies ?? {})
}

async function updateBundles(dir: string, change: (bundles: string[]) => string[]): Promise<boolean> {
  const bundles = bundlesOf(dir)
  const next = change(bundles)
  if (next.length === bundles.length && next.every((name, index) => name === bundles[index])) return false
  const manifest = readProfileManifest(APP, dir)
  const kvr = { ...manifest.kvr, profile: { ...manifest.kvr?.profile, bundles: next } }
  const file = path.join(dir, 'package.json')
  const text = `${JSON.stringify({ ...manifest, kvr }, null, 2)}\n`
  await writeFileAtomic(file, text, { mode: statSync(file).mode & 0o777 })
  return true
}

function isBundle(dir: string, name: string): boolean {
  return declaresBundle(manifestIn(path.join(dir, 'node_modules', name)))
}

export function declaresBundle(manifest: Record<string, unknown> | undefined): boolean {
  return Boolean((manifest?.kvr as { bundle?: unknown } | undefined)?.bundle)
}

/** The installed package that an argument such as `name@1.2.3`, a folder or an archive means. */
function packageOfTarget(dir: string, target: string): string | undefined {
  const file = pathOfTarget(target)
  if (!file) return /^(@[^/@]+\/)?[^/@]+/.exec(target)?.[0]
  const sources = Object.entries(readProfileManifest(APP, dir).dependencies ?? {})
  return sources.find(([, source]) => path.resolve(dir, withoutProtocol(source)) === path.resolve(file))?.[0]
}

function pathOfTarget(target: string): string | undefined {
  const file = withoutProtocol(target)
  return path.isAbsolute(file) ? file : undefined
}

function withoutProtocol(target: string): string {
  return target.replace(/^(file|link):/, '')
}

function manifestIn(directory: string): Record<string, unknown> | undefined {
  const file = path.join(directory, 'package.json')
  return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : undefined
}
