import { createHash } from 'node:crypto'
import path from 'node:path'
import { isRecord } from '../../common/records.ts'
import { parseYaml } from '../../common/yaml-document.ts'
import { DependencySyncError } from '../errors.ts'
import { installConfigEntries } from './install-settings.ts'
import { readProjectFile } from './project-file.ts'

export const LOCK_FILES = [
  'package-lock.json',
  'npm-shrinkwrap.json',
  'pnpm-lock.yaml',
  'yarn.lock',
  'bun.lock',
  'bun.lockb',
]

export const DEPENDENCY_GROUPS = ['dependencies', 'devDependencies', 'optionalDependencies']

/** Scripts of a project that run when its packages are installed. Fingerprints that were kept depend on their order. */
export const INSTALL_HOOKS = [
  'preinstall',
  'install',
  'postinstall',
  'prepare',
  'preprepare',
  'postprepare',
  'prepublish',
]

/** Hooks of pnpm. The newer one prefers the second file. */
export const PNPM_HOOK_FILES = ['.pnpmfile.cjs', '.pnpmfile.mjs']

const INPUTS = ['package.json', ...LOCK_FILES, '.npmrc', 'pnpm-workspace.yaml', '.pnpmfile.cjs', '.yarnrc.yml']

/** Changes with everything that decides which packages are installed, also when a file goes or is emptied. */
export async function dependencyFingerprint(root: string): Promise<string> {
  const hash = createHash('sha256')
  for (const name of INPUTS) {
    const content = await readInput(root, name)
    hash.update(JSON.stringify([name, content?.length ?? null])).update(content ?? '')
  }
  return hash.digest('hex')
}

/**
 * Changes with everything that decides how packages are installed. Packages of before may match the lock file and still
 * lack a hook, a patch or a build.
 */
export async function installationFingerprint(root: string): Promise<string> {
  const manifest = recordOf(JSON.parse((await readText(root, 'package.json')) ?? '{}'))
  const isPnpm = (await readInput(root, 'pnpm-lock.yaml')) !== undefined
  const workspace = isPnpm ? recordOf(parseYaml((await readText(root, 'pnpm-workspace.yaml')) ?? '')) : {}
  const entries = installConfigEntries((await readText(root, '.npmrc')) ?? '')
  const values = (record: Record<string, unknown>, names: string[]) => names.map((name) => [name, record[name] ?? null])
  const requirements = [
    values(manifest, ['overrides', 'resolutions', 'pnpm', 'workspaces']),
    values(recordOf(manifest.scripts), INSTALL_HOOKS),
    values(workspace, WORKSPACE_REQUIREMENTS),
    entries.filter(([key]) => NPMRC_REQUIREMENTS.includes(key)),
  ]
  const hash = createHash('sha256').update(JSON.stringify(requirements))
  return hash.update((await readInput(root, '.pnpmfile.cjs')) ?? '').digest('hex')
}

const WORKSPACE_REQUIREMENTS = [
  'overrides',
  'patchedDependencies',
  'packageExtensions',
  'configDependencies',
  'catalog',
  'catalogs',
  'allowBuilds',
  'onlyBuiltDependencies',
  'ignoredBuiltDependencies',
  'neverBuiltDependencies',
  'dangerouslyAllowAllBuilds',
  'ignoreScripts',
  'ignoreDepScripts',
  'ignorePnpmfile',
  'scriptShell',
  'nodeOptions',
  'pnpmfile',
  'globalPnpmfile',
]

const NPMRC_REQUIREMENTS = [
  'script-shell',
  'node-options',
  'onload-script',
  'pnpmfile',
  'global-pnpmfile',
  'ignore-scripts',
  'ignore-dep-scripts',
  'ignore-pnpmfile',
  'config-dependencies',
]

/** Nothing where there is no such file. */
export async function readInput(root: string, name: string): Promise<Buffer | undefined> {
  return await readProjectFile(
    path.join(root, name),
    () => new DependencySyncError('项目清单、锁文件或配置不是可安全读取的普通文件，请手动检查。'),
  )
}

export async function readText(root: string, name: string): Promise<string | undefined> {
  return (await readInput(root, name))?.toString('utf8')
}

/** Nothing in it, when it is no object. */
export function recordOf(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {}
}
