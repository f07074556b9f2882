/*
 * Fills `node_modules` anew from the packages that were set aside, and after the install looks for
 * new packages that would need a build. The copy makes folders and links first and then lets
 * several workers copy the files, so the originals stay untouched for a restore. The later check
 * compares the former lock file with the installed one, and reads the manifests on the disk of
 * what differs. Both throw on what they can't accept, and leave it to the caller to take the
 * update back.
 */
import { constants, copyFile, mkdir, readdir, readlink, symlink } from 'node:fs/promises'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { isTextList } from '../../common/records.ts'
import { EditorUpdateError } from '../errors.ts'
import { DependencyLock } from '../runtime/lock-file.ts'
import { recordOf } from '../runtime/package-inputs.ts'
import { entryAt } from '../runtime/project-file.ts'
import type { EditorUpdateSnapshot } from './admission.ts'
import { parseJsonRecord, readUpdateFile } from './files.ts'

const COPIES_AT_ONCE = 16

/** Copies packages that were set aside to the place that they came from, where their links lead. */
export async function copyModules(source: string, destination: string, signal: AbortSignal): Promise<void> {
  // Files are only collected during the walk and copied after it, when all their folders exist.
  const files: [from: string, to: string][] = []
  const copyFolder = async (from: string, to: string) => {
    // Fails where the folder is already there, so the old packages must have been moved away
    // before.
    await mkdir(to)
    for (const entry of await readdir(from, { withFileTypes: true })) {
      signal.throwIfAborted()
      const old = path.join(from, entry.name)
      const fresh = path.join(to, entry.name)
      // A link to a folder isn't a directory here, so the walk doesn't follow it and can't run in
      // circles.
      if (entry.isDirectory()) await copyFolder(old, fresh)
      else if (entry.isFile()) files.push([old, fresh])
      else if (entry.isSymbolicLink()) await copyLink(old, fresh, destination)
      else throw new EditorUpdateError('依赖目录包含不支持的文件类型，请手动更新。')
    }
  }
  await copyFolder(source, destination)
  // One iterator for all workers: each takes the next file from it, so none is copied twice. An
  // array's iterator isn't closed when one loop leaves it, so the others go on, and have to be
  // waited for.
  const rest = files.values()
  const copyFiles = async () => {
    for (const [from, to] of rest) {
      signal.throwIfAborted()
      // Where the disk can do it, both share their content, and the backup takes no room.
      await copyFile(from, to, constants.COPYFILE_FICLONE)
    }
  }
  // None may go on when one has failed and everything is taken back.
  const ends = await Promise.allSettled(Array.from({ length: COPIES_AT_ONCE }, copyFiles))
  for (const end of ends) if (end.status === 'rejected') throw end.reason
}

async function copyLink(source: string, destination: string, modules: string): Promise<void> {
  const target = await readlink(source)
  // Resolved from the link's new place, as that is where it will be followed. For a link directly
  // in `/site/node_modules`, `.pnpm/a` stays inside, while `../lib` leads to `/site/lib` and is
  // refused.
  const inside = path.relative(modules, path.resolve(path.dirname(destination), target))
  // Tests for `..` with a separator, so that a name such as `..a` still counts as inside. On
  // Windows, a path on another drive comes back absolute.
  if (inside === '..' || inside.startsWith(`..${path.sep}`) || path.isAbsolute(inside)) {
    throw new EditorUpdateError('依赖目录包含项目外链接，请手动更新。')
  }
  // Anyone may create junctions on Windows, and they are what package managers create there.
  await symlink(target, destination, 'junction')
}

/** Refuses installed packages that are new by this lock file and would have to be built: nothing of them has run. */
export async function rejectNewBuildHooks(snapshot: EditorUpdateSnapshot, candidate: string): Promise<void> {
  const { root, manager } = snapshot
  const before = new DependencyLock(manager, snapshot.lock).packages
  const after = new DependencyLock(manager, candidate).packages
  // An entry that differs in anything counts as new, not only one that was added.
  const isNew = (key: string) => !isDeepStrictEqual(after[key], before[key])
  const refuseBuild = async (folder: string, manifest: Record<string, unknown>, isMarked: unknown) => {
    const scripts = recordOf(manifest.scripts)
    const hasScript = BUILD_SCRIPTS.some((name) => scripts[name])
    // npm builds a package that has a `binding.gyp` even if it names no install script, unless
    // `gypfile` is false.
    const isNative = manifest.gypfile !== false && (await entryAt(path.join(folder, 'binding.gyp')))
    if (isMarked || hasScript || isNative) {
      throw new EditorUpdateError('新版依赖需要运行安装构建脚本，请手动更新；原依赖将恢复。')
    }
  }
  if (manager === 'npm') {
    // The empty key is the project itself, whose own scripts don't count.
    for (const [key, entry] of Object.entries(after).filter(([key]) => key && isNew(key))) {
      const folder = path.join(root, key)
      // Skipped only if all three hold. An optional package that was installed after all is
      // checked like any other.
      if (entry.optional && isForOthers(entry) && !(await entryAt(folder))) continue
      await refuseBuild(folder, parseJsonRecord(await readUpdateFile(folder, 'package.json')), entry.hasInstallScript)
    }
    return
  }
  for await (const folder of pnpmPackages(path.join(root, 'node_modules', '.pnpm'))) {
    const text = await readUpdateFile(folder, 'package.json')
    if (text === undefined) continue
    const manifest = parseJsonRecord(text)
    // Without peers, as the keys in `packages` are, so copies of one version with different peers
    // share an entry.
    const key = `${manifest.name}@${manifest.version}`
    if (isNew(key)) await refuseBuild(folder, manifest, after[key]?.requiresBuild)
  }
}

const BUILD_SCRIPTS = ['preinstall', 'install', 'postinstall', 'prepare']

/** Whether npm may have left out an optional package, as it is made for other systems. */
function isForOthers({ os, cpu, libc }: Record<string, unknown>): boolean {
  const excludes = (list: unknown, current: string) => {
    if (!isTextList(list) || !list.length || list.join() === 'any') return false
    // A list may allow or forbid. On Linux, `['darwin']` excludes the system, as others are
    // allowed and it isn't. `['!win32']` doesn't, as nothing is left in `allowed`.
    const allowed = list.filter((value) => !value.startsWith('!'))
    return list.includes(`!${current}`) || (allowed.length > 0 && !allowed.includes(current))
  }
  // Which libc runs here isn't looked up, so any statement about it is enough. This matters only
  // for a package whose folder is absent.
  return excludes(os, process.platform) || excludes(cpu, process.arch) || libc !== undefined
}

async function* pnpmPackages(store: string): AsyncGenerator<string> {
  for (const entry of await foldersIn(store)) {
    // Holds links to packages that have their own folder in the store.
    if (path.basename(entry) === 'node_modules') continue
    for (const folder of await foldersIn(path.join(entry, 'node_modules'))) {
      if (path.basename(folder).startsWith('@')) yield* await foldersIn(folder)
      else yield folder
    }
  }
}

/**
 * A folder that isn't there gives an empty list, so the loops above need no check of their own.
 * Names with a leading dot, such as `.bin`, aren't packages.
 */
async function foldersIn(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  return entries
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
    .map(({ name }) => path.join(folder, name))
}
