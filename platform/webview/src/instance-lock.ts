import { chmodSync, existsSync, mkdirSync, openSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import net from 'node:net'
import path from 'node:path'
import { takeLock } from 'durable-files'
import type { Release } from './contract.ts'

/** What a second start hands over before it ends. */
export interface HandOver {
  arguments: string[]
  workingDirectory: string
  data: unknown
}

const LIMIT = 4 * 1024 * 1024
const ANSWER_TIMEOUT_MS = 10_000
const RETRY_MS = 20

/**
 * One instance for each user-data folder: it holds a lock there, and listens where only this user can reach it.
 * Answers how to give the place up, or nothing when another instance has it and has taken the hand-over. One that
 * answers false to it is about to end, and its place is waited for.
 */
export async function lockInstance(
  userData: string,
  handOver: HandOver,
  onSecond: (second: HandOver) => unknown,
  patienceMs = ANSWER_TIMEOUT_MS,
): Promise<Release | undefined> {
  mkdirSync(userData, { recursive: true, mode: 0o700 })
  // Whoever can read the lock's file can hold it. A folder that was there already may be open to everybody.
  if (process.platform !== 'win32') chmodSync(userData, 0o700)
  const file = path.join(userData, 'instance.lock')
  const deadline = Date.now() + patienceMs
  while (Date.now() < deadline) {
    const release = takeLock(file)
    if (release) {
      const server = await listen(userData, onSecond).catch((error) => {
        release()
        throw error
      })
      return () => {
        server.close()
        release()
      }
    }
    if (await deliver(userData, handOver, deadline - Date.now())) return undefined
    // The other one is about to listen, or to end.
    await new Promise((resolve) => setTimeout(resolve, RETRY_MS))
  }
  throw new Error(
    `The application is running already, but does not answer. Please end it, then start again. It holds ${file}`,
  )
}

/** Whether an instance has the place at the moment. */
export function isInstanceRunning(userData: string): boolean {
  const file = path.join(userData, 'instance.lock')
  if (!existsSync(file)) return false
  const release = takeLock(file)
  release?.()
  return !release
}

function listen(userData: string, onSecond: (second: HandOver) => unknown): Promise<net.Server> {
  const server = net.createServer({ allowHalfOpen: true }, (socket) => {
    let text = ''
    socket.setEncoding('utf8')
    socket.on('error', () => undefined)
    socket.on('data', (data) => {
      text += data
      if (text.length > LIMIT) return socket.destroy()
      if (!text.endsWith('\n')) return
      let second: HandOver
      try {
        second = JSON.parse(text)
      } catch {
        return socket.end()
      }
      socket.end(onSecond(second) === false ? '' : 'taken')
    })
    // Without an answer when its start was cut off.
    socket.on('end', () => socket.end())
  })
  server.unref()
  const file = path.join(userData, 'instance')
  // Of an instance that was killed.
  rmSync(file, { force: true, maxRetries: 5 })
  // Everybody on the machine shares the names of pipes, so each instance makes up one that nobody can take before it.
  if (process.platform === 'win32') writeFileSync(file, `\\\\.\\pipe\\desktop-${crypto.randomUUID()}`, { mode: 0o600 })
  return new Promise((resolve, reject) => {
    server.once('error', reject)
    server.listen(addressIn(userData), () => {
      if (process.platform !== 'win32') chmodSync(file, 0o600)
      resolve(server)
    })
  })
}

/** False when nobody listens yet, or any more. */
function deliver(userData: string, handOver: HandOver, patienceMs: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = net.connect(addressIn(userData))
    socket.setTimeout(patienceMs, () => socket.destroy())
    socket.once('connect', () => {
      const message = `${JSON.stringify(handOver)}\n`
      // Windows closes a pipe whole, and no answer would arrive. Elsewhere earlier versions wait for the end.
      if (process.platform === 'win32') socket.write(message)
      else socket.end(message)
    })
    socket.once('data', () => resolve(true))
    socket.once('error', () => resolve(false))
    socket.once('close', () => resolve(false))
  })
}

let folder: number | undefined

/** Where the instance of a user-data folder listens. */
function addressIn(userData: string): string {
  const file = path.join(userData, 'instance')
  if (process.platform === 'win32') return existsSync(file) ? readFileSync(file, 'utf8') : file
  if (process.platform !== 'linux') return file
  // Addresses end after about 100 bytes, and an open folder is a short way to wherever it lies.
  folder ??= openSync(userData, 'r')
  return `/proc/self/fd/${folder}/instance`
}
