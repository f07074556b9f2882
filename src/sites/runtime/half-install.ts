import { rmSync } from 'node:fs'
import { mkdir, readdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { syncFolder } from 'durable-files'
import { createFile, syncFile } from '../../common/new-file.ts'
import { LOCK_FILES } from './package-inputs.ts'
import { entryAt } from './project-file.ts'

/** By then every system has brought new files to the disk by itself. */
const SETTLED_AFTER_MS = 60_000

const WRITTEN_BY_INSTALLS = ['package.json', 'pnpm-workspace.yaml', ...LOCK_FILES]

/** Projects with whole packages, which would not outlast a loss of power yet. */
const settling = new Map<string, NodeJS.Timeout>()

process.once('exit', () => settling.keys().forEach(removeMark))

/**
 * Whether the packages of a project are what an install has left that was killed, or in which the power was lost, or have
 * come along from another kind of computer. Each of them may look complete.
 */
export async function isHalfInstalled(root: string): Promise<boolean> {
  if (settling.has(root)) return false
  return !!(await entryAt(markOf(root))) || (await isFromElsewhere(root))
}

/** What builds a site is made for one kind of computer each, and says so in its name. */
async function isFromElsewhere(root: string): Promise<boolean> {
  const folders = BUILDERS.map((name) => path.join(root, 'node_modules', name))
  const names = await Promise.all(folders.map((folder) => readdir(folder).catch(() => [])))
  const kinds = names.flat().flatMap((name) => /(?:darwin|linux|win32)-(?:x64|arm64|ia32)/.exec(name)?.[0] ?? [])
  return kinds.length > 0 && !kinds.includes(`${process.platform}-${process.arch}`)
}

/** Where npm puts them, and pnpm. */
const BUILDERS = ['@esbuild', '@rollup', '@rolldown', '.pnpm']

/** When `install` throws, nobody knows what it has left, and the next one begins anew. */
export async function installWhole<Result>(root: string, install: () => Promise<Result>): Promise<Result> {
  await discardHalfInstall(root)
  clearTimeout(settling.get(root))
  await mark(root)
  settling.delete(root)
  const result = await install()
  await settlePackages(root)
  return result
}

/** For packages that are known to be whole. Those can be installed anew, but not what says which they are. */
export async function settlePackages(root: string): Promise<void> {
  // Those that can't be opened are not there, or can't have been written either.
  for (const name of WRITTEN_BY_INSTALLS) await syncFile(path.join(root, name)).catch(() => undefined)
  await mark(root)
  clearTimeout(settling.get(root))
  settling.set(root, setTimeout(removeMark, SETTLED_AFTER_MS, root).unref())
}

/** Package managers would keep every package that looks complete. */
export async function discardHalfInstall(root: string): Promise<void> {
  if (!(await isHalfInstalled(root))) return
  await rm(path.join(root, 'node_modules'), { recursive: true, force: true, maxRetries: 5 })
  await rm(path.dirname(markOf(root)), { recursive: true, force: true, maxRetries: 5 })
}

async function mark(root: string): Promise<void> {
  const file = markOf(root)
  const folder = path.dirname(file)
  // A repository may bring a link of that name along, to a place that is none of its business.
  if (!(await entryAt(folder))?.isDirectory()) await rm(folder, { force: true })
  if (await entryAt(file)) return
  await mkdir(folder, { recursive: true })
  await createFile(file, '*\n')
  await syncFolder(root)
}

function removeMark(root: string): void {
  try {
    rmSync(path.dirname(markOf(root)), { recursive: true, force: true })
    settling.delete(root)
  } catch {
    // The packages stay known as whole for as long as the application runs.
  }
}

/**
 * In a folder that hides itself from Git: the repository may be made while it is there, or belong to several work trees.
 * Where a dev server's watcher holds the folder, only that stays.
 */
function markOf(root: string): string {
  return path.join(root, '.vlq-install', '.gitignore')
}
