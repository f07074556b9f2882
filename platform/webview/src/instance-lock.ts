import { createHash, randomUUID } from 'node:crypto'
import { chmodSync, linkSync, mkdirSync, renameSync, rmSync } from 'node:fs'
import net from 'node:net'
import { tmpdir, userInfo } from 'node:os'
import path from 'node:path'
import type { Release } from './contract.ts'

/** What a second start hands over before it ends. */
export interface HandOver {
  arguments: string[]
  workingDirectory: string
  data: unknown
}

const LIMIT = 4 * 1024 * 1024

/**
 * One instance for each user-data folder: it listens on a socket that only this user can reach. Answers
 * how to give the place up, or nothing when another instance has it and has taken the hand-over.
 */
export async function lockInstance(
  userData: string,
  handOver: HandOver,
  onSecond: (second: HandOver) => void,
): Promise<Release | undefined> {
  const address = addressOf(userData)
  for (let attempt = 1; ; attempt += 1) {
    const server = await listen(address, onSecond)
    if (server) return () => void server.close()
    if (await deliver(address, handOver)) return undefined
    if (attempt === 10) throw new Error(`Another instance holds ${address} and does not answer`)
    await removeStale(address)
  }
}

function addressOf(userData: string): string {
  const name = createHash('sha256').update(path.resolve(userData)).digest('hex').slice(0, 20)
  if (process.platform === 'win32') return `\\\\.\\pipe\\desktop-${name}`
  // A socket's path may have about 100 bytes, so it can't lie in the folder itself.
  const folder = path.join(process.env.XDG_RUNTIME_DIR || tmpdir(), `desktop-${userInfo().uid}`)
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  // Fails when the folder is another user's, who could then answer for us.
  chmodSync(folder, 0o700)
  return path.join(folder, name)
}

function listen(address: string, onSecond: (second: HandOver) => void): Promise<net.Server | undefined> {
  const server = net.createServer({ allowHalfOpen: true }, (socket) => {
    let text = ''
    socket.setEncoding('utf8')
    socket.on('error', () => undefined)
    socket.on('data', (data) => {
      text += data
      if (text.length > LIMIT) socket.destroy()
    })
    socket.on('end', () => {
      socket.end('taken')
      // Another start may only look whether anyone is here.
      if (text) onSecond(JSON.parse(text))
    })
  })
  server.unref()
  return new Promise((resolve, reject) => {
    server.once('error', (error: NodeJS.ErrnoException) =>
      error.code === 'EADDRINUSE' ? resolve(undefined) : reject(error),
    )
    server.listen(address, () => resolve(server))
  })
}

/** False when nobody listens behind the address any more. */
function deliver(address: string, handOver: HandOver): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = net.connect(address)
    socket.once('connect', () => socket.end(JSON.stringify(handOver)))
    socket.once('data', () => resolve(true))
    socket.once('error', () => resolve(false))
    socket.once('close', () => resolve(false))
  })
}

/** The socket of an instance that was killed. When another start has replaced it meanwhile, that one is put back. */
async function removeStale(address: string) {
  if (process.platform === 'win32') return
  const aside = `${address}.${randomUUID().slice(0, 8)}`
  try {
    renameSync(address, aside)
  } catch {
    return
  }
  const alive = await new Promise<boolean>((resolve) => {
    const probe = net.connect(aside)
    probe.once('connect', () => {
      probe.destroy()
      resolve(true)
    })
    probe.once('error', () => resolve(false))
  })
  try {
    if (alive) linkSync(aside, address)
  } finally {
    rmSync(aside, { force: true })
  }
}
