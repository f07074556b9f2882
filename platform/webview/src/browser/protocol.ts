import type { Readable, Writable } from 'node:stream'
import type { Release } from '../contract.ts'

type Parameters = Record<string, unknown>
type Listener = (params: any) => void

export interface ProtocolSession {
  readonly id: string | undefined
  send(method: string, params?: Parameters): Promise<any>
  /** Sends what may fail because its page has gone meanwhile. */
  tell(method: string, params?: Parameters): void
  on(method: string, listener: Listener): Release
  onAny(listener: (method: string, params: any) => void): Release
  /** Another session of the same browser; without an id the browser's own. */
  session(id?: string): ProtocolSession
}

/** The browser's DevTools protocol over its pipe: messages of JSON, each ended by a zero byte. */
export function connect(output: Writable, input: Readable, onClosed: () => void): ProtocolSession {
  const waiting = new Map<number, { resolve(result: any): void; reject(error: Error): void; method: string }>()
  const listeners = new Map<string, Set<Listener>>()
  const observers = new Map<string, Set<(method: string, params: any) => void>>()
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
    for (const { reject, method } of waiting.values()) reject(new Error(`${method}: the browser has ended`))
    waiting.clear()
    onClosed()
  }
  input.on('close', close)
  input.on('error', close)
  output.on('error', close)

  function receive(message: any) {
    if (message.id !== undefined) {
      const call = waiting.get(message.id)
      waiting.delete(message.id)
      if (message.error) call?.reject(new Error(`${call.method}: ${message.error.data ?? message.error.message}`))
      else call?.resolve(message.result)
      return
    }
    const session = message.sessionId ?? ''
    for (const listener of [...(listeners.get(`${session}/${message.method}`) ?? [])]) listener(message.params)
    for (const observer of [...(observers.get(session) ?? [])]) observer(message.method, message.params)
  }

  function add<Value>(map: Map<string, Set<Value>>, key: string, value: Value): Release {
    const values = map.get(key) ?? new Set()
    map.set(key, values.add(value))
    return () => {
      values.delete(value)
      if (!values.size && map.get(key) === values) map.delete(key)
    }
  }

  const session = (id?: string): ProtocolSession => {
    const send = (method: string, params: Parameters = {}) =>
      new Promise((resolve, reject) => {
        if (closed) return reject(new Error(`${method}: the browser has ended`))
        last += 1
        waiting.set(last, { resolve, reject, method })
        output.write(`${JSON.stringify({ id: last, method, params, sessionId: id })}\0`)
      })
    return {
      id,
      send,
      tell: (method, params) => void send(method, params).catch(() => undefined),
      on: (method, listener) => add(listeners, `${id ?? ''}/${method}`, listener),
      onAny: (listener) => add(observers, id ?? '', listener),
      session,
    }
  }
  return session()
}
