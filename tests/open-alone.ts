import { closeSync, constants, openSync } from 'node:fs'

/** Windows then lets nobody else write, move or remove the file. Other systems know no such thing. */
const ALONE = process.platform === 'win32' ? 0x10000000 : 0

/** Reads a file as careless virus scanners do, until the answer is called. */
export function openAlone(file: string): () => void {
  const descriptor = openSync(file, constants.O_RDONLY | ALONE)
  return () => closeSync(descriptor)
}
