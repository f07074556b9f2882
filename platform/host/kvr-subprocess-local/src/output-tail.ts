import type { Readable } from 'node:stream'
import type { CollectedOutput } from '@kestrove-ai/kvr-subprocess'

/** The last `maxBytes` bytes of a stream, readable at any time as whole characters. */
export class OutputTail implements CollectedOutput {
  /** Settles when the stream has nothing more to give. */
  readonly ended: Promise<void>
  /** All bytes so far, with those that were dropped. */
  received = 0
  readonly #maxBytes: number
  #chunks: Buffer[] = []
  #kept = 0
  #open = true

  constructor(stream: Readable, maxBytes: number) {
    this.#maxBytes = maxBytes
    stream.on('data', (chunk: Buffer) => this.#add(chunk))
    this.ended = new Promise((resolve) => {
      const end = () => {
        this.#open = false
        resolve()
      }
      stream.once('end', end).once('close', end).once('error', end)
    })
  }

  readFrom(offset: number): { text: string; nextOffset: number; lossy: boolean } {
    const kept = Buffer.concat(this.#chunks)
    const bytes = kept.subarray(Math.max(0, kept.length - this.#maxBytes))
    const first = this.received - bytes.length
    const lossy = offset < first
    let start = lossy ? 0 : Math.min(offset - first, bytes.length)
    // What was dropped may have ended inside a character.
    if (lossy) while (start < bytes.length && isContinuation(bytes[start]!)) start += 1
    const end = this.#open ? wholeCharacters(bytes) : bytes.length
    return {
      text: bytes.toString('utf8', start, Math.max(start, end)),
      nextOffset: first + Math.max(start, end),
      lossy,
    }
  }

  #add(chunk: Buffer): void {
    this.#chunks.push(chunk)
    this.#kept += chunk.length
    this.received += chunk.length
    while (this.#kept - this.#chunks[0]!.length >= this.#maxBytes && this.#chunks.length > 1) {
      this.#kept -= this.#chunks.shift()!.length
    }
  }
}

/** The length without a character at the end that has not fully arrived. */
function wholeCharacters(bytes: Buffer): number {
  for (let back = 1; back <= Math.min(4, bytes.length); back += 1) {
    const byte = bytes[bytes.length - back]!
    if (isContinuation(byte)) continue
    const length = byte >= 0xf0 ? 4 : byte >= 0xe0 ? 3 : byte >= 0xc0 ? 2 : 1
    return length > back ? bytes.length - back : bytes.length
  }
  return bytes.length
}

function isContinuation(byte: number): boolean {
  return (byte & 0xc0) === 0x80
}
