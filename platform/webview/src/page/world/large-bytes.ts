import type { ProtocolSession } from '../../browser/protocol.ts'
import { PIECE_LENGTH, wire } from './wire.ts'

/** What base64 makes one piece of. */
const LARGE = (PIECE_LENGTH / 4) * 3

/** The runtime's own world in one document of a page, and the name under which it hears. */
export interface ScriptWorld {
  hear: string
  session: ProtocolSession
  contextId: number
}

let lastId = 0

/**
 * Writes a message whose large byte arrays and blobs stay behind: `large` has them by the number that
 * stands in their place, for `sendBytes`.
 */
export function writeMessage(message: unknown): { pieces: string[]; large: Map<number, Blob> } {
  const large = new Map<number, Blob>()
  const { write } = wire(PIECE_LENGTH, {
    write: (bytes) => {
      if (bytes instanceof Uint8Array && bytes.length <= LARGE) return toBase64(bytes)
      lastId += 1
      large.set(lastId, bytes instanceof Blob ? bytes : new Blob([bytes as Uint8Array<ArrayBuffer>]))
      return { id: lastId, size: large.get(lastId)!.size }
    },
    read: fromBase64,
  })
  return { pieces: write(message), large }
}

/** Hands bytes to a page, the next piece when it has taken the last one. Rejects when the page has gone meanwhile. */
export async function sendBytes(id: number, bytes: Blob, { hear, session, contextId }: ScriptWorld) {
  for (let at = 0; at < bytes.size; at += LARGE) {
    const piece = new Uint8Array(await bytes.slice(at, at + LARGE).arrayBuffer())
    // As an argument: the browser keeps the text of every script for a while.
    await session.send('Runtime.callFunctionOn', {
      functionDeclaration: `(...piece) => ${hear}.takeBytes(...piece)`,
      arguments: [id, bytes.size, at, toBase64(piece)].map((value) => ({ value })),
      executionContextId: contextId,
    })
  }
}

export interface Heard {
  message: any[]
  /** Room for the large bytes that are still with the page, by their number there. */
  missing: Map<number, Uint8Array>
}

/** Like the wire's reader, for messages written by a page. */
export function messageReader(): (piece: string) => Heard | undefined {
  let missing = new Map<number, Uint8Array>()
  const read = wire(PIECE_LENGTH, {
    write: () => '',
    read: (data) => {
      if (typeof data === 'string') return fromBase64(data)
      const room = new Uint8Array(data.size)
      missing.set(data.id, room)
      return room
    },
  }).reader()
  return (piece) => {
    const message = read(piece)
    if (!message) return undefined
    const heard = { message, missing }
    missing = new Map()
    return heard
  }
}

/** Fetches what a message left behind. Rejects when the page has gone meanwhile. */
export async function fetchBytes({ missing }: Heard, { hear, session, contextId }: ScriptWorld) {
  for (const [id, room] of missing)
    for (let at = 0; at < room.length; at += LARGE) {
      const expression = `${hear}.giveBytes(${id}, ${at}, ${LARGE})`
      const options = { expression, contextId, awaitPromise: true, returnByValue: true }
      const { result, exceptionDetails } = await session.send('Runtime.evaluate', options)
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
      room.set(Buffer.from(result.value, 'base64'), at)
    }
}

function toBase64(bytes: Uint8Array): string {
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64')
}

function fromBase64(text: string): Uint8Array {
  return new Uint8Array(Buffer.from(text, 'base64'))
}
