import type { BigIntStats } from 'node:fs'
import { constants } from 'node:fs'
import { open, readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import { readablePath } from './paths.ts'

/** A file or folder that a path leads to, whether it exists or not. */
export interface FileTarget {
  /** The same for every path that leads there. */
  readonly key: string
}

export interface FileInfo {
  type: 'file' | 'directory' | 'other'
  size: number
  /** Another one after every change. */
  version: string
}

export interface FileEntry {
  name: string
  type: FileInfo['type']
  target: FileTarget
}

/** The service `fs`. */
export interface FileSystem {
  /** Relative paths begin in `cwd` and stay there; without one they begin at home. */
  resolve(path: string, options?: { cwd?: string; signal?: AbortSignal }): Promise<FileTarget>
  /** Nothing when nothing is there. */
  stat(target: FileTarget, signal?: AbortSignal): Promise<FileInfo | undefined>
  list(target: FileTarget, signal?: AbortSignal): Promise<FileEntry[]>
  /** The bytes from `offset` on: `length` of them, or fewer where the file ends. */
  read(target: FileTarget, range: { offset: number; length: number }, signal?: AbortSignal): Promise<Uint8Array>
  /** The path by which the target was asked for, from the root on. */
  displayPath(target: FileTarget): string
}

interface LocalTarget extends FileTarget {
  named: string
}

/** The files of this machine. */
export class LocalFiles implements FileSystem {
  async resolve(file: string, { cwd = homedir(), signal }: { cwd?: string; signal?: AbortSignal } = {}) {
    const { named, target } = await readablePath(cwd, file)
    signal?.throwIfAborted()
    return { key: target, named }
  }

  async stat({ key }: FileTarget, signal?: AbortSignal): Promise<FileInfo | undefined> {
    const stats = await stat(key, { bigint: true }).catch((error) => {
      if (error.code === 'ENOENT' || error.code === 'ENOTDIR') return undefined
      throw error
    })
    signal?.throwIfAborted()
    return stats && { type: typeOf(stats), size: Number(stats.size), version: versionOf(stats) }
  }

  async list(target: FileTarget, signal?: AbortSignal): Promise<FileEntry[]> {
    const entries = await readdir(target.key, { withFileTypes: true })
    signal?.throwIfAborted()
    return entries.map((entry) => {
      const { name } = entry
      const inside: LocalTarget = { key: path.join(target.key, name), named: path.join(this.displayPath(target), name) }
      return { name, type: typeOf(entry), target: inside }
    })
  }

  async read({ key }: FileTarget, { offset, length }: { offset: number; length: number }, signal?: AbortSignal) {
    // A pipe that took the file's place would keep everybody waiting.
    const file = await open(key, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0))
    try {
      const bytes = Buffer.allocUnsafe(length)
      let filled = 0
      while (filled < length) {
        signal?.throwIfAborted()
        const { bytesRead } = await file.read(bytes, filled, length - filled, offset + filled)
        if (!bytesRead) break
        filled += bytesRead
      }
      return bytes.subarray(0, filled)
    } finally {
      await file.close()
    }
  }

  displayPath(target: FileTarget): string {
    return (target as LocalTarget).named
  }
}

function typeOf(found: Pick<BigIntStats, 'isFile' | 'isDirectory'>): FileInfo['type'] {
  return found.isFile() ? 'file' : found.isDirectory() ? 'directory' : 'other'
}

/** The time of the last change of any kind counts too: whoever writes a file can set the other one back. */
function versionOf({ ino, size, mtimeNs, ctimeNs }: BigIntStats): string {
  return [ino, size, mtimeNs, ctimeNs].join('-')
}
