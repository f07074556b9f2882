import type { Readable, Writable } from 'node:stream'
import type { Release } from '../contract.ts'

type Parameters = Record<string, unknown>
type Listener = (params: any) => void
type Observer = (method: string, params: any) => void

export interface ProtocolSession {
  readonly id: string | undefined
  /** Rejects when the session's page, or the whole browser, ends before it has answered. */
  send(method: string, params?: Parameters): Promise<any>
  /** Sends what may fail because its page has gone meanwhile. */
  tell(method: string, params?: Parameters): void
  on(method: string, listener: Listener): Release
  onAny(observer: Observer): Release
  /** Another session of the same browser; without an id the browser's own. */
  session(id?: string): ProtocolSession
}

/** The browser ends when it is sent a larger one. */
const LARGEST_MESSAGE = 90 * 1024 * 1024

interface Call {
  session: string | undefined
  method: string
  resolve(result: any): void
  reject(error: Error): void
}

/** The browser's DevTools protocol over its pipe: messages of JSON, each ended by a zero byte. */
export function connect(output: Writable, input: Readable, onClosed: () => void): ProtocolSession {
  const calls = new Map<number, Call>()
  const observers = new Map<string | undefined, Set<Observer>>()
  let last = 0
  let closed = false
  let pieces: Buffer[] = []

  input.on('data', (data: Buffer) => {
    let from = 0
    for (let end = data.indexOf(0); end >= 0; end = data.indexOf(0, from)) {
      const text = pieces.length ? Buffer.concat([...pieces, data.subarray(from, end)]) : data.subarray(from, end)
      pieces = []
      from = end + 1
      receive(JSON.parse(text.toString()))
    }
    if (from < data.length) pieces.push(data.subarray(from))
  })
  const close = () => {
    if (closed) return
    closed = true
    fail(() => true, 'the browser has ended')
    onClosed()
  }
  input.on('close', close)
  input.on('error', close)
  output.on('error', close)

  function receive({ id, method, params, sessionId, result, error }: any) {
    if (id !== undefined) {
      const call = calls.get(id)
      calls.delete(id)
      if (error) call?.reject(new Error(`${call.method}: ${error.data ?? error.message}`))
      else call?.resolve(result)
      return
    }
    for (const observer of [...(observers.get(sessionId) ?? [])]) observer(method, params)
    if (method !== 'Target.detachedFromTarget') return
    // The browser doesn't answer what a page that hung was asked before it closed.
    fail(({ session }) => session === params.sessionId, 'the page has gone')
    observers.delete(params.sessionId)
  }

  function fail(concerned: (call: Call) => boolean, reason: string) {
    for (const [id, call] of calls) {
      if (!concerned(call)) continue
      calls.delete(id)
      call.reject(new Error(`${call.method}: ${reason}`))
    }
  }

  const session = (id?: string): ProtocolSession => {
    const send = (method: string, params: Parameters = {}) =>
      new Promise((resolve, reject) => {
        if (closed) return reject(new Error(`${method}: the browser has ended`))
        last += 1
        const message = `${JSON.stringify({ id: last, method, params, sessionId: id })}\0`
        if (Buffer.byteLength(message) > LARGEST_MESSAGE)
          return reject(new Error(`${method}: the message is too large`))
        calls.set(last, { session: id, method, resolve, reject })
        output.write(message)
      })
    const onAny = (observer: Observer): Release => {
      const all = observers.get(id) ?? new Set()
      observers.set(id, all.add(observer))
      return () => void all.delete(observer)
    }
    return {
      id,
      send,
      tell: (method, params) => void send(method, params).catch(() => undefined),
      on: (method, listener) => onAny((heard, params) => heard === method && listener(params)),
      onAny,
      session,
    }
  }
  return session()
}
