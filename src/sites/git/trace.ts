import { constants, open } from 'node:fs/promises'
import { PRIVATE_FILE } from '../../common/private-file.ts'

const GIT_TRACE_MAX_BYTES = 2 * 1024 * 1024
/** An address may bring its own login, which Git writes out with its arguments. */
const LOGIN_IN_ADDRESS = /(?<=:\/\/)[^\s/]+(?=@)/g

/** Makes room in the trace file, to which Git only ever adds. Answers where it will go on. */
export async function prepareTrace(file: string): Promise<number> {
  try {
    // Windows shortens no file that was only opened to add to it.
    const trace = await open(file, constants.O_WRONLY | constants.O_CREAT, PRIVATE_FILE)
    try {
      // Git would let everybody read it, and logins stand there until the end of the run.
      await trace.chmod(PRIVATE_FILE)
      const { size } = await trace.stat()
      if (size <= GIT_TRACE_MAX_BYTES) return size
      await trace.truncate()
    } finally {
      await trace.close()
    }
  } catch {
    // Git can't write to it either.
  }
  return 0
}

/** Strikes out logins from `start` on. Nothing moves, as other runs may be writing to the end of the file. */
export async function maskTrace(file: string, start: number): Promise<void> {
  try {
    const handle = await open(file, 'r+')
    try {
      const { size } = await handle.stat()
      const { bytesRead, buffer } = await handle.read({
        buffer: Buffer.alloc(Math.max(0, size - start)),
        position: start,
      })
      for (const { 0: login, index } of buffer.toString('latin1', 0, bytesRead).matchAll(LOGIN_IN_ADDRESS)) {
        await handle.write('*'.repeat(login.length), start + index, 'latin1')
      }
    } finally {
      await handle.close()
    }
  } catch {
    // No file, or none that can be changed: Git could not write to it either.
  }
}
