import { randomUUID } from 'node:crypto'
import { chmodSync, rmSync, writeFileSync } from 'node:fs'
import type { FileHandle } from 'node:fs/promises'
import { open, readdir, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { makeFolder, syncFolder, syncFolderSync } from './folders.ts'
import { behindLinks } from './links.ts'
import { isBusy, moveOver, moveOverSync } from './move-over.ts'

/** Nobody needs longer to write one file. */
const LONGEST_WRITE_MS = 60_000

interface Replacement {
  mode: number
  dirMode?: number
  /** Who owns the file afterwards, as far as this user may decide that. Without it, this user does. */
  owner?: { uid: number; gid: number }
  /** Called right before the file is replaced, with nothing in between. When it throws, the file stays as it is. */
  check?: () => void
}

/**
 * Replaces a file whole: it holds either its former content or exactly `content`, with exactly the
 * permission bits of `mode`, and once this settles it does so after a loss of power too. A link stays,
 * and the file behind it changes. Missing parent directories are made with `dirMode`.
 */
export async function writeFileAtomic(
  file: string,
  content: string | Uint8Array,
  { mode, dirMode, owner, check }: Replacement,
): Promise<void> {
  const target = await behindLinks(file)
  const directory = path.dirname(target)
  await makeFolder(directory, dirMode)
  await removeLeftovers(target)
  const partial = partialBeside(target)
  try {
    const handle = await open(partial, 'wx', 0o600)
    try {
      await handle.writeFile(content)
      if (owner) await giveTo(handle, owner)
      // The mode of `open` passes through the umask; this one does not.
      await handle.chmod(mode)
      await handle.sync()
    } finally {
      await handle.close()
    }
    check?.()
    await replace(partial, target)
  } catch (error) {
    await rm(partial, { force: true }).catch(() => undefined)
    const { code } = error as NodeJS.ErrnoException
    if (code !== 'ENOSPC') throw error
    throw Object.assign(new Error(`The disk is full, and ${file} could not be written.`, { cause: error }), { code })
  }
  await syncFolder(directory)
}

/** A group that shares the file can be kept by each of its members, another owner only by the administrator. */
async function giveTo(file: FileHandle, { uid, gid }: { uid: number; gid: number }): Promise<void> {
  await file
    .chown(uid, gid)
    .catch(() => file.chown(-1, gid))
    .catch(() => undefined)
}

/**
 * Removes what processes that died while they replaced the file have left beside it. The next replacement
 * does so too; a file with secrets calls this when its owner starts.
 */
export async function removeLeftovers(file: string): Promise<void> {
  const target = await behindLinks(file)
  const directory = path.dirname(target)
  for (const name of await readdir(directory).catch(() => [])) {
    const writer = writerOf(name, target)
    if (!writer) continue
    const leftover = path.join(directory, name)
    // Where that fails, as while a scanner reads it, the next replacement tries again.
    if (!isRunning(writer) || (await isOld(leftover))) await rm(leftover, { force: true }).catch(() => undefined)
  }
}

/** The process that was to put a file of this name in the target's place; nothing for any other file. */
export function writerOf(name: string, target: string): number | undefined {
  const start = startOfPartial(target)
  const rest = name.startsWith(start) && /^(\d+)\.[0-9a-f-]{36}\.tmp$/.exec(name.slice(start.length))
  return rest ? Number(rest[1]) : undefined
}

/** For what takes the file's place once it is whole. `removeLeftovers` finds it, should this process die. */
export function partialBeside(target: string): string {
  return path.join(path.dirname(target), `${startOfPartial(target)}${process.pid}.${randomUUID()}.tmp`)
}

/** A long name is cut: the file's own may be the longest that the disk can hold. */
function startOfPartial(target: string): string {
  const name = path.basename(target)
  return `.${Buffer.byteLength(name) > 200 ? name.slice(0, 60).toWellFormed() : name}.`
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}

/** The number of a process that died soon belongs to another one. */
async function isOld(file: string): Promise<boolean> {
  const { mtimeMs } = await stat(file).catch(() => ({ mtimeMs: Date.now() }))
  return Date.now() - mtimeMs > LONGEST_WRITE_MS
}

async function replace(from: string, to: string): Promise<void> {
  try {
    await moveOver(from, to)
  } catch (error) {
    if (!isBusy(error)) throw error
    const { code } = error as NodeJS.ErrnoException
    throw Object.assign(new Error(`${to} is open in another program, or write-protected.`, { cause: error }), {
      code,
    })
  }
}

/** For callers that can't wait for anything else, and who are alone with the file. A link gives way to the file. */
export function replaceFileSync(file: string, content: string | Uint8Array, mode: number): void {
  const partial = partialBeside(file)
  try {
    writeFileSync(partial, content, { flag: 'wx', mode, flush: true })
    // The mode above passes through the umask; this one does not.
    chmodSync(partial, mode)
    moveOverSync(partial, file)
  } finally {
    rmSync(partial, { force: true })
  }
  syncFolderSync(path.dirname(file))
}
