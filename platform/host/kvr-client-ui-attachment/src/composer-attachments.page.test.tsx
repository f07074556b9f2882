/*
 * Renders `ComposerAttachments` in a real page and sends it drag events, as the browser would for
 * files, for text and for an image of the page. What counts is whether the event was prevented,
 * whether the notice is shown and which files reach `add`. The steps build on each other: `add` is
 * never reset, so later checks include the earlier calls.
 */
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createFileDrag } from '../../kvr-client-ui-conversation/src/file-drag.ts'
import { ComposerAttachments } from './composer-attachments.tsx'

/**
 * Shared by the component and the drags below, since a drag started in one instance has to be read
 * from the same one.
 */
const fileDrag = createFileDrag()

test('a file dropped anywhere is added or refused, and never opens in place of the page', async () => {
  const place = document.body.appendChild(document.createElement('div'))
  const root = createRoot(place)
  const add = vi.fn()
  const show = (canAcceptDrop: boolean) =>
    flushSync(() =>
      root.render(
        <ComposerAttachments
          {...({ t: (key: string) => key } as Parameters<typeof ComposerAttachments>[0])}
          attachments={[]}
          uploads={new Map()}
          canAcceptDrop={canAcceptDrop}
          onAddFiles={add}
          readFileDrag={fileDrag.read}
        />,
      ),
    )
  onTestFinished(() => {
    root.unmount()
    place.remove()
  })
  const file = (data: DataTransfer) => {
    data.items.add(new File(['x'], 'a.png'))
  }
  // Returns whether the component took the event. It must bubble to reach the listeners on the
  // window, and be cancelable for `defaultPrevented` to become true.
  const drag = (type: string, fill: (data: DataTransfer) => void = file, target: Element = document.body) => {
    const dataTransfer = new DataTransfer()
    fill(dataTransfer)
    const event = new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true })
    flushSync(() => target.dispatchEvent(event))
    return event.defaultPrevented
  }

  show(true)
  expect(drag('dragover')).toBe(true)
  expect(document.querySelector('.kvr-drop')).not.toBeNull()
  expect(drag('drop')).toBe(true)
  expect(document.querySelector('.kvr-drop')).toBeNull()
  expect(add.mock.calls.map(([files]) => files.map((file: File) => file.name))).toEqual([['a.png']])

  show(false)
  // A refused file is prevented as well; otherwise the browser would open it in place of the page.
  expect(drag('dragover')).toBe(true)
  expect(document.querySelector('.kvr-drop')?.textContent).toBe('attachment.dropBlocked')
  expect(drag('drop')).toBe(true)
  expect(document.querySelector('.kvr-drop')).toBeNull()
  expect(add).toHaveBeenCalledOnce()
  // Text that is dragged within the page is no business of this.
  expect(drag('dragover', (data) => data.setData('text/plain', 'x'))).toBe(false)

  // An image of the page is added where it is dropped on the composer, and nowhere else.
  show(true)
  const card = place.appendChild(document.createElement('div'))
  // Gives the element the attribute by which the component recognizes the composer.
  card.dataset.composerCard = ''
  const image = (data: DataTransfer) =>
    fileDrag.actions.start(data, { url: 'data:image/png;base64,eA==', name: 'b.png' })
  // The same drag is left alone over the body and taken over the card. Neither shows the notice,
  // which is for files from outside.
  expect(drag('dragover', image)).toBe(false)
  expect(drag('dragover', image, card)).toBe(true)
  expect(document.querySelector('.kvr-drop')).toBeNull()
  // The drop is repeated until the image can be read as a file; before that `add` may get an empty
  // list, hence the `?.`. The dropped data does not contain the name, so 'b.png' can only come
  // from `fileDrag`.
  await vi.waitFor(() => {
    drag('drop', (data) => data.setData('application/x-kvr-file', ''), card)
    expect(add.mock.lastCall![0][0]?.name).toBe('b.png')
  })
})
