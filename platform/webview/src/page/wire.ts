/**
 * Values on their way between a page's world and the main process: JSON, with marks for what JSON loses.
 * The page's side of it is in world.ts.
 */

/** One protocol message may hold no more than about 90 MiB. */
export const PIECE_LENGTH = 4 * 1024 * 1024

export function encode(value: unknown): string {
  return JSON.stringify(mark(value))
}

export function decode(text: string): any {
  return unmark(JSON.parse(text))
}

function mark(value: unknown): unknown {
  if (value === undefined) return { $: 'undefined' }
  if (typeof value === 'number' && !Number.isFinite(value)) return { $: String(value) }
  if (typeof value !== 'object' || value === null) return value
  if (value instanceof ArrayBuffer) return { $: 'bytes', data: Buffer.from(value).toString('base64') }
  if (ArrayBuffer.isView(value))
    return {
      $: 'bytes',
      data: Buffer.from(value.buffer, value.byteOffset, value.byteLength).toString('base64'),
    }
  if (Array.isArray(value)) return value.map(mark)
  if (value instanceof Date) return value.toJSON()
  const entries = Object.entries(value).map(([name, field]) => [name, mark(field)])
  return '$' in value ? { $: 'record', entries } : Object.fromEntries(entries)
}

function unmark(value: any): any {
  if (typeof value !== 'object' || value === null) return value
  if (Array.isArray(value)) return value.map(unmark)
  if (value.$ === 'undefined') return undefined
  if (value.$ === 'bytes') return new Uint8Array(Buffer.from(value.data, 'base64'))
  if (value.$ === 'record') return Object.fromEntries(value.entries.map(([name, field]: any) => [name, unmark(field)]))
  if (value.$ !== undefined) return Number(value.$)
  return Object.fromEntries(Object.entries(value).map(([name, field]) => [name, unmark(field)]))
}
