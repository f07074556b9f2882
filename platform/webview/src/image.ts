import { readFileSync } from 'node:fs'
import type { Image, Rectangle } from './contract.ts'
import { decodePng, encodePng, sizeOfPng } from './png.ts'

interface Size {
  width: number
  height: number
}

/** Empty when the file is missing or no PNG. */
export function imageFromFile(file: string): Image {
  try {
    return imageFromPng(readFileSync(file))
  } catch {
    return new BitmapImage({ width: 0, height: 0 }, () => Buffer.alloc(0))
  }
}

export function imageFromPng(bytes: Buffer): Image {
  return new BitmapImage(sizeOfPng(bytes), () => decodePng(bytes))
}

/** Pixels as `Image.bitmap` gives them. */
export function imageFromBitmap(pixels: Buffer, { width, height }: Size): Image {
  if (pixels.length !== width * height * 4) throw new Error('The bitmap does not have four bytes for every pixel')
  const copy = Buffer.from(pixels)
  return new BitmapImage({ width, height }, () => copy)
}

/** What lies in an area of the picture, which has `scale` pixels for each of the area's. */
export function partOf(image: Image, { x, y, width, height }: Rectangle, scale: number): Image {
  const within = (place: number, end: number) => Math.max(0, Math.min(end, Math.round(place * scale)))
  const [left, right] = [x, x + width].map((place) => within(place, image.size.width)) as [number, number]
  const [top, bottom] = [y, y + height].map((place) => within(place, image.size.height)) as [number, number]
  if (left === right || top === bottom) return new BitmapImage({ width: 0, height: 0 }, () => Buffer.alloc(0))
  return new BitmapImage({ width: right - left, height: bottom - top }, () => {
    const pixels = image.bitmap()
    const starts = Array.from({ length: bottom - top }, (_, row) => ((top + row) * image.size.width + left) * 4)
    return Buffer.concat(starts.map((start) => pixels.subarray(start, start + (right - left) * 4)))
  })
}

class BitmapImage implements Image {
  readonly size: Size
  /** Decoding takes long enough to wait until someone needs the pixels. */
  readonly #read: () => Buffer
  readonly #denser: Image[] = []
  #pixels: Buffer | undefined

  constructor(size: Size, read: () => Buffer) {
    this.size = size
    this.#read = read
  }

  get isEmpty(): boolean {
    return this.size.width === 0
  }

  addRepresentation(_scale: number, image: Image) {
    this.#denser.push(image)
  }

  bitmap(): Buffer {
    this.#pixels ??= this.#read()
    return Buffer.from(this.#pixels)
  }

  /** From the representation that has just enough pixels. */
  resize(wanted: Size): Image {
    const size = { width: Math.max(1, Math.round(wanted.width)), height: Math.max(1, Math.round(wanted.height)) }
    if (this.isEmpty) return this
    const sharper = this.#denser
      .filter((image) => image.size.width >= size.width)
      .sort((one, other) => one.size.width - other.size.width)[0]
    if (sharper && this.size.width < size.width) return sharper.resize(size)
    return new BitmapImage(size, () => scaled(this.bitmap(), this.size, size))
  }

  png(): Buffer {
    return this.isEmpty ? Buffer.alloc(0) : encodePng(this.bitmap(), this.size)
  }
}

/** Every new pixel is the mean of what it covers, weighed by opacity: first along the rows, then down the columns. */
function scaled(source: Buffer, from: Size, to: Size): Buffer {
  const weighed = new Float32Array(source.length)
  for (let at = 0; at < source.length; at += 4) {
    const opacity = source[at + 3]!
    for (let part = 0; part < 3; part += 1) weighed[at + part] = source[at + part]! * opacity
    weighed[at + 3] = opacity
  }
  const narrow = squeezed(weighed, { count: from.width, step: 4 }, to.width, {
    count: from.height,
    step: from.width * 4,
  })
  const small = squeezed(narrow, { count: from.height, step: to.width * 4 }, to.height, { count: to.width, step: 4 })
  const target = Buffer.alloc(to.width * to.height * 4)
  for (let at = 0; at < target.length; at += 4) {
    const opacity = small[at + 3]!
    for (let part = 0; part < 3; part += 1) target[at + part] = opacity ? Math.round(small[at + part]! / opacity) : 0
    target[at + 3] = Math.round(opacity)
  }
  return target
}

interface Axis {
  count: number
  /** From one pixel to the next. */
  step: number
}

/** Means along one axis, for every line of the other. The result keeps the order of rows and columns. */
function squeezed(source: Float32Array, along: Axis, length: number, across: Axis): Float32Array {
  const target = new Float32Array(length * across.count * 4)
  const rowsFirst = along.step < across.step
  const ratio = along.count / length
  for (let index = 0; index < length; index += 1) {
    const start = index * ratio
    const end = Math.min(along.count, start + ratio)
    for (let covered = Math.floor(start); covered < end; covered += 1) {
      const share = (Math.min(covered + 1, end) - Math.max(covered, start)) / ratio
      for (let line = 0; line < across.count; line += 1) {
        const from = covered * along.step + line * across.step
        const to = (rowsFirst ? line * length + index : index * across.count + line) * 4
        for (let part = 0; part < 4; part += 1) target[to + part]! += source[from + part]! * share
      }
    }
  }
  return target
}
