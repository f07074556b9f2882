import type { Dirent } from 'node:fs'
import { glob, readdir, realpath, stat } from 'node:fs/promises'
import path from 'node:path'
import { hiddenFiles, isWithin, ownFiles } from '@kestrove-ai/kvr-fs'

const LEFT_OUT = new Set(['node_modules', '.git'])
/** Folders of a slow drive, without taking all threads that read files. */
const READ_TOGETHER = 4

/** What lies in the folder and matches the pattern. `name` is its way from there, and ends in a slash for a folder. */
export async function* foundFiles(directory: string, pattern: string) {
  await stat(directory)
  const isOwn = await ownFiles()
  const isHidden = hiddenFiles(directory)
  // What a home hides can be more than all the rest, and nothing of it would be found.
  const exclude = ({ parentPath, name }: Dirent) =>
    LEFT_OUT.has(name) || isHidden(path.resolve(directory, parentPath, name))
  const realParents = new Map<string, string>()
  for await (const entry of glob(pattern, { cwd: directory, withFileTypes: true, exclude })) {
    const { parentPath, name } = entry
    const parent = realParents.get(parentPath) ?? (await realpath(parentPath))
    realParents.set(parentPath, parent)
    // A pattern can lead out of the folder too, by itself or through a link.
    if (!isWithin(directory, parent) || isOwn(parent) || isHidden(path.join(parent, name))) continue
    const file = path.join(parentPath, name)
    const shown = path.relative(directory, file) + (entry.isDirectory() ? path.sep : '')
    yield { file, name: shown, isFile: entry.isFile() }
  }
}

/**
 * The ways from the folder to all its files but hidden ones, those first that lie least deep. Ten times as fast as a
 * pattern, for somebody who waits for it at each key. The folder is named without links.
 */
export async function* filesBelow(directory: string): AsyncGenerator<string> {
  const isOwn = await ownFiles()
  const isHidden = hiddenFiles(directory)
  const ways = ['']
  while (ways.length) {
    const read = ways.splice(0, READ_TOGETHER).map(async (way) => {
      const entries = await readdir(path.join(directory, way), { withFileTypes: true }).catch(() => [])
      return { way, entries }
    })
    for (const { way, entries } of await Promise.all(read)) {
      const isClosed = isOwn(path.join(directory, way))
      for (const entry of entries) {
        const place = way + entry.name
        if (entry.name.startsWith('.') || LEFT_OUT.has(entry.name)) continue
        if (entry.isFile() && !isClosed) yield place
        else if (entry.isDirectory() && !isHidden(path.join(directory, place))) ways.push(place + path.sep)
      }
    }
  }
}
