/** How much each size holds, at the level of correction that does for a screen: all its bytes, in so many blocks with so many spare bytes each. */
const SIZES = [
  { all: 26, blocks: 1, spare: 7 },
  { all: 44, blocks: 1, spare: 10 },
  { all: 70, blocks: 1, spare: 15 },
  { all: 100, blocks: 1, spare: 20 },
  { all: 134, blocks: 1, spare: 26 },
  { all: 172, blocks: 2, spare: 18 },
]
/** Says which level and which mask the code has. */
const FORMAT = 0b111011111000100
const PADDING = [0xec, 0x11]

/** The dark and light squares, by row, that a phone's camera reads as this text. Nothing for one of more than 134 bytes. */
export function qrCode(text: string): boolean[][] | undefined {
  const bytes = [...new TextEncoder().encode(text)]
  const size = SIZES.findIndex(({ all, blocks, spare }) => bytes.length + 2 <= all - blocks * spare)
  return size < 0 ? undefined : draw(21 + 4 * size, encode(bytes, SIZES[size]!))
}

function encode(bytes: number[], { all, blocks, spare }: (typeof SIZES)[number]): number[] {
  // The kind of the content takes half a byte, so that everything after it lies across two.
  const halves = [4, ...[bytes.length, ...bytes].flatMap((byte) => [byte >> 4, byte & 15]), 0]
  const data = Array.from({ length: bytes.length + 2 }, (_, index) => halves[2 * index]! * 16 + halves[2 * index + 1]!)
  const room = all - blocks * spare
  for (let index = 0; data.length < room; index += 1) data.push(PADDING[index % 2]!)
  const parts = Array.from({ length: blocks }, (_, index) =>
    data.slice((index * room) / blocks, ((index + 1) * room) / blocks),
  )
  return [...interleave(parts), ...interleave(parts.map((part) => correctionOf(part, spare)))]
}

function interleave(parts: number[][]): number[] {
  return parts[0]!.flatMap((_, index) => parts.map((part) => part[index]!))
}

/** The remainder of a division, with which a reader finds out what it has misread. */
function correctionOf(data: number[], length: number): number[] {
  const divisor: number[] = Array(length).fill(0).with(-1, 1)
  let root = 1
  for (let step = 0; step < length; step += 1) {
    for (let index = 0; index < length; index += 1) {
      divisor[index] = times(divisor[index]!, root) ^ (divisor[index + 1] ?? 0)
    }
    root = times(root, 2)
  }
  let rest = divisor.map(() => 0)
  for (const byte of data) {
    const factor = byte ^ rest[0]!
    rest = divisor.map((value, index) => (rest[index + 1] ?? 0) ^ times(value, factor))
  }
  return rest
}

/** In the field of 256 elements that these codes are defined in. */
function times(one: number, other: number): number {
  let product = 0
  for (let bit = 7; bit >= 0; bit -= 1) {
    product = (product << 1) ^ ((product >> 7) * 0x11d) ^ (((other >> bit) & 1) * one)
  }
  return product
}

function draw(width: number, codewords: number[]): boolean[][] {
  const rows: (boolean | undefined)[][] = Array.from({ length: width }, () => Array(width).fill(undefined))
  const last = width - 1
  const set = (x: number, y: number, isDark: boolean) => {
    if (x >= 0 && y >= 0 && x <= last && y <= last) rows[y]![x] = isDark
  }
  /** Squares around each other, by which a camera finds the code. */
  const drawMark = (x: number, y: number, reach: number, light: number[]) => {
    for (let dx = -reach; dx <= reach; dx += 1) {
      for (let dy = -reach; dy <= reach; dy += 1) {
        set(x + dx, y + dy, !light.includes(Math.max(Math.abs(dx), Math.abs(dy))))
      }
    }
  }
  for (let at = 0; at < width; at += 1) {
    set(6, at, at % 2 === 0)
    set(at, 6, at % 2 === 0)
  }
  for (const [x, y] of [[3, 3] as const, [last - 3, 3] as const, [3, last - 3] as const]) drawMark(x, y, 4, [2, 4])
  if (width > 21) drawMark(last - 6, last - 6, 2, [1])
  for (let bit = 0; bit < 15; bit += 1) {
    const isDark = ((FORMAT >> bit) & 1) === 1
    // Twice, each time around the marks' lines.
    set(8, bit < 6 ? bit : bit < 8 ? bit + 1 : last - 14 + bit, isDark)
    set(bit < 8 ? last - bit : bit === 8 ? 7 : 14 - bit, 8, isDark)
  }
  set(8, last - 7, true)

  const bits = codewords.flatMap((word) => [7, 6, 5, 4, 3, 2, 1, 0].map((bit) => (word >> bit) & 1))
  let next = 0
  let isUpwards = true
  // In pairs of columns from the right, up and down; the marks' line takes no part.
  for (let right = last; right > 0; right -= right === 8 ? 3 : 2) {
    for (let step = 0; step < width; step += 1) {
      const y = isUpwards ? last - step : step
      for (const x of [right, right - 1]) {
        if (rows[y]![x] !== undefined) continue
        rows[y]![x] = (bits[next] === 1) !== ((x + y) % 2 === 0)
        next += 1
      }
    }
    isUpwards = !isUpwards
  }
  return rows as boolean[][]
}
