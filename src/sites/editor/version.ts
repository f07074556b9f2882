import { mkdir, mkdtemp, readFile, rm } from 'node:fs/promises'
import path from 'node:path'
import type { SubprocessService } from '@kestrove-ai/kvr-subprocess'
import { parse } from 'semver'
import type { DesktopNpmRuntime } from '../../runtimes/npm.ts'
import { LocalSiteInstallError } from '../errors.ts'
import { recordOf } from '../runtime/package-inputs.ts'
import type { EditorVersionOperation } from '../runtime/processes.ts'

export const EDITOR_PACKAGE = '@velquarin/astro-visual-editor'

/** The groups in which a package names others that it runs with. */
export const RUNTIME_GROUPS = ['dependencies', 'optionalDependencies', 'peerDependencies']

/** What npm must not pass over in a new project, whatever the user has told it. */
export const NEW_SITE_NPM_CHECKS = [
  '--strict-peer-deps',
  '--engine-strict',
  '--legacy-peer-deps=false',
  '--force=false',
]

const VERSION_TIMEOUT_MS = 30_000
const LOCK_TIMEOUT_MS = 180_000

/** The newest editor, as the registry has it now. An older one never takes its place: the project would keep it. */
export async function latestNewSiteEditorVersion(
  root: string,
  npm: DesktopNpmRuntime,
  subprocess: SubprocessService,
  operation: EditorVersionOperation,
): Promise<string> {
  const { signal } = operation
  signal.throwIfAborted()
  operation.progress('dependencies', '正在查询可视化编辑器最新稳定版…')
  try {
    const version = await askRegistry({ cwd: root, npm, subprocess, signal })
    signal.throwIfAborted()
    operation.progress('dependencies', `可视化编辑器最新稳定版：${version}`)
    return version
  } catch (cause) {
    signal.throwIfAborted()
    if (cause instanceof LocalSiteInstallError) throw cause
    const message = '无法确认可视化编辑器最新稳定版，请检查网络或 npm registry 后重试；未回退旧版。'
    throw new LocalSiteInstallError(message, { cause })
  }
}

/** Pins the newest editor in the manifest and the npm lock file of a new project. Installs nothing. */
export async function lockNewSiteEditor(
  root: string,
  npm: DesktopNpmRuntime,
  subprocess: SubprocessService,
  operation: EditorVersionOperation,
): Promise<void> {
  const { signal } = operation
  const version = await latestNewSiteEditorVersion(root, npm, subprocess, operation)
  const pin = ['install', `${EDITOR_PACKAGE}@${version}`, '--save-prod', '--save-exact', '--package-lock-only']
  const args = [...pin, '--ignore-scripts', '--include=dev', '--no-audit', '--no-fund', ...NEW_SITE_NPM_CHECKS]
  await npm.runNpm(subprocess, { cwd: root, args, signal, timeoutMs: LOCK_TIMEOUT_MS })
  signal.throwIfAborted()

  const read = async (name: string) => recordOf(JSON.parse(await readFile(path.join(root, name), 'utf8')))
  const packages = recordOf((await read('package-lock.json')).packages)
  const declared = [await read('package.json'), recordOf(packages[''])].map(
    ({ dependencies }) => recordOf(dependencies)[EDITOR_PACKAGE],
  )
  const locked = recordOf(packages[`node_modules/${EDITOR_PACKAGE}`]).version
  if ([...declared, locked].some((found) => found !== version)) {
    throw new Error('最新编辑器的 manifest 与 lock 版本不一致')
  }
}

/** Without a pre-release or build part; nothing for any other text. */
export function stableVersion(text: unknown): string | undefined {
  const version = typeof text === 'string' ? parse(text) : null
  return version && !version.prerelease.length ? version.version : undefined
}

/** The entries of an npm lock file that a project needs for anything else than the visual editor. */
export function templateDependencyKeys(lock: Record<string, unknown>): Set<string> {
  const packages = recordOf(lock.packages)
  const reached = new Set([''])
  for (const key of reached) {
    const groups = key ? RUNTIME_GROUPS : [...RUNTIME_GROUPS, 'devDependencies']
    for (const name of groups.flatMap((group) => Object.keys(recordOf(recordOf(packages[key])[group])))) {
      const found = name === EDITOR_PACKAGE ? undefined : lockedPackageKey(packages, key, name)
      if (found) reached.add(found)
    }
  }
  reached.delete('')
  return reached
}

/** Where the package with the key `from` finds another one, by the folders that an npm lock file describes. */
export function lockedPackageKey(packages: object, from: string, name: string): string | undefined {
  for (let folder = from; ; folder = folder.slice(0, Math.max(0, folder.lastIndexOf('/node_modules/')))) {
    const key = `${folder && `${folder}/`}node_modules/${name}`
    if (Object.hasOwn(packages, key)) return key
    if (!folder) return undefined
  }
}

interface Question {
  cwd: string
  npm: DesktopNpmRuntime
  subprocess: SubprocessService
  signal: AbortSignal
}

async function askRegistry({ cwd, npm, subprocess, signal }: Question): Promise<string> {
  const { stateDir } = npm.options
  await mkdir(stateDir, { recursive: true })
  // npm would take an answer out of its usual cache when the registry does not answer.
  const cache = await mkdtemp(path.join(stateDir, 'editor-version-'))
  try {
    const fresh = ['--prefer-online', '--prefer-offline=false', '--offline=false']
    const bounds = ['--fetch-retries=0', '--fetch-timeout=20000', '--cache', cache]
    const args = ['view', EDITOR_PACKAGE, 'dist-tags.latest', '--json', ...fresh, ...bounds]
    const { stdout } = await npm.runNpm(subprocess, { cwd, args, signal, timeoutMs: VERSION_TIMEOUT_MS })
    signal.throwIfAborted()
    const latest: unknown = JSON.parse(stdout)
    if (typeof latest === 'string' && stableVersion(latest) === latest.split('+', 1)[0]) return latest
    throw new LocalSiteInstallError('npm registry 的 latest 无效或为预发布版本，请检查 registry 后重试；未回退旧版。')
  } finally {
    await rm(cache, { recursive: true, force: true, maxRetries: 3 })
  }
}
