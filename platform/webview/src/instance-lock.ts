import { createHash, randomUUID } from 'node:crypto'
import { chmodSync, linkSync, mkdirSync, openSync, renameSync, rmSync, statSync } from 'node:fs'
import net from 'node:net'
import path from 'node:path'
import type { Release } from './contract.ts'

/** What a second start hands over before it ends. */
export interface HandOver {
  arguments: string[]
  workingDirectory: string
  data: unknown
}

const LIMIT = 4 * 1024 * 1024
const ANSWER_TIMEOUT_MS = 10_000

/**
 * One instance for each user-data folder: it listens on a socket that only this user can reach. Answers
 * how to give the place up, or nothing when another instance has it and has taken the hand-over.
 */
export async function lockInstance(
  userData: string,
  handOver: HandOver,
  onSecond: (second: HandOver) => void,
): Promise<Release | undefined> {
  const socket = socketOf(userData)
  for (let attempt = 1; ; attempt += 1) {
    const server = await listen(socket, onSecond)
    if (server) return () => void server.close()
    const found = identityOf(socket.file)
    if (await deliver(socket.address, handOver)) return undefined
    if (attempt === 10) throw new Error(`Another start holds ${socket.file}`)
    if (process.platform !== 'win32') removeStale(socket.file, found)
  }
}

interface Socket {
  file: string
  /** What the system is told in place of a path that may be too long for it. */
  address: string
}

function socketOf(userData: string): Socket {
  if (process.platform === 'win32') {
    const name = createHash('sha256').update(path.resolve(userData)).digest('hex').slice(0, 20)
    const pipe = `\\\\.\\pipe\\desktop-${name}`
    return { file: pipe, address: pipe }
  }
  mkdirSync(userData, { recursive: true, mode: 0o700 })
  const file = path.join(userData, 'instance')
  // Addresses end after about 100 bytes, and an open folder is a short way to wherever it lies.
  const address = process.platform === 'linux' ? `/proc/self/fd/${openSync(userData, 'r')}/instance` : file
  return { file, address }
}

function listen({ file, address }: Socket, onSecond: (second: HandOver) => void): Promise<net.Server | undefined> {
  const server = net.createServer({ allowHalfOpen: true }, (socket) => {
    let text = ''
    socket.setEncoding('utf8')
    socket.on('error', () => undefined)
    socket.on('data', (data) => {
      text += data
      if (text.length > LIMIT) socket.destroy()
    })
    socket.on('end', () => {
      let second: HandOver
      try {
        second = JSON.parse(text)
      } catch {
        // Its start was cut off, or only looked whether anyone is here.
        return socket.end()
      }
      socket.end('taken')
      onSecond(second)
    })
  })
  server.unref()
  return new Promise((resolve, reject) => {
    server.once('error', (error: NodeJS.ErrnoException) =>
      error.code === 'EADDRINUSE' ? resolve(undefined) : reject(error),
    )
    server.listen(address, () => {
      if (process.platform !== 'win32') chmodSync(file, 0o600)
      resolve(server)
    })
  })
}

/** False when nobody listens behind the address any more. */
function deliver(address: string, handOver: HandOver): Promise<boolean> {
  return new Promise((resolve, reject) => {
    const socket = net.connect(address)
    socket.setTimeout(ANSWER_TIMEOUT_MS, () => {
      reject(new Error('The application is running already, but does not answer'))
      socket.destroy()
    })
    socket.once('connect', () => socket.end(JSON.stringify(handOver)))
    socket.once('data', () => resolve(true))
    socket.once('error', () => resolve(false))
    socket.once('close', () => resolve(false))
  })
}

/** Takes away the socket of an instance that was killed. When another start has replaced it meanwhile, that one stays. */
function removeStale(file: string, stale: string) {
  const aside = `${file}-${randomUUID()}`
  try {
    renameSync(file, aside)
  } catch {
    return
  }
  if (identityOf(aside) !== stale) linkSync(aside, file)
  rmSync(aside)
}

function identityOf(file: string): string {
  const { ino, mtimeMs } = statSync(file, { throwIfNoEntry: false }) ?? {}
  return `${ino} ${mtimeMs}`
}
