import { hash } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { replaceFileSync } from './replace.ts'

/** A file that could not be read whole, and the copy that keeps it as it was. */
export interface DamagedFile {
  file: string
  copy: string
}

// Of the whole process: files are read before there is a window that could say it.
const untold: DamagedFile[] = []
const listeners = new Set<(damaged: DamagedFile) => void>()

/**
 * Keeps a copy of a damaged file beside it, so that its owner can go on with what is readable and replace it.
 * Another damage gets another copy; the same one is kept, and told, once.
 */
export function setAside(file: string): void {
  const content = readFileSync(file)
  const copy = `${file}.damaged-${hash('sha256', content).slice(0, 12)}`
  if (existsSync(copy)) return
  replaceFileSync(copy, content, 0o600)
  const damaged = { file, copy }
  if (!listeners.size) untold.push(damaged)
  for (const listener of [...listeners]) listener(damaged)
}

/** Hears of each file that is set aside, and of those that nobody has heard of yet. */
export function onSetAside(listener: (damaged: DamagedFile) => void): () => void {
  listeners.add(listener)
  for (const damaged of untold.splice(0)) listener(damaged)
  return () => void listeners.delete(listener)
}
