import { crc32, deflateSync, inflateSync } from 'node:zlib'

const SIGNATURE = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10])
const CHANNELS: Record<number, number> = { 0: 1, 2: 3, 3: 1, 4: 2, 6: 4 }

interface Size {
  width: number
  height: number
}

/** From the header, which every PNG begins with. */
export function sizeOfPng(file: Buffer): Size {
  if (!file.subarray(0, 8).equals(SIGNATURE)) throw new Error('Not a PNG image')
  return { width: file.readUInt32BE(16), height: file.readUInt32BE(20) }
}

/** Blue, green, red, opacity of every pixel. Reads every PNG that isn't interlaced. */
export function decodePng(file: Buffer): Buffer {
  const { width, height } = sizeOfPng(file)
  const chunks = new Map<string, Buffer[]>()
  for (let at = 8; at + 8 <= file.length; ) {
    const length = file.readUInt32BE(at)
    const type = file.toString('latin1', at + 4, at + 8)
    chunks.set(type, [...(chunks.get(type) ?? []), file.subarray(at + 8, at + 8 + length)])
    at += 12 + length
  }
  const [depth, type, , , interlaced] = file.subarray(24)
  const channels = CHANNELS[type!]
  if (!channels || interlaced) throw new Error('This kind of PNG image is not supported')

  const rowLength = Math.ceil((width * channels * depth!) / 8)
  const rows = inflateSync(Buffer.concat(chunks.get('IDAT') ?? []), { maxOutputLength: (rowLength + 1) * height })
  unfilter(rows, rowLength, height, Math.max(1, (channels * depth!) / 8))
  const palette = chunks.get('PLTE')?.[0]
  const opacities = chunks.get('tRNS')?.[0]

  const pixels = Buffer.alloc(width * height * 4)
  const highest = 2 ** depth! - 1
  for (let y = 0; y < height; y += 1) {
    const row = rows.subarray(y * (rowLength + 1) + 1, (y + 1) * (rowLength + 1))
    const sample = (index: number) => {
      if (depth === 8) return row[index]!
      if (depth === 16) return row[index * 2]!
      const bit = index * depth!
      const value = (row[bit >> 3]! >> (8 - depth! - (bit & 7))) & highest
      return type === 3 ? value : Math.round((value * 255) / highest)
    }
    for (let x = 0; x < width; x += 1) {
      const first = x * channels
      const at = (y * width + x) * 4
      if (type === 3) {
        const index = sample(first)
        for (let part = 0; part < 3; part += 1) pixels[at + 2 - part] = palette?.[index * 3 + part] ?? 0
        pixels[at + 3] = opacities?.[index] ?? 255
      } else {
        const colours = channels > 2 ? 3 : 1
        for (let part = 0; part < 3; part += 1) pixels[at + 2 - part] = sample(first + (colours === 3 ? part : 0))
        pixels[at + 3] = channels > colours ? sample(first + colours) : 255
      }
    }
  }
  return pixels
}

export function encodePng(pixels: Buffer, { width, height }: Size): Buffer {
  const channels = isOpaque(pixels) ? 3 : 4
  const header = Buffer.alloc(13)
  header.writeUInt32BE(width, 0)
  header.writeUInt32BE(height, 4)
  header.set([8, channels === 3 ? 2 : 6], 8)
  return Buffer.concat([
    SIGNATURE,
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(filteredRows(pixels, { width, height }, channels))),
    chunk('IEND', Buffer.alloc(0)),
  ])
}

function isOpaque(pixels: Buffer): boolean {
  for (let at = 3; at < pixels.length; at += 4) if (pixels[at] !== 255) return false
  return true
}

/** Each row as it is, or as its difference from what lies around it: photographs take half the room then. */
function filteredRows(pixels: Buffer, { width, height }: Size, channels: number): Buffer {
  const length = width * channels
  const rows = Buffer.alloc((length + 1) * height)
  const differences = Buffer.alloc(length)
  // Both begin with a pixel that isn't there.
  let above = new Uint8Array(length + channels)
  let row = new Uint8Array(length + channels)
  for (let y = 0; y < height; y += 1) {
    for (let from = y * width * 4, to = channels; to < row.length; from += 4, to += channels) {
      row[to] = pixels[from + 2]!
      row[to + 1] = pixels[from + 1]!
      row[to + 2] = pixels[from]!
      if (channels === 4) row[to + 3] = pixels[from + 3]!
    }
    // Small values, of either sign, are what compresses well.
    let gain = 0
    for (let at = 0; at < length; at += 1) {
      const value = row[at + channels]!
      const difference = (value - nearest(row[at]!, above[at + channels]!, above[at]!)) & 255
      differences[at] = difference
      gain += Math.min(value, 256 - value) - Math.min(difference, 256 - difference)
    }
    const start = y * (length + 1)
    rows[start] = gain > 0 ? 4 : 0
    rows.set(gain > 0 ? differences : row.subarray(channels), start + 1)
    const free = above
    above = row
    row = free
  }
  return rows
}

function chunk(type: string, data: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(type, 'latin1'), data])
  const frame = Buffer.alloc(8)
  frame.writeUInt32BE(data.length, 0)
  frame.writeUInt32BE(crc32(body), 4)
  return Buffer.concat([frame.subarray(0, 4), body, frame.subarray(4)])
}

/** Each row was stored as its difference from what lies left of and above it. */
function unfilter(rows: Buffer, length: number, height: number, step: number) {
  for (let y = 0; y < height; y += 1) {
    const start = y * (length + 1) + 1
    const filter = rows[start - 1]!
    if (filter === 0) continue
    for (let x = 0; x < length; x += 1) {
      const at = start + x
      const left = x >= step ? rows[at - step]! : 0
      const up = y ? rows[at - length - 1]! : 0
      let guess = left
      if (filter === 2) guess = up
      else if (filter === 3) guess = (left + up) >> 1
      else if (filter === 4) guess = nearest(left, up, x >= step && y ? rows[at - length - 1 - step]! : 0)
      rows[at] = rows[at]! + guess
    }
  }
}

function nearest(left: number, up: number, corner: number): number {
  const byLeft = Math.abs(up - corner)
  const byUp = Math.abs(left - corner)
  const byCorner = Math.abs(left + up - 2 * corner)
  if (byLeft <= byUp && byLeft <= byCorner) return left
  return byUp <= byCorner ? up : corner
}
