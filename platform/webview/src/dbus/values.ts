/** How D-Bus writes values: by a signature of one-letter types, every value aligned to its own size. */

/** A value that carries its type with it. */
export interface Variant {
  /**
   * The signature of exactly one value, such as `s` or `as`.
   */
  type: string
  value: unknown
}

export const text = (value: string): Variant => ({ type: 's', value })
export const flag = (value: boolean): Variant => ({ type: 'b', value })
export const number = (value: number): Variant => ({ type: 'i', value })

const ALIGNMENT: Record<string, number> = { y: 1, g: 1, v: 1, n: 2, q: 2, x: 8, t: 8, d: 8, '(': 8, '{': 8 }
/**
 * Only the first letter counts, so `a{sv}` aligns to 4 as an array, though its entries align to 8.
 * Types that aren't listed, such as `s`, `u` and `b`, begin with a 32-bit word.
 */
const alignmentOf = (type: string) => ALIGNMENT[type[0]!] ?? 4

/** "sa{sv}i" → "s", "a{sv}", "i" */
function splitSignature(signature: string): string[] {
  const types: string[] = []
  let start = 0
  for (let at = 0; at < signature.length; at += 1) {
    // An `a` belongs to the type after it, so `start` stays behind: in `sa{sv}i` it is 1 while
    // `at` moves on to the bracket at 5, and the slice from 1 to 6 is `a{sv}`.
    if (signature[at] === 'a') continue
    for (let depth = 0; ; at += 1) {
      if ('({'.includes(signature[at]!)) depth += 1
      if (')}'.includes(signature[at]!)) depth -= 1
      if (!depth) break
    }
    types.push(signature.slice(start, at + 1))
    start = at + 1
  }
  return types
}

export function encodeValues(signature: string, values: readonly unknown[]): Buffer {
  const parts: Buffer[] = []
  let length = 0
  const add = (bytes: Buffer) => {
    parts.push(bytes)
    length += bytes.length
  }
  // At length 5 a size of 4 adds 3 zeros, at length 8 none.
  const align = (size: number) => add(Buffer.alloc((size - (length % size)) % size))
  const word = (value: number) => {
    const bytes = Buffer.alloc(4)
    // The shift turns a negative number into the unsigned one with the same bits, which
    // `writeUInt32LE` demands: -1 is written as 0xffffffff and reads back as -1 under `i`.
    bytes.writeUInt32LE(value >>> 0)
    return bytes
  }
  const write = (type: string, value: any) => {
    align(alignmentOf(type))
    if (type === 'y') add(Buffer.from([value]))
    else if (type === 'b') add(word(value ? 1 : 0))
    else if (type === 'u' || type === 'i') add(word(value))
    else if (type === 'ay') add(Buffer.concat([word(value.length), value]))
    else if (type === 's' || type === 'o') {
      // The bus ends the connection of whoever sends a zero within a text.
      const written = value.replaceAll('\0', '')
      add(Buffer.concat([word(Buffer.byteLength(written)), Buffer.from(`${written}\0`)]))
    } else if (type === 'g') add(Buffer.concat([Buffer.from([value.length]), Buffer.from(`${value}\0`)]))
    else if (type === 'v') {
      write('g', value.type)
      write(value.type, value.value)
    } else if (type[0] === 'a') {
      // The size is known only after the items, so a zero word holds its place. Filling it in
      // later works because `parts` keeps this same buffer until the final copy.
      const size = word(0)
      add(size)
      align(alignmentOf(type.slice(1)))
      // Padding before the first item doesn't count towards the size, but it is written even for
      // an empty array.
      const start = length
      for (const item of value) write(type.slice(1), item)
      size.writeUInt32LE(length - start)
    } else if (type[0] === '(' || type[0] === '{')
      for (const [index, field] of splitSignature(type.slice(1, -1)).entries()) write(field, value[index])
    else throw new Error(`This type is never sent: ${type}`)
  }
  for (const [index, type] of splitSignature(signature).entries()) write(type, values[index])
  return Buffer.concat(parts)
}

export function decodeValues(signature: string, bytes: Buffer): any[] {
  let at = 0
  const align = (size: number) => {
    at = Math.ceil(at / size) * size
  }
  const take = (size: number) => {
    at += size
    return at - size
  }
  const string = (length: number) => {
    // The length leaves out the zero at the end, which has to be skipped too.
    const start = take(length + 1)
    return bytes.toString('utf8', start, start + length)
  }
  const read = (type: string): any => {
    align(alignmentOf(type))
    if (type === 'y') return bytes[take(1)]
    if (type === 'b') return bytes.readUInt32LE(take(4)) === 1
    if (type === 'n') return bytes.readInt16LE(take(2))
    if (type === 'q') return bytes.readUInt16LE(take(2))
    if (type === 'i') return bytes.readInt32LE(take(4))
    if (type === 'u' || type === 'h') return bytes.readUInt32LE(take(4))
    // Integers beyond 2 to the power of 53 lose precision as a number.
    if (type === 'x') return Number(bytes.readBigInt64LE(take(8)))
    if (type === 't') return Number(bytes.readBigUInt64LE(take(8)))
    if (type === 'd') return bytes.readDoubleLE(take(8))
    if (type === 's' || type === 'o') return string(bytes.readUInt32LE(take(4)))
    if (type === 'g') return string(bytes[take(1)]!)
    // The inner call reads the signature and the outer one the value, which comes back without its
    // type.
    if (type === 'v') return read(read('g'))
    if (type[0] === 'a') {
      const size = bytes.readUInt32LE(take(4))
      align(alignmentOf(type.slice(1)))
      const items: unknown[] = []
      for (const end = at + size; at < end; ) items.push(read(type.slice(1)))
      return items
    }
    // Structs and dictionary entries both become arrays, so `a{sv}` gives a list of pairs and not
    // an object.
    return splitSignature(type.slice(1, -1)).map(read)
  }
  return splitSignature(signature).map(read)
}
