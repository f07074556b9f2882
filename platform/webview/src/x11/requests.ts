/*
 * Packs the display's requests into bytes and unpacks its replies, for the code that handles
 * windows. Calls that only change something return at once and report no failure. Those that ask
 * wait for the reply; `children` and `property` turn an error into an empty result, while `atomOf`
 * rejects.
 */
import type { XConnection } from './connection.ts'
import { words } from './connection.ts'

/** The few requests and events of the display that windows need, by their numbers. */
export const Request = {
  changeAttributes: 2,
  map: 8,
  unmap: 10,
  configure: 12,
  queryTree: 15,
  internAtom: 16,
  changeProperty: 18,
  getProperty: 20,
  sendEvent: 25,
  queryPointer: 38,
  setInputFocus: 42,
  getInputFocus: 43,
}
export const Event = {
  focusIn: 9,
  focusOut: 10,
  create: 16,
  destroy: 17,
  unmap: 18,
  map: 19,
  property: 28,
  message: 33,
}
export const Mask = {
  structure: 1 << 17,
  substructure: 1 << 19,
  redirect: 1 << 20,
  focus: 1 << 21,
  property: 1 << 22,
}

export async function atomOf(x: XConnection, name: string): Promise<number> {
  const head = Buffer.alloc(4)
  // The length counts characters but the display expects bytes, so names must be ASCII.
  head.writeUInt16LE(name.length)
  const reply = await x.ask(Request.internAtom, 0, Buffer.concat([head, Buffer.from(name)]))
  return reply.readUInt32LE(8)
}

export function select(x: XConnection, window: number, events: number) {
  // Replaces what this program had selected on the window before, so all wanted masks go into one
  // call, and 0 ends the reports.
  x.request(Request.changeAttributes, 0, words(window, 1 << 11, events))
}

export async function children(x: XConnection, window: number): Promise<number[]> {
  const reply = await x.ask(Request.queryTree, 0, words(window)).catch(() => undefined)
  return Array.from({ length: reply?.readUInt16LE(16) ?? 0 }, (_, index) => reply!.readUInt32LE(32 + 4 * index))
}

/** Nothing when the window has gone. */
export async function property(x: XConnection, window: number, name: number): Promise<Buffer | undefined> {
  // The limit counts groups of four bytes, so at most 4096 bytes of a value come back.
  const reply = await x.ask(Request.getProperty, 0, words(window, name, 0, 0, 1024)).catch(() => undefined)
  // The length is in units of the property's format: 3 units of 32 bits are 12 bytes. A property
  // that isn't set has format 0 and gives an empty buffer, not `undefined`.
  return reply?.subarray(32, 32 + (reply.readUInt32LE(16) * reply[1]!) / 8)
}

export function setProperty(x: XConnection, window: number, name: number, type: number, format: number, data: Buffer) {
  // The display wants the count in units of `format` bits: 12 bytes at 32 make 3.
  const head = words(window, name, type, format, data.length / (format / 8))
  x.request(Request.changeProperty, 0, Buffer.concat([head, data]))
}

/** Sends an event of 32 bytes: its code, a small detail, then numbers. */
export function tell(x: XConnection, window: number, mask: number, code: number, detail: number, ...values: number[]) {
  const event = Buffer.alloc(32)
  event[0] = code
  event[1] = detail
  // Seven numbers fit behind the first four bytes; `copy` drops whatever goes beyond.
  words(...values).copy(event, 4)
  x.request(Request.sendEvent, 0, Buffer.concat([words(window, mask), event]))
}
