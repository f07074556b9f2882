import { mkdirSync, writeFileSync } from 'node:fs'
import { copyFile, rm } from 'node:fs/promises'
import path from 'node:path'
import { moveOver } from 'durable-files'

/** A scanner takes half a minute for an installer. */
const ATTEMPTS = 1500

/** Moves a file that has just arrived, to another disk too. */
export async function moveFile(from: string, to: string): Promise<void> {
  try {
    await moveOver(from, to, ATTEMPTS)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error
    await copyFile(from, to)
    // The file has arrived even where this fails, and the next start tidies up.
    await rm(from, { maxRetries: 5 }).catch(() => undefined)
  }
}

/** The same into a folder, where it takes no other file's place. Answers where it lies. */
export async function moveInto(folder: string, name: string, from: string): Promise<string> {
  const file = takeFreeName(folder, name)
  try {
    await moveFile(from, file)
    return file
  } catch (error) {
    // A scanner may have taken it away, and the empty file would look like the one that was wanted.
    await rm(file, { force: true })
    throw error
  }
}

/** Makes an empty "report.pdf", or "report (1).pdf" where that is taken. */
function takeFreeName(place: string, name: string): string {
  mkdirSync(place, { recursive: true })
  const { name: stem, ext } = path.parse(name)
  for (let count = 0; ; count += 1)
    try {
      const file = path.join(place, count ? `${stem} (${count})${ext}` : name)
      writeFileSync(file, '', { flag: 'wx' })
      return file
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
}
