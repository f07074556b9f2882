import { readFile, readlink } from 'node:fs/promises'
import path from 'node:path'
import { statsOf } from './folder-identity.ts'
import { foldersOf } from './listed-paths.ts'

/** What stands in the place of a file, be it Git's or the user's. */
export type Found =
  { kind: 'missing' | 'other' } | { kind: 'file' | 'link'; data: Buffer; isExecutable: boolean; changedAt: number }

export async function readFound(file: string): Promise<Found> {
  const stats = await statsOf(file)
  if (!stats) return { kind: 'missing' }
  const facts = { isExecutable: (stats.mode & 0o111n) !== 0n, changedAt: changeOf(stats) }
  if (stats.isSymbolicLink()) return { kind: 'link', data: await readlink(file, 'buffer'), ...facts }
  return stats.isFile() ? { kind: 'file', data: withoutSides(await readFile(file)), ...facts } : { kind: 'other' }
}

/** In milliseconds since the epoch; 0 where nothing is. */
export function changeOf(stats: Awaited<ReturnType<typeof statsOf>>): number {
  return stats ? Number(stats.mtimeMs) : 0
}

/** Each merge has its own names for the two sides of a conflict. */
function withoutSides(data: Buffer): Buffer {
  if (!data.includes('<<<<<<< ')) return data
  return Buffer.from(data.toString('latin1').replace(/^([<>|]{7}) .*$/gm, '$1'), 'latin1')
}

export function isSame(one: Found, other: Found): boolean {
  if (!('data' in one) || !('data' in other)) return one.kind === other.kind && one.kind === 'missing'
  return one.kind === other.kind && one.isExecutable === other.isExecutable && one.data.equals(other.data)
}

/** Whether Git had just begun to write this file. A loss of power leaves zeros where the rest would be, or nothing. */
export function isBegun(found: Found, goal: Found): boolean {
  if (found.kind !== 'file' || goal.kind !== 'file' || found.data.length > goal.data.length) return false
  let end = found.data.length
  while (end > 0 && found.data[end - 1] === 0) end -= 1
  return found.data.subarray(0, end).equals(goal.data.subarray(0, end))
}

/** Folders of these files that the user has replaced by links: what lies behind them belongs elsewhere. */
export async function linksAmong(root: string, files: string[]): Promise<string[]> {
  const links: string[] = []
  for (const folder of new Set(files.flatMap(foldersOf))) {
    if ((await statsOf(path.join(root, folder)))?.isSymbolicLink()) links.push(folder)
  }
  return links
}
