import { readFileSync } from 'node:fs'
import type { Image } from './contract.ts'
import { decodePng, encodePng } from './png.ts'

interface Size {
  width: number
  height: number
}

/** Empty when the file is missing or no PNG. */
export function imageFromFile(file: string): Image {
  try {
    return imageFromPng(readFileSync(file))
  } catch {
    return new BitmapImage(Buffer.alloc(0), { width: 0, height: 0 })
  }
}

export function imageFromPng(bytes: Buffer): Image {
  const { pixels, width, height } = decodePng(bytes)
  return new BitmapImage(pixels, { width, height })
}

/** Pixels as `Image.bitmap` gives them. */
export function imageFromBitmap(pixels: Buffer, { width, height }: Size): Image {
  if (pixels.length !== width * height * 4) throw new Error('The bitmap does not have four bytes for every pixel')
  return new BitmapImage(Buffer.from(pixels), { width, height })
}

class BitmapImage implements Image {
  readonly size: Size
  readonly #pixels: Buffer
  readonly #denser: { scale: number; image: Image }[] = []

  constructor(pixels: Buffer, size: Size) {
    this.#pixels = pixels
    this.size = size
  }

  get isEmpty(): boolean {
    return this.#pixels.length === 0
  }

  addRepresentation(scale: number, image: Image) {
    this.#denser.push({ scale, image })
  }

  bitmap(): Buffer {
    return Buffer.from(this.#pixels)
  }

  /** From the representation that has just enough pixels. */
  resize(wanted: Size): Image {
    const width = Math.max(1, Math.round(wanted.width))
    const height = Math.max(1, Math.round(wanted.height))
    if (this.isEmpty) return this
    const fitting = this.#denser
      .map(({ image }) => image)
      .filter(({ size }) => size.width >= width)
      .sort((one, other) => one.size.width - other.size.width)[0]
    if (fitting && this.size.width < width) return fitting.resize({ width, height })
    return new BitmapImage(scaled(this.#pixels, this.size, { width, height }), { width, height })
  }

  png(): Buffer {
    return this.isEmpty ? Buffer.alloc(0) : encodePng(this.#pixels, this.size)
  }
}

/** Every new pixel is the mean of the old ones below it, weighed by area and opacity. */
function scaled(source: Buffer, from: Size, to: Size): Buffer {
  const target = Buffer.alloc(to.width * to.height * 4)
  const columns = spans(from.width, to.width)
  const rows = spans(from.height, to.height)
  for (const [y, row] of rows.entries())
    for (const [x, column] of columns.entries()) {
      const sums = [0, 0, 0, 0]
      let area = 0
      for (const [sourceY, high] of row)
        for (const [sourceX, wide] of column) {
          const at = (sourceY * from.width + sourceX) * 4
          const weight = high * wide
          const opacity = source[at + 3]! * weight
          for (let part = 0; part < 3; part += 1) sums[part]! += source[at + part]! * opacity
          sums[3]! += opacity
          area += weight
        }
      const at = (y * to.width + x) * 4
      for (let part = 0; part < 3; part += 1) target[at + part] = sums[3] ? Math.round(sums[part]! / sums[3]) : 0
      target[at + 3] = Math.round(sums[3]! / area)
    }
  return target
}

/** For each new pixel along one side, the old pixels that it covers and how much of each. */
function spans(from: number, to: number): [position: number, share: number][][] {
  return Array.from({ length: to }, (_, index) => {
    const start = (index * from) / to
    const end = Math.max(((index + 1) * from) / to, start + 1e-6)
    const covered: [number, number][] = []
    for (let at = Math.floor(start); at < end && at < from; at += 1)
      covered.push([at, Math.min(at + 1, end) - Math.max(at, start)])
    return covered
  })
}
