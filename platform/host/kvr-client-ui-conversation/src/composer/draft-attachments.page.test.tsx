import { expect, onTestFinished, test, vi } from 'vitest'
import { admitFiles, DraftAttachments } from './draft-attachments.ts'
import { fittingImage } from './fitting-image.ts'

/**
 * The size is only claimed, so a file of 1000 MB costs no memory. Its one byte can't be decoded as
 * an image.
 */
const image = (name: string, { type = 'image/png', size = 1 } = {}) =>
  Object.defineProperty(new File(['x'], name, { type }), 'size', { value: size })

test('the host has an image, refuses it, or can be tried again; one that is taken out is no longer sent', async () => {
  const stored = { mediaType: 'image/png', bytes: 1, width: 1, height: 1 }
  const ways: AbortSignal[] = []
  // Runs up to its first await within `add`, so the signals lie in the order of adding, with that
  // of slow.png at index 3. For late.png the count is 3 at first, which throws, and 5 on the
  // retry, which succeeds.
  const images = new DraftAttachments(async ({ file: { name } }, _sessionId, signal) => {
    ways.push(signal)
    if (name === 'wrong.png') return { message: 'too many pixels' }
    if (name === 'late.png' && ways.length < 4) throw new Error('the host is away')
    // Never settles, so this upload is still under way when it is dropped.
    if (name === 'slow.png') await new Promise(() => {})
    return { attachmentId: name, ...stored }
  })
  const [good, wrong, late, slow] = ['good.png', 'wrong.png', 'late.png', 'slow.png'].map(
    (name) => images.add(image(name), 'a').id,
  ) as [string, string, string, string]
  const states = () => [good, wrong, late].map((id) => images.uploads.getSnapshot().get(id))
  await vi.waitFor(() =>
    expect(states()).toEqual([
      { status: 'ready' },
      { status: 'failed', reason: 'too many pixels' },
      { status: 'failed' },
    ]),
  )
  images.retry(late)
  await vi.waitFor(() => expect(images.stored([good, late])).toHaveLength(2))
  images.drop(slow)
  expect(ways[3]!.aborted).toBe(true)
  expect(images.resolve([slow, good]).map(({ id }) => id)).toEqual([good])
})

test('what a message cannot carry is refused by kind and size, before anything is read', () => {
  const present = { id: 'a', kind: 'image', previewUrl: '' } as const
  // One image is there already and takes a place: of twelve more, nine are admitted.
  const refused = (...files: File[]) => admitFiles(files, [{ ...present, file: image('old.png') }])
  const film = image('film.mp4', { type: 'video/mp4', size: 1000 * 1024 * 1024 })
  // The limit of size is for images alone, so the film passes.
  expect(refused(image('a.png'), film)).toEqual({ admitted: [expect.objectContaining({ name: 'a.png' }), film] })
  // A refused file doesn't stop those behind it.
  expect(refused(image('huge.png', { size: 1000 * 1024 * 1024 }), image('b.png'))).toMatchObject({
    admitted: [{ name: 'b.png' }],
    refusal: { key: 'attachment.tooLarge', values: { name: 'huge.png', max: '100 MB' } },
  })
  expect(refused(image('none.png', { size: 0 })).refusal).toEqual({
    key: 'attachment.empty',
    values: { name: 'none.png' },
  })
  expect(refused(...Array.from({ length: 12 }, () => image('d.png')))).toMatchObject({
    admitted: { length: 9 },
    refusal: { key: 'attachment.tooMany' },
  })
  expect(refused(...Array.from({ length: 101 }, () => film))).toMatchObject({
    admitted: { length: 100 },
    refusal: { key: 'attachment.tooManyFiles' },
  })
})

async function draw(width: number, height: number, type: string): Promise<File> {
  const canvas = new OffscreenCanvas(width, height)
  canvas.getContext('2d')!.fillRect(0, 0, width / 2, height)
  return new File([await canvas.convertToBlob({ type })], 'image', { type })
}

test('a photograph is sent as large as models look at it, and a small image as it is', async () => {
  const small = await draw(300, 200, 'image/png')
  expect(await fittingImage(small)).toBe(small)
  // The zeros behind the picture make the file heavy, while a decoder stops at the picture's end.
  const bulky = new File([await draw(4000, 3000, 'image/jpeg'), new Uint8Array(12 * 1024 * 1024)], 'photo.jpg')
  // The longer side becomes 3000 and the other keeps the proportion: 4000 by 3000 is scaled by
  // 0.75 to 3000 by 2250.
  for (const [file, sides] of [
    [bulky, [3000, 2250]],
    [await draw(700, 7000, 'image/png'), [300, 3000]],
  ] as const) {
    const fitting = await fittingImage(file)
    const { width, height } = await createImageBitmap(fitting)
    expect([fitting.type, width, height]).toEqual(['image/jpeg', ...sides])
    expect(fitting.size).toBeLessThan(2 * 1024 * 1024)
  }
})

test('photographs that come together are opened one after the other, also behind a file that is none', async () => {
  const photograph = await draw(4, 4, 'image/png')
  const open = vi.spyOn(window, 'createImageBitmap')
  const close = vi.spyOn(ImageBitmap.prototype, 'close')
  onTestFinished(() => void vi.restoreAllMocks())
  const fitted = await Promise.allSettled([photograph, image('none.png'), photograph].map(fittingImage))
  expect(fitted.map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled'])
  // The order of calls is counted across all mocks, so this shows that the second opening waited
  // until the first bitmap was closed.
  expect(open.mock.invocationCallOrder[1]).toBeGreaterThan(close.mock.invocationCallOrder[0]!)
})
