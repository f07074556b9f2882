import { expect, test } from 'vitest'
import { fileDrag } from '../composer/file-drag.ts'
import { draw, soon } from '../test-page.tsx'
import { Images } from './images.tsx'

test('an image of the conversation is dragged as the file that it was', async () => {
  const attachment = { attachmentId: 'a', name: 'cat.png', mediaType: 'image/png', bytes: 1, width: 1, height: 1 }
  const { place } = draw(<Images content={[{ type: 'image', attachment }]} />)
  const dataTransfer = new DataTransfer()
  const drag = (type: string) =>
    place.querySelector('img')!.dispatchEvent(new DragEvent(type, { dataTransfer, bubbles: true }))
  drag('dragstart')
  await soon(() => expect(fileDrag.read(dataTransfer)?.name).toBe('cat.png'))
  drag('dragend')
  expect(fileDrag.read(dataTransfer)).toBeUndefined()
})
