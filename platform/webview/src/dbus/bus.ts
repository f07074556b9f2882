/*
 * Speaks the D-Bus wire protocol over a Unix socket, to call other programs on the session bus,
 * answer their calls, and send and hear signals. The connection is opened at the first request and
 * shared afterwards. Incoming bytes gather in a buffer, `take` cuts whole messages from it, and
 * each goes to a service, to the listeners of a signal, or to the call that waits under its serial
 * number. Outgoing messages pass through `send`, which numbers them. The handshake must come
 * first, then `Hello`, and only then is the bus handed out.
 */
import net from 'node:net'
import type { Release } from '../contract.ts'
import { decodeValues, encodeValues } from './values.ts'

interface Message {
  kind: 'call' | 'return' | 'error' | 'signal'
  serial: number
  path: string
  interface: string
  member: string
  replyTo: number
  sender: string
  values: any[]
}

/** What an object of ours answers to a call, or nothing when it doesn't know it. */
export type Service = (message: Message) => { signature: string; values: unknown[] } | undefined

export interface Bus {
  /** Our own address on the bus. */
  name: string
  /**
   * Resolves with a list even for a single value. Rejects on an error reply, after the timeout, or
   * when the connection closes.
   */
  call(target: Target, signature?: string, ...values: unknown[]): Promise<any[]>
  signal(path: string, name: string, member: string, signature?: string, ...values: unknown[]): void
  serve(path: string, service: Service): Release
  onSignal(name: string, member: string, listener: (values: any[]) => void): Release
}

interface Target {
  service: string
  path: string
  interface: string
  member: string
}

/**
 * The position in these two lists is the number on the wire: kind 2 is a return, header field 5 is
 * `replyTo`. The order must stay.
 */
const KINDS = [undefined, 'call', 'return', 'error', 'signal'] as const
const FIELDS = ['', 'path', 'interface', 'member', 'error', 'replyTo', 'destination', 'sender', 'signature']
export const BUS = { service: 'org.freedesktop.DBus', path: '/org/freedesktop/DBus', interface: 'org.freedesktop.DBus' }

/** Everybody here is a program of the same machine. */
const ANSWER_TIMEOUT_MS = 5000

/**
 * Holds the promise rather than its result, so that callers at the same time share one connection.
 * A failed attempt is kept too and isn't repeated.
 */
let connection: Promise<Bus | undefined> | undefined

/** The bus of the user's session, if there is one that answers. */
export function sessionBus(): Promise<Bus | undefined> {
  connection ??= process.platform === 'linux' ? answered(connect()).catch(() => undefined) : Promise.resolve(undefined)
  return connection
}

function answered<Value>(answer: Promise<Value>): Promise<Value> {
  // This promise can only reject, so the race ends with the answer or the timeout. A timeout
  // doesn't stop the work behind `answer`.
  const { promise, reject } = Promise.withResolvers<never>()
  const patience = setTimeout(() => reject(new Error('Nobody answers on the session bus')), ANSWER_TIMEOUT_MS)
  return Promise.race([answer, promise]).finally(() => clearTimeout(patience))
}

async function connect(): Promise<Bus | undefined> {
  const socket = await open(process.env.DBUS_SESSION_BUS_ADDRESS || `unix:path=/run/user/${process.getuid?.()}/bus`)
  if (!socket) return undefined

  const waiting = new Map<number, { resolve(values: any[]): void; reject(error: Error): void }>()
  const services = new Map<string, Service>()
  const listeners = new Map<string, Set<(values: any[]) => void>>()
  let serial = 0
  let received = Buffer.alloc(0)

  const send = (kind: number, header: [number, string, unknown][], signature: string, values: readonly unknown[]) => {
    // Counts before use, because zero isn't a valid serial number in D-Bus.
    serial += 1
    // The body comes first, as the head states its length.
    const body = encodeValues(signature, values)
    const fields = signature ? [...header, [8, 'g', signature] as const] : header
    const head = encodeValues('yyyyuua(yv)', [
      'l'.charCodeAt(0),
      kind,
      0,
      1,
      body.length,
      serial,
      fields.map(([code, type, value]) => [code, { type, value }]),
    ])
    // The body starts at a multiple of 8: a head of 77 bytes gets 3 zeros, one of 80 gets none.
    // The lengths in the head leave this padding out.
    socket.write(Buffer.concat([head, Buffer.alloc((8 - (head.length % 8)) % 8), body]))
    return serial
  }
  const answer = (message: Message) => {
    // A path without a service and a service that returns nothing both lead to an error reply, so
    // the caller needn't wait for its timeout.
    const found = services.get(message.path)?.(message)
    const header: [number, string, unknown][] = [
      [5, 'u', message.serial],
      [6, 's', message.sender],
    ]
    if (found) send(2, header, found.signature, found.values)
    else send(3, [...header, [4, 's', 'org.freedesktop.DBus.Error.UnknownMethod']], 's', [message.member])
  }
  socket.on('data', (data) => {
    received = Buffer.concat([received, data])
    // One chunk may hold several messages or part of one; what is incomplete stays in `received`
    // until more data comes.
    for (let message = take(); message; message = take()) {
      if (message.kind === 'call') answer(message)
      else if (message.kind === 'signal')
        for (const listener of [...(listeners.get(`${message.interface}.${message.member}`) ?? [])])
          listener(message.values)
      else {
        const call = waiting.get(message.replyTo)
        // A reply that comes after its call has timed out finds no entry and is dropped.
        waiting.delete(message.replyTo)
        if (message.kind === 'return') call?.resolve(message.values)
        else call?.reject(new Error(String(message.values[0] ?? 'The call failed')))
      }
    }
  })
  socket.on('close', () => {
    for (const { reject } of waiting.values()) reject(new Error('The session bus has gone'))
  })

  function take(): Message | undefined {
    if (received.length < 16) return undefined
    // The fixed part takes 16 bytes, with the body's length at 4 and that of the header fields at
    // 12. With 61 bytes of fields the head is 77 long, padded to 80, and a body of 10 makes a
    // message of 90.
    const headLength = Math.ceil((16 + received.readUInt32LE(12)) / 8) * 8
    const length = headLength + received.readUInt32LE(4)
    if (received.length < length) return undefined
    const [, kind, , , , number, fields] = decodeValues('yyyyuua(yv)', received.subarray(0, headLength))
    const named: any = Object.fromEntries(fields.map(([code, value]: [number, unknown]) => [FIELDS[code], value]))
    // Decoding counts alignment from the start of this slice, which fits because the body began at
    // a multiple of 8.
    const values = decodeValues(named.signature ?? '', received.subarray(headLength, length))
    received = received.subarray(length)
    return { ...named, kind: KINDS[kind]!, serial: number, values }
  }

  const bus: Bus = {
    name: '',
    call: ({ service, path, interface: name, member }, signature = '', ...values) => {
      const header: [number, string, unknown][] = [
        [1, 'o', path],
        [2, 's', name],
        [3, 's', member],
        [6, 's', service],
      ]
      const serial = send(1, header, signature, values)
      const answer = new Promise<any[]>((resolve, reject) => waiting.set(serial, { resolve, reject }))
      return answered(answer).finally(() => waiting.delete(serial))
    },
    signal: (path, name, member, signature = '', ...values) => {
      const header: [number, string, unknown][] = [
        [1, 'o', path],
        [2, 's', name],
        [3, 's', member],
      ]
      send(4, header, signature, values)
    },
    serve: (path, service) => {
      services.set(path, service)
      return () => {
        // A later service for the same path replaces the earlier one, whose release must then
        // leave it alone.
        if (services.get(path) === service) services.delete(path)
      }
    },
    onSignal: (name, member, listener) => {
      const key = `${name}.${member}`
      let all = listeners.get(key)
      if (!all) {
        all = new Set()
        listeners.set(key, all)
        // One for each kind of signal, and for good: the bus counts them, and refuses more than some thousands.
        const rule = `type='signal',interface='${name}',member='${member}'`
        bus.call({ ...BUS, member: 'AddMatch' }, 's', rule).catch(() => undefined)
      }
      all.add(listener)
      // The set stays in the map even when empty, so that a later listener adds no second rule.
      return () => void all.delete(listener)
    },
  }
  ;[bus.name] = (await bus.call({ ...BUS, member: 'Hello' })) as [string]
  // The application's end doesn't wait for the bus.
  socket.unref()
  return bus
}

async function open(addresses: string): Promise<net.Socket | undefined> {
  // From `unix:path=/run/user/1000/bus,guid=1f` this takes the path. An abstract name gets a
  // leading zero byte, and an address with neither is passed over.
  for (const address of addresses.split(';')) {
    const fields = new URLSearchParams(address.replace(/^unix:/, '').replaceAll(',', '&'))
    const path = fields.get('path') ?? (fields.has('abstract') ? `\0${fields.get('abstract')}` : undefined)
    const socket = path && (await greet(net.connect(path)).catch(() => undefined))
    if (socket) return socket
  }
  return undefined
}

/** Says who we are; the bus asks the system whether it is true. */
function greet(socket: net.Socket): Promise<net.Socket> {
  return new Promise((resolve, reject) => {
    socket.once('error', reject)
    // The user's number goes out as the hex of its digits, so 1000 becomes 31303030.
    socket.once('connect', () =>
      socket.write(`\0AUTH EXTERNAL ${Buffer.from(String(process.getuid?.())).toString('hex')}\r\n`),
    )
    socket.once('data', (data) => {
      if (!data.toString().startsWith('OK')) return reject(new Error('The session bus refused us'))
      socket.off('error', reject)
      // An `error` event without a listener would end the process. Waiting calls are rejected by
      // the `close` event that follows it.
      socket.on('error', () => undefined)
      socket.write('BEGIN\r\n')
      resolve(socket)
    })
  })
}
