import { stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { locate, placeOf } from '@kestrove-ai/kvr-fs'
import type { AttachedPath } from './contract.ts'

/** Where the paths lead, without what an agent of this folder may read anyway and what no tool may ever use. */
export async function attachedPaths(
  folder: string | undefined,
  paths: readonly string[] = [],
): Promise<AttachedPath[]> {
  const found = await Promise.all(paths.map((path) => attachedPath(folder, path).catch(() => undefined)))
  return found.filter((attached) => attached !== undefined)
}

async function attachedPath(folder: string | undefined, path: string): Promise<AttachedPath | undefined> {
  const { target, realFolder } = await locate(folder ?? homedir(), path)
  if (folder !== undefined && placeOf(target, realFolder) === 'inside') return undefined
  return { path, target, isFile: (await stat(target)).isFile() }
}
