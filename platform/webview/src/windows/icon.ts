/** A picture as Windows keeps icons: a header, the rows from the bottom up, and a mask that hides nothing. */
export function iconResource({ width, height, bitmap }: { width: number; height: number; bitmap: Buffer }): Buffer {
  const header = Buffer.alloc(40)
  header.writeUInt32LE(header.length, 0)
  header.writeInt32LE(width, 4)
  // With the mask.
  header.writeInt32LE(height * 2, 8)
  header.writeUInt16LE(1, 12)
  header.writeUInt16LE(32, 14)
  const rows = Array.from({ length: height }, (_, row) => bitmap.subarray(row * width * 4, (row + 1) * width * 4))
  const mask = Buffer.alloc(Math.ceil(width / 32) * 4 * height)
  return Buffer.concat([header, ...rows.reverse(), mask])
}
