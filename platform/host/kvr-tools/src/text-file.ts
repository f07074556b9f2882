import { hash } from 'node:crypto'
import { access, constants, readFile, stat } from 'node:fs/promises'
import { writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import type { TextEncoding } from './text-encoding.ts'
import { decode, encodingOf } from './text-encoding.ts'

const MAX_FILE_BYTES = 10 * 1024 * 1024

export interface TextFile {
  text: string
  bytes: Buffer
  encoding: TextEncoding
}

/** It is there, but nothing for a tool that reads texts. */
export class NoText extends Error {}

export async function readTextFile(target: string): Promise<TextFile> {
  const info = await stat(target)
  // Reading a pipe or a device may never end.
  if (!info.isFile()) throw new Error(`${target} is not a file.`)
  if (info.size > MAX_FILE_BYTES)
    throw new NoText(`${target} is too large for this tool. Use the shell for the part that you need.`)
  const bytes = await readFile(target)
  const encoding = encodingOf(bytes)
  if (!encoding) throw new NoText(`${target} is not a text file.`)
  return { text: decode(bytes, encoding), bytes, encoding }
}

/** Another one for every other content. */
export function versionOf(bytes: Buffer): string {
  return hash('sha256', bytes).slice(0, 16)
}

/**
 * Also when the host dies meanwhile, the file has its former content or the new one. `check` is called right before the
 * change, and prevents it by throwing.
 */
export async function writeWhole(target: string, bytes: Buffer, check: () => void): Promise<void> {
  const info = await stat(target).catch((error) => {
    if (error.code === 'ENOENT') return undefined
    throw error
  })
  if (info && !info.isFile()) throw new Error(`${target} is not a file.`)
  if (info) await access(target, constants.W_OK)
  const mode = info ? info.mode & 0o7777 : 0o666 & ~process.umask()
  await writeFileAtomic(target, bytes, { mode, owner: info, check })
}
