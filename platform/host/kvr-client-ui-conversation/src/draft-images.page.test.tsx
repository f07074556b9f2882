import { expect, test, vi } from 'vitest'
import { createDraftImages } from './draft-images.ts'

const image = (name: string, type = 'image/png') => new File(['x'], name, { type })

test('images are sent only once the host has all of them, and the rest can be tried again or taken out', async () => {
  const answers: Record<string, () => Promise<{ attachmentId: string } | { message: string }>> = {
    'good.png': async () => ({ attachmentId: 'A' }),
    'wrong.png': async () => ({ message: 'too large' }),
    'late.png': vi.fn(async () => ({ attachmentId: 'B' })).mockRejectedValueOnce(new Error('the host is away')),
  }
  const images = createDraftImages((file) => answers[file.name]!())
  const states = () => {
    const { attachments, uploads } = images.getSnapshot()
    return attachments.map(({ id, file }) => [file.name, uploads.get(id)?.status, uploads.get(id)?.reason])
  }
  const idOf = (name: string) => images.getSnapshot().attachments.find(({ file }) => file.name === name)!.id

  expect(images.add([image('good.png'), image('notes.txt', 'text/plain'), image('wrong.png'), image('late.png')])).toBe(
    false,
  )
  expect(images.sendable()).toBeUndefined()
  await vi.waitFor(() =>
    expect(states()).toEqual([
      ['good.png', 'ready', undefined],
      ['wrong.png', 'failed', 'too large'],
      ['late.png', 'failed', undefined],
    ]),
  )
  images.remove(idOf('wrong.png'))
  images.retry(idOf('late.png'))
  await vi.waitFor(() => expect(images.sendable()).toEqual(['A', 'B']))

  expect(images.add(Array.from({ length: 9 }, () => image('good.png')))).toBe(false)
  expect(states()).toHaveLength(10)
  images.clear()
  expect(images.sendable()).toEqual([])
})
