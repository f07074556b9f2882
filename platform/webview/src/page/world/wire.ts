/** One protocol message may hold no more than about 90 MiB. */
export const PIECE_LENGTH = 4 * 1024 * 1024

export interface Wire {
  /** The message in pieces, each to be sent on its own and in this order. */
  write(message: unknown): string[]
  /** For one sender: takes its pieces and answers the message with the last one. */
  reader(): (piece: string) => any
}

/** What stands for bytes in a message: base64 text, or the number under which many of them are kept for the other side. */
type WrittenBytes = string | { id: number; size: number }

export interface ByteWriting {
  write(bytes: Uint8Array | Blob): WrittenBytes
  read(written: WrittenBytes): Uint8Array
}

/**
 * How values travel between a page's world and the main process: as JSON, with marks for what JSON loses.
 * Both sides use this; it is sent into the page as text, so it knows nothing but its arguments.
 */
export function wire(pieceLength: number, bytesAs: ByteWriting): Wire {
  const mark = (value: any): unknown => {
    if (value === undefined) return { $: 'undefined' }
    if (typeof value === 'number' && !Number.isFinite(value)) return { $: String(value) }
    if (typeof value !== 'object' || value === null) return value
    if (value instanceof Blob) return { $: 'bytes', data: bytesAs.write(value) }
    if (value instanceof ArrayBuffer) return { $: 'bytes', data: bytesAs.write(new Uint8Array(value)) }
    if (ArrayBuffer.isView(value)) {
      const bytes = new Uint8Array(value.buffer, value.byteOffset, value.byteLength)
      return { $: 'bytes', data: bytesAs.write(bytes) }
    }
    if (Array.isArray(value)) return value.map(mark)
    if (value instanceof Date) return value.toJSON()
    const entries = Object.entries(value).map(([name, field]) => [name, mark(field)])
    return '$' in value ? { $: 'record', entries } : Object.fromEntries(entries)
  }
  const unmark = (value: any): any => {
    if (typeof value !== 'object' || value === null) return value
    if (Array.isArray(value)) return value.map(unmark)
    if (value.$ === 'undefined') return undefined
    if (value.$ === 'bytes') return bytesAs.read(value.data)
    if (value.$ !== undefined && value.$ !== 'record') return Number(value.$)
    const entries: [string, unknown][] = value.$ ? value.entries : Object.entries(value)
    return Object.fromEntries(entries.map(([name, field]) => [name, unmark(field)]))
  }
  return {
    write: (message) => {
      const text = JSON.stringify(mark(message))
      const pieces: string[] = []
      for (let at = 0; at < text.length; at += pieceLength) {
        const end = at + pieceLength
        pieces.push((end < text.length ? '+' : '.') + text.slice(at, end))
      }
      return pieces
    },
    reader: () => {
      let text = ''
      return (piece) => {
        text += piece.slice(1)
        if (piece[0] === '+') return undefined
        const whole = text
        text = ''
        return unmark(JSON.parse(whole))
      }
    },
  }
}
