import { createHash } from 'node:crypto'
import { constants } from 'node:fs'
import { open, realpath, rm, stat } from 'node:fs/promises'
import { createServer } from 'node:net'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

type Release = () => Promise<void>

/**
 * Runs `work` while no other process, and no other caller in this one, holds the lock of the same
 * path. The file itself need not exist and is never touched. Not for nested use on one path.
 *
 * The lock belongs to the operating system, which frees it when its holder dies.
 */
export async function withFileLock<T>(file: string, work: () => Promise<T> | T): Promise<T> {
  const name = `kvr-lock-${createHash('sha256')
    .update(await identity(file))
    .digest('hex')}`
  const take = process.platform === 'darwin' ? takeFile : takeSocket
  let release = await take(name)
  while (!release) {
    await delay(5 + Math.random() * 10)
    release = await take(name)
  }
  try {
    return await work()
  } finally {
    await release()
  }
}

/** One text for one file, whatever links lead to its directory, and whether that exists yet or not. */
async function identity(file: string): Promise<string> {
  const absolute = path.resolve(file)
  const directory = path.dirname(absolute)
  if (directory === absolute) return absolute
  return path.join(await realpath(directory).catch(() => identity(directory)), path.basename(absolute))
}

/** Linux and Windows: an address without a file that only one process can listen on. */
function takeSocket(name: string): Promise<Release | undefined> {
  const server = createServer()
  return new Promise((resolve, reject) => {
    server.once('error', (error: NodeJS.ErrnoException) =>
      error.code === 'EADDRINUSE' ? resolve(undefined) : reject(error),
    )
    server.listen(process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : `\0${name}`, () =>
      resolve(() => new Promise((done) => server.close(() => done()))),
    )
  })
}

/** macOS has no such address, but opens a file and locks it in one step. */
async function takeFile(name: string): Promise<Release | undefined> {
  const O_EXLOCK = 0x20
  // Not the temporary folder of the environment: both sides must name the same file.
  const file = `/tmp/${name}`
  const flags = constants.O_RDWR | constants.O_CREAT | constants.O_NONBLOCK | O_EXLOCK
  const handle = await open(file, flags, 0o600).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'EAGAIN') throw error
  })
  if (!handle) return undefined
  const mine = await handle.stat()
  const current = await stat(file).catch(() => undefined)
  if (current?.ino !== mine.ino) {
    // The former holder removed this file between our opening and locking it.
    await handle.close()
    return undefined
  }
  return async () => {
    await rm(file, { force: true })
    await handle.close()
  }
}
