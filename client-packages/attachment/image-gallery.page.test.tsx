/*
 * Checks how the images of a message are sized, laid out, loaded and opened, in a real browser.
 * Each test brings its own loader, which decides when an image arrives or fails, and `show`
 * returns a function that swaps the images while the loader and size options stay.
 */
import { flushSync } from 'react-dom'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { draw } from '../workspace/model/test-page.tsx'
import './index.ts'
import { ImageGallery } from './image-gallery.tsx'
import { type ImageDescriptor, type ImageLoader, messageImageLabels, singleFit } from './message-image.tsx'

// Full HD shrinks by 8 to 240 × 135, and small images keep their size. No expected box is longer
// than 4 to 1: 3000 × 100 gets 240 × 60 and is held at its left end, a tall one at its top.
test.each([
  [1920, 1080, 240, 135, 'center'],
  [1080, 1920, 135, 240, 'center'],
  [100, 50, 100, 50, 'center'],
  [4000, 4000, 240, 240, 'center'],
  [3000, 100, 240, 60, 'left center'],
  [100, 3000, 60, 240, 'center top'],
  [1000, 1, 4, 1, 'left center'],
])('%i × %i is shown as %i × %i', (width, height, fitWidth, fitHeight, objectPosition) => {
  expect(singleFit({ width, height })).toEqual({ width: fitWidth, height: fitHeight, objectPosition })
})

/**
 * A data URL loads without a network. The name hides the global `URL` in this module.
 */
const URL = 'data:image/gif;base64,R0lGODlhAQABAAAAACw='
/**
 * Has an attachment but no preview, so its picture has to come from the loader.
 */
const stored = (attachmentId: string): ImageDescriptor => ({
  attachment: { attachmentId, name: `${attachmentId}.png`, mediaType: 'image/png', width: 800, height: 400 },
})

function show(
  loadImage: ImageLoader,
  images: ImageDescriptor[],
  size: { compact?: boolean; thumbnail?: boolean } = {},
) {
  const element = (shown: ImageDescriptor[]) => (
    <ImageGallery
      images={shown}
      loadImage={loadImage}
      align="end"
      {...size}
      labels={messageImageLabels((key, values) => (values ? `${key} ${Object.values(values)}` : key))}
      fileDrag={{ start: () => undefined, end: () => undefined }}
      triggerProps={(target) => ({ 'data-menu': JSON.stringify(target?.value) }) as object}
    />
  )
  const again = draw(element(images))
  return (shown: ImageDescriptor[]) => flushSync(() => again(element(shown)))
}

const variants = () =>
  [...document.querySelectorAll<HTMLElement>('.kvrMessageImages > *')].map(({ dataset }) => dataset.variant)

test('one image is large, several are tiles, and a thumbnail stays one', () => {
  // Never settles, so the layout is checked without any loaded picture.
  const never: ImageLoader = () => new Promise(() => undefined)
  const again = show(never, [{ preview: { url: URL } }])
  expect(variants()).toEqual(['single'])
  expect(document.querySelector('.kvrMessageImage')!.getBoundingClientRect()).toMatchObject({ width: 240, height: 240 })
  // The same id twice must still give two tiles.
  again([stored('a'), stored('a')])
  expect(variants()).toEqual(['tile', 'tile'])
  again([])
  expect(document.querySelector('.kvrMessageImages')).toBeNull()
  // `compact` alone would make a tile, so this shows that `thumbnail` wins. The gallery above is
  // empty by now and adds no variants.
  show(never, [stored('a')], { compact: true, thumbnail: true })
  expect(variants()).toEqual(['thumbnail'])
})

test('an image that could not be loaded can be tried again, opens large and has a menu of its own', async () => {
  // Fails once and then succeeds, which makes the press on the failed image worth something.
  const load = vi.fn(async () => URL).mockRejectedValueOnce(new Error('away'))
  show(load, [stored('a')])
  await userEvent.click(page.getByRole('button', { name: 'image.loadFailed' }))
  await expect.element(page.getByRole('img', { name: 'a.png' })).toBeVisible()
  const frame = page.getByRole('button', { name: 'image.openOriginalLabel a.png' })
  await expect
    .element(frame)
    .toHaveAttribute('data-menu', JSON.stringify({ url: URL, name: 'a.png', mediaType: 'image/png' }))
  await userEvent.click(frame)
  await expect.element(page.getByRole('dialog', { name: 'image.preview' })).toBeVisible()
})

test('an image that comes late does not take the place of the next one', async () => {
  // Keeps the resolver of each load by id, so the test can finish them in any order.
  const ways = new Map<string, (url: string) => void>()
  const load: ImageLoader = ({ attachmentId }) => new Promise((resolve) => ways.set(attachmentId, resolve))
  // Answers at once for `known`, whose picture must therefore be there in the first render.
  load.peek = ({ attachmentId }) => (attachmentId === 'known' ? URL : undefined)
  const again = show(load, [stored('known')])
  expect(document.querySelector('.kvrMessageImages img')).not.toBeNull()
  again([stored('slow')])
  expect(document.querySelector('.kvrMessageImages img')).toBeNull()
  // Works only if `load` was called for `known` even though `peek` had an answer.
  ways.get('known')!('late')
  // Lets the promise callbacks run first; otherwise the next check would pass too early.
  await new Promise((resolve) => setTimeout(resolve))
  expect(document.querySelector('.kvrMessageImages img')).toBeNull()
  ways.get('slow')!(URL)
  await expect.poll(() => document.querySelector('.kvrMessageImages img')?.getAttribute('src')).toBe(URL)
})
