import { hash, randomUUID } from 'node:crypto'
import {
  cpSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
} from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import { isMissing } from '../common/regular-file.ts'

export interface GitRuntimeAlias {
  /** The directory that Git and its children must use. */
  root: string
  /** Absent when that is the staged tree itself. */
  mode?: 'junction' | 'copy'
}

export interface GitViewFileSystem {
  /** Does not follow links; a junction is a link. */
  entry(path: string): 'missing' | 'link' | 'directory' | 'file' | 'other'
  readText(path: string): string | undefined
  list(path: string): string[]
  makeDirectory(path: string): void
  link(target: string, path: string): void
  copy(source: string, path: string): void
  rename(from: string, to: string): void
  remove(path: string): void
  /** Whether the view leads to the staged tree itself, or is equal to it byte for byte. */
  isFaithful?(staged: string, view: string): boolean
}

const MARKER = 'version.json'

/** Where views may lie on Windows: a place of the user's own first, as the machine's is open to others. */
export function desktopGitRuntimeAliasRoots(environment: NodeJS.ProcessEnv, platform: NodeJS.Platform): string[] {
  if (platform !== 'win32') return []
  return [environment.LOCALAPPDATA, environment.ProgramData]
    .map((base) => base?.trim() ?? '')
    .filter((base) => /^[a-z]:[\\/]/i.test(base) && isAsciiGitRuntimePath(base))
    .map((base) => path.win32.join(base, 'velquarin', 'git-runtime'))
}

export function isAsciiGitRuntimePath(value: string): boolean {
  return /^[ -~]*$/.test(value)
}

/**
 * The shell in Git for Windows can't start programs that it finds through a path with other characters
 * than ASCII, the credential manager for one. Such a tree is reached through a view with an ASCII path,
 * where one can be made.
 */
export function resolveGitRuntimeAlias({
  platform,
  runtimeDir,
  roots,
  fileSystem = gitViewFileSystem,
}: {
  platform: NodeJS.Platform
  runtimeDir: string
  roots: readonly string[]
  fileSystem?: GitViewFileSystem
}): GitRuntimeAlias {
  if (platform !== 'win32' || isAsciiGitRuntimePath(runtimeDir)) return { root: runtimeDir }
  const marker = fileSystem.readText(path.join(runtimeDir, MARKER))
  if (marker === undefined) return { root: runtimeDir }
  for (const root of roots) {
    const view = isAsciiGitRuntimePath(root) && provideView(runtimeDir, marker, root, fileSystem)
    if (view) return view
  }
  return { root: runtimeDir }
}

/** The view of the staged tree below one root: the one that is there, a new junction, or a new copy. */
function provideView(
  staged: string,
  marker: string,
  root: string,
  files: GitViewFileSystem,
): GitRuntimeAlias | undefined {
  const digest = hash('sha256', `${staged}\0${marker}`)
  const view = path.join(root, `runtime-${digest.slice(0, 16)}`)
  const hasMarker = (directory: string) => files.readText(path.join(directory, MARKER)) === marker
  // A marker can be copied: where others may write, they could leave programs of their own behind it.
  const isTrusted = () => isBelowHome(root) || (files.isFaithful?.(staged, view) ?? true)
  const existing = (): GitRuntimeAlias | undefined => {
    const kind = files.entry(view)
    if (kind !== 'link' && kind !== 'directory') return undefined
    if (!succeeds(() => hasMarker(view) && isTrusted())) return undefined
    return { root: view, mode: kind === 'link' ? 'junction' : 'copy' }
  }

  const found = existing()
  if (found) return found
  const kind = files.entry(view)
  if (kind === 'file' || kind === 'other') return undefined
  if (kind !== 'missing' && !succeeds(() => files.remove(view))) return undefined
  if (!succeeds(() => files.makeDirectory(root))) return undefined
  removeAbandonedCopies(view, files)

  if (succeeds(() => files.link(staged, view))) {
    if (succeeds(() => hasMarker(view))) return { root: view, mode: 'junction' }
    succeeds(() => files.remove(view))
  }
  const partial = `${partialPrefix(view)}${process.pid}-${randomUUID()}`
  const copied =
    succeeds(() => files.copy(staged, partial)) &&
    succeeds(() => hasMarker(partial)) &&
    succeeds(() => files.rename(partial, view))
  if (copied) return { root: view, mode: 'copy' }
  succeeds(() => files.remove(partial))
  // Another process may have been faster.
  return existing()
}

function partialPrefix(view: string): string {
  return `${view}.partial-`
}

/** Removes what interrupted starts left of this view. Another user's start may be copying right now. */
function removeAbandonedCopies(view: string, files: GitViewFileSystem): void {
  const prefix = path.basename(partialPrefix(view))
  succeeds(() => {
    for (const name of files.list(path.dirname(view))) {
      if (!name.startsWith(prefix)) continue
      const owner = Number.parseInt(name.slice(prefix.length), 10)
      if (owner === process.pid || !isRunning(owner)) succeeds(() => files.remove(path.join(path.dirname(view), name)))
    }
  })
}

function isRunning(pid: number): boolean {
  if (!(pid > 0)) return false
  try {
    return process.kill(pid, 0)
  } catch (error) {
    // A process of another user refuses the question, and so exists.
    return (error as NodeJS.ErrnoException).code !== 'ESRCH'
  }
}

function isBelowHome(directory: string): boolean {
  const relative = path.relative(homedir(), directory)
  // Between two Windows drives there is no relative path.
  return !relative.startsWith('..') && !path.isAbsolute(relative)
}

/** Runs one step of which the failure only means that another way must be tried. */
function succeeds(step: () => unknown): boolean {
  try {
    return step() !== false
  } catch {
    return false
  }
}

export const gitViewFileSystem: GitViewFileSystem = {
  entry(file) {
    const stats = lstatSync(file, { throwIfNoEntry: false })
    if (!stats) return 'missing'
    if (stats.isSymbolicLink()) return 'link'
    if (stats.isDirectory()) return 'directory'
    return stats.isFile() ? 'file' : 'other'
  },
  readText(file) {
    try {
      return readFileSync(file, 'utf8')
    } catch (error) {
      if (isMissing(error)) return undefined
      throw error
    }
  },
  list: (directory) => readdirSync(directory),
  makeDirectory: (directory) => void mkdirSync(directory, { recursive: true }),
  link: (target, file) => symlinkSync(target, file, 'junction'),
  copy: (source, target) => cpSync(source, target, { recursive: true }),
  rename: renameSync,
  remove: (file) => rmSync(file, { recursive: true, force: true, maxRetries: 3 }),
  isFaithful: (staged, view) =>
    realpathSync(view) === realpathSync(staged) || (!lstatSync(view).isSymbolicLink() && isSameTree(staged, view)),
}

function isSameTree(one: string, other: string): boolean {
  const [stats, otherStats] = [lstatSync(one), lstatSync(other)]
  if (stats.isDirectory()) {
    if (!otherStats.isDirectory()) return false
    const names = readdirSync(one).sort()
    return (
      names.join('/') === readdirSync(other).sort().join('/') &&
      names.every((name) => isSameTree(path.join(one, name), path.join(other, name)))
    )
  }
  return (
    stats.isFile() &&
    otherStats.isFile() &&
    stats.size === otherStats.size &&
    readFileSync(one).equals(readFileSync(other))
  )
}
