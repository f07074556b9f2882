/*
 * Checks that pictures keep their pixels through decoding and encoding, and that resizing blends
 * them as it should. Small PNGs go through `imageFromPng` and back through `png()`; bitmaps of a
 * few pixels are resized and held against the expected result.
 */
import { expect, test } from 'vitest'
import { imageFromBitmap, imageFromFile, imageFromPng } from './image.ts'

/**
 * Four bytes make a pixel, in the order blue, green, red, opacity.
 */
const RED = [0, 0, 255, 255]
const BLUE = [255, 0, 0, 255]

/** Red, green, blue and opacity by place, as the first picture below was made. */
const madeOf = (x: number, y: number) => [(x * y * 37) % 256, y * 50, x * 90, 255 - x * y * 20]

test.each([
  {
    kind: 'true colour, its five rows each stored by another rule',
    png: 'iVBORw0KGgoAAAANSUhEUgAAAAMAAAAFCAYAAACAcVaiAAAAPUlEQVR42mNgYGD4HwXEW4CYkcEIxFF9A8JMQA4Dg5HqGwYjrxvMDCkMDbqSXjd0JWPPsYBlgEoYGLxuAAA7sxEIcDoagQAAAABJRU5ErkJggg==',
    pixels: [0, 1, 2, 3, 4].flatMap((y) => [0, 1, 2].flatMap((x) => madeOf(x, y))),
  },
  {
    kind: 'a palette of two bits, one colour half transparent',
    png: 'iVBORw0KGgoAAAANSUhEUgAAAAMAAAABAgMAAABmjvwnAAAACVBMVEX/AAAA/wAAAP8tSs2KAAAAAnRSTlP/gAgPs2oAAAAKSURBVHjaY5AAAAAaABmAAI67AAAAAElFTkSuQmCC',
    pixels: [...RED, 0, 255, 0, 128, ...BLUE],
  },
  {
    kind: 'black and white in single bits',
    png: 'iVBORw0KGgoAAAANSUhEUgAAAAMAAAABAQAAAAAzmykZAAAACklEQVR42mNYAAAAogChcQXLQQAAAABJRU5ErkJggg==',
    pixels: [255, 255, 255, 255, 0, 0, 0, 255, 255, 255, 255, 255],
  },
])('reads and writes $kind', ({ png, pixels }) => {
  const image = imageFromPng(Buffer.from(png, 'base64'))
  expect([...image.bitmap()]).toEqual(pixels)
  // Compares pixels and not files, so the encoder may store them in another form than the one it
  // was given.
  expect([...imageFromPng(image.png()).bitmap()]).toEqual(pixels)
})

test('a file that is missing gives an empty image', () => {
  expect(imageFromFile('/nowhere.png')).toMatchObject({ isEmpty: true, size: { width: 0, height: 0 } })
})

// Halving both sides makes each new pixel the mean of a block of two by two. In the last case the
// opacities 255 and 0 average 127.5, which rounds to 128, while the red stays at 255 because
// colours are weighed by opacity.
test.each([
  { from: [4, 2], pixels: [RED, RED, BLUE, BLUE, RED, RED, BLUE, BLUE], to: [2, 1], result: [RED, BLUE] },
  { from: [1, 4], pixels: [RED, RED, BLUE, BLUE], to: [1, 2], result: [RED, BLUE] },
  { from: [2, 1], pixels: [RED, BLUE], to: [4, 1], result: [RED, RED, BLUE, BLUE] },
  // What can't be seen has no colour to give.
  { from: [2, 1], pixels: [RED, [255, 0, 0, 0]], to: [1, 1], result: [[0, 0, 255, 128]] },
])('resizes $from to $to', ({ from, pixels, to, result }) => {
  const image = imageFromBitmap(Buffer.from(pixels.flat()), { width: from[0]!, height: from[1]! })
  expect([...image.resize({ width: to[0]!, height: to[1]! }).bitmap()]).toEqual(result.flat())
})
