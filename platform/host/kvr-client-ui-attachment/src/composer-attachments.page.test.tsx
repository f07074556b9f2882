import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { expect, onTestFinished, test, vi } from 'vitest'
import { ComposerAttachments } from './composer-attachments.tsx'

test('a file dropped anywhere is added or refused, and never opens in place of the page', () => {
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
  const drag = (type: string, fill: (data: DataTransfer) => void = file) => {
    const dataTransfer = new DataTransfer()
    fill(dataTransfer)
    const event = new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true })
    flushSync(() => document.body.dispatchEvent(event))
    return event.defaultPrevented
  }

  show(true)
  expect(drag('dragover')).toBe(true)
  expect(document.querySelector('.kvr-drop')).not.toBeNull()
  expect(drag('drop')).toBe(true)
  expect(document.querySelector('.kvr-drop')).toBeNull()
  expect(add.mock.calls.map(([files]) => files.map((file: File) => file.name))).toEqual([['a.png']])

  show(false)
  expect([drag('dragover'), drag('drop')]).toEqual([true, true])
  expect(document.querySelector('.kvr-drop')).toBeNull()
  expect(add).toHaveBeenCalledOnce()
  // Text that is dragged within the page is no business of this.
  expect(drag('dragover', (data) => data.setData('text/plain', 'x'))).toBe(false)
})
