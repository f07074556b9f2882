import { lstat } from 'node:fs/promises'
import { isAbsent } from '../../common/regular-file.ts'
import { refuse } from './refuse.ts'

/** Tells a folder from every other one that ever takes its place. Refuses files and links. */
export async function folderIdentity(folder: string): Promise<string> {
  const found = await statsOf(folder)
  if (!found?.isDirectory()) refuse('项目或 Git 目录已变化，请重新检查。')
  return [found.dev, found.ino, found.birthtimeNs].join(':')
}

/** Whether there is anything, be it a link that leads nowhere. */
export async function isPresent(file: string): Promise<boolean> {
  return (await statsOf(file)) !== undefined
}

/** Of what is there itself, not of what a link leads to; nothing where nothing is. */
export async function statsOf(file: string) {
  return await lstat(file, { bigint: true }).catch((error) => {
    // Links may lead in a circle.
    if (!isAbsent(error) && error.code !== 'ELOOP') throw error
  })
}
