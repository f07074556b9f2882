/** The bytes of a document, wherever they lie. Only what is asked for is read. */
export interface DocumentBytes {
  size: number
  /** Fewer than asked for only where the document ends. */
  read(offset: number, length: number): Promise<Uint8Array>
}

const PIECE = 1024 * 1024

export function bytesInMemory(bytes: Uint8Array): DocumentBytes {
  return { size: bytes.length, read: async (offset, length) => bytes.subarray(offset, offset + length) }
}

/** One piece after the other, so that the reader never holds them all. */
export async function* piecesOf({ size, read }: DocumentBytes): AsyncGenerator<Uint8Array> {
  for (let offset = 0; offset < size; offset += PIECE) yield await read(offset, Math.min(PIECE, size - offset))
}
