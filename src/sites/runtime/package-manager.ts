import { readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import { satisfies } from 'semver'
import { isRecord } from '../../common/records.ts'
import { isMissing } from '../../common/regular-file.ts'
import { failureMessage } from './output.ts'

const MAX_PACKAGE_JSON_BYTES = 1024 * 1024

const PACKAGE_MANAGER_LOCKFILES = {
  npm: ['package-lock.json', 'npm-shrinkwrap.json'],
  pnpm: ['pnpm-lock.yaml'],
  yarn: ['yarn.lock'],
  bun: ['bun.lock', 'bun.lockb'],
} as const

type KnownManager = keyof typeof PACKAGE_MANAGER_LOCKFILES

export type SitePackageManagerKind = 'npm' | 'pnpm'

/** By what the project declares, else by its lockfiles. Nothing of the project runs. */
export async function detectLocalSitePackageManager(root: string): Promise<SitePackageManagerKind> {
  const declared = await manifestPackageManager(root)
  if (declared) return declared
  const hasFile = (name: string) => regularFileExists(path.join(root, name))
  const managers = Object.keys(PACKAGE_MANAGER_LOCKFILES) as KnownManager[]
  const isLocked = await Promise.all(
    managers.map(async (manager) =>
      (await Promise.all(PACKAGE_MANAGER_LOCKFILES[manager].map(hasFile))).includes(true),
    ),
  )
  const found = managers.filter((_manager, index) => isLocked[index])
  if (found.join() === 'npm,pnpm') {
    const [byNpm, byPnpm] = await Promise.all(
      ['node_modules/.package-lock.json', 'node_modules/.modules.yaml'].map(hasFile),
    )
    return byNpm && !byPnpm ? 'npm' : 'pnpm'
  }
  if (found.length > 1) throw new Error(`local site has conflicting package-manager lockfiles: ${found.join(', ')}`)
  return supported(found[0] ?? 'pnpm')
}

async function manifestPackageManager(root: string): Promise<SitePackageManagerKind | undefined> {
  const manifest = await readManifest(path.join(root, 'package.json'))
  if (manifest?.packageManager === undefined) return undefined
  const { packageManager } = manifest
  if (typeof packageManager !== 'string') throw new Error('local site packageManager must be a supported string')
  const manager = /^(npm|pnpm|yarn|bun)(?:@[^\s\0]+)?$/.exec(packageManager)?.[1]
  if (!manager) throw new Error(`local site packageManager ${JSON.stringify(packageManager)} is unsupported`)
  return supported(manager as KnownManager)
}

function supported(manager: KnownManager): SitePackageManagerKind {
  if (manager === 'npm' || manager === 'pnpm') return manager
  throw new Error(`local site package manager ${manager} is not supported by this Desktop release`)
}

/** Whether Astro is new enough to be told to pass over the lock of another dev server, and the script lets it. */
export async function supportsAstroIgnoreLock(root: string): Promise<boolean> {
  try {
    const astro = await readManifest(path.join(root, 'node_modules', 'astro', 'package.json'))
    if (astro?.name !== 'astro' || typeof astro.version !== 'string' || !satisfies(astro.version, '>=7.1.0'))
      return false
    const scripts = (await readManifest(path.join(root, 'package.json')))?.scripts
    return isRecord(scripts) && typeof scripts.dev === 'string' && !LOCKING_FLAG.test(scripts.dev)
  } catch {
    return false
  }
}

/** Whether the script that starts the dev server replaces the options that we give to Node. */
export async function setsNodeOptions(root: string): Promise<boolean> {
  const manifest = await readManifest(path.join(root, 'package.json')).catch(() => undefined)
  return isRecord(manifest?.scripts) && /\bNODE_OPTIONS\s*=/.test(String(manifest.scripts.dev))
}

const LOCKING_FLAG = /(?:^|[\s"'`])--(?:force|background)(?:$|[\s="'`])/

/** Nothing where there is none. */
export async function readManifest(file: string): Promise<Record<string, unknown> | undefined> {
  const found = await stat(file).catch((error: unknown) => {
    if (isMissing(error)) return undefined
    throw error
  })
  if (!found) return undefined
  if (!found.isFile() || found.size > MAX_PACKAGE_JSON_BYTES) {
    throw new Error('local site package.json is not a readable project manifest')
  }
  let manifest: unknown
  try {
    manifest = JSON.parse(await readFile(file, 'utf8'))
  } catch (error) {
    throw new Error(`local site package.json could not be read: ${failureMessage(error)}`)
  }
  if (!isRecord(manifest)) throw new Error('local site package.json must contain an object')
  return manifest
}

async function regularFileExists(file: string): Promise<boolean> {
  try {
    return (await stat(file)).isFile()
  } catch (error) {
    if (isMissing(error)) return false
    throw error
  }
}
