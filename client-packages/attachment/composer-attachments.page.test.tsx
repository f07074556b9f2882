/*
 * Exercises the composer's attachments in a real browser with handmade drag and wheel events.
 * `show` renders the component with spies as its callbacks, and `drag` sends one event and returns
 * it, so that a test can look at the overlay, the spies and `defaultPrevented`. Rendering is
 * flushed synchronously in both, which is why most checks follow without waiting.
 */
import type { Translate } from '@kestrove-ai/kvr-client'
import { flushSync } from 'react-dom'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { draw } from '../workspace/model/test-page.tsx'
import './index.ts'
import { ComposerAttachments, type ComposerAttachmentsProps } from './composer-attachments.tsx'

/**
 * Answers with the key and its values, such as `attachment.dropDesc 3`, so expectations name keys
 * instead of sentences.
 */
const t: Translate = (key, values) => (values ? `${key} ${Object.values(values)}` : key)

/**
 * `again` starts from the defaults, not from the props of the previous render: whatever should
 * stay must be passed again. The spies remain the same.
 */
function show(first: Partial<ComposerAttachmentsProps> = {}) {
  const owner = { onAddFiles: vi.fn(), onRemoveAttachment: vi.fn(), onRetryFile: vi.fn() }
  const element = (props: Partial<ComposerAttachmentsProps>) => (
    <ComposerAttachments
      {...({ t } as ComposerAttachmentsProps)}
      attachments={[]}
      uploads={new Map()}
      canAcceptDrop
      uploadFailureText={(reason) => `refused: ${reason}`}
      readFileDrag={() => new File(['x'], 'of the page.png')}
      {...owner}
      {...props}
    />
  )
  const again = draw(element(first))
  return { ...owner, again: (props: Partial<ComposerAttachmentsProps>) => flushSync(() => again(element(props))) }
}

/**
 * `kind` adds a data type to the drag, and only its presence in `types` counts. Pass no names for
 * a drag without files.
 */
function drag(type: string, target: Element = document.body, names: string[] = ['a.txt'], kind = '') {
  const dataTransfer = new DataTransfer()
  for (const name of names) dataTransfer.items.add(new File(['x'], name))
  if (kind) dataTransfer.setData(kind, '')
  // The browser keeps it only in a drag of its own.
  Object.defineProperty(dataTransfer, 'dropEffect', { value: 'none', writable: true })
  // The listeners sit on the document, so the event has to bubble; without `cancelable`,
  // `defaultPrevented` would stay false. The point 9, 9 lies inside the window, so no leave looks
  // like leaving it.
  const event = new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true, clientX: 9, clientY: 9 })
  flushSync(() => target.dispatchEvent(event))
  return event
}

/**
 * Undefined without an overlay. Title and description run together, as `textContent` puts nothing
 * between elements.
 */
const overlay = () => document.querySelector('.kvrDropOverlay')?.textContent
const place = () => {
  const element = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => element.remove())
  return element
}

test('files dropped anywhere are added or refused, and never open in place of the page', () => {
  const { onAddFiles, again } = show({ dropLimits: { count: 3 } })
  drag('dragenter')
  expect(overlay()).toBe('attachment.dropTitleattachment.dropDesc 3')
  expect(drag('drop', document.body, ['a.txt', 'b.txt']).defaultPrevented).toBe(true)
  expect(overlay()).toBeUndefined()
  expect(onAddFiles.mock.lastCall![0].map(({ name }: File) => name)).toEqual(['a.txt', 'b.txt'])

  // The limits are passed again but must not show: a refusal has a title alone.
  again({ canAcceptDrop: false, dropLimits: { count: 3 } })
  drag('dragenter')
  expect(overlay()).toBe('attachment.dropBlocked')
  expect(drag('drop').defaultPrevented).toBe(true)
  // The refused drop was prevented, so the browser does not open the file, yet it added nothing to
  // the one earlier call.
  expect(onAddFiles).toHaveBeenCalledOnce()
  // Text that is dragged is no business of this.
  expect(drag('dragover', document.body, [], 'text/plain').defaultPrevented).toBe(false)
})

test('the sign of a drag goes with the drag, also where elements vanish or others take the files', () => {
  const { onAddFiles } = show()
  const outer = place()
  const inner = document.createElement('i')
  outer.append(inner)
  drag('dragenter', outer)
  // Browsers enter the inner element before they leave the outer one. The overlay must survive
  // that leave, since `inner` is still entered.
  drag('dragenter', inner)
  drag('dragleave', outer)
  expect(overlay()).toBeDefined()
  // `inner` gets no leave of its own. The next leave finds it disconnected and forgets it, which
  // empties the set and ends the drag.
  inner.remove()
  drag('dragenter', outer)
  drag('dragleave', outer)
  expect(overlay()).toBeUndefined()

  const dialog = place()
  // Runs before the listener on the document, which then finds the event already prevented and
  // hides the overlay.
  dialog.addEventListener('dragover', (event) => {
    event.preventDefault()
  })
  // The document never hears of this drop. The overlay can only go through the capturing listener
  // on the window.
  dialog.addEventListener('drop', (event) => {
    event.preventDefault()
    event.stopPropagation()
  })
  drag('dragenter', dialog)
  drag('dragover', dialog)
  expect(overlay()).toBeUndefined()
  // Back outside the dialog nobody has taken the event, so the overlay returns without another
  // `dragenter`.
  drag('dragover')
  expect(overlay()).toBeDefined()
  drag('drop', dialog)
  expect(overlay()).toBeUndefined()
  // A program that dies while something is dragged out of it says nothing more.
  drag('dragenter')
  flushSync(() => document.body.dispatchEvent(new PointerEvent('pointermove', { bubbles: true })))
  expect(overlay()).toBeUndefined()
  expect(onAddFiles).not.toHaveBeenCalled()
})

test('a composer that refuses files leaves the word to the dialog that takes them', () => {
  show({ canAcceptDrop: false })
  const dialog = place()
  dialog.addEventListener('dragover', (event) => {
    event.preventDefault()
    event.dataTransfer!.dropEffect = 'copy'
  })
  // The dialog has already set `copy` when the event reaches the document, and a refusing composer
  // must leave that alone.
  const effects = [dialog, document.body].map((target) => drag('dragover', target).dataTransfer!.dropEffect)
  expect(effects).toEqual(['copy', 'none'])
})

test('an image of the page is added where it is dropped on the composer, and nowhere else', () => {
  const { onAddFiles } = show()
  const card = place()
  // Sets the attribute `data-composer-card`, by which the drop code recognises the composer.
  card.dataset.composerCard = ''
  const names: string[] = []
  const kind = 'application/x-kvr-file'
  // Outside the card a drag from the page is ignored altogether, so its default is left to happen.
  expect(drag('drop', document.body, names, kind).defaultPrevented).toBe(false)
  drag('dragenter', card, names, kind)
  expect(overlay()).toBeUndefined()
  // The name expected below is that of the file from `readFileDrag`: the drag itself carries none.
  drag('drop', card, names, kind)
  expect(onAddFiles.mock.calls.map(([[file]]) => file.name)).toEqual(['of the page.png'])
})

/**
 * An own `size` hides the getter of `File`, so no bytes of that length are needed.
 */
const sized = (name: string, size: number) => Object.defineProperty(new File([], name), 'size', { value: size })

test('each attachment tells how far it is, and what can be done about it', async () => {
  // One name for each case: an extension cut to eight letters, no extension, a known progress, a
  // failure, a refusal with its reason, and `new.txt` without a record, which counts as uploading.
  const documents = ['Plan.markdowns', 'README', 'late.txt', 'lost.txt', 'full.txt', 'new.txt'].map((name) => ({
    id: name,
    kind: 'file',
    file: sized(name, 2048),
  }))
  // `good.png` has no record either, but an image without one counts as ready.
  const images = ['good.png', 'wrong.png', 'away.png'].map((name) => ({
    id: name,
    kind: 'image',
    file: sized(name, 1),
    // As high as a picture of a whole page.
    previewUrl: `data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg' width='10' height='90'/>`,
  }))
  const attachments = [...documents, ...images]
  const uploads = new Map([
    ['Plan.markdowns', { status: 'ready' }],
    ['README', { status: 'ready' }],
    ['late.txt', { status: 'uploading', loaded: 1, total: 4 }],
    ['lost.txt', { status: 'failed' }],
    ['full.txt', { status: 'failed', reason: 'full disk' }],
    ['wrong.png', { status: 'failed', reason: 'too many pixels' }],
    ['away.png', { status: 'failed' }],
  ])
  const { onRetryFile, onRemoveAttachment, again } = show({ attachments, uploads })
  expect([...document.querySelectorAll('.kvrFileCard small')].map(({ textContent }) => textContent)).toEqual([
    'MARKDOWN 2 KB',
    '2 KB',
    'file.uploading',
    'file.uploadFailed',
    'refused: full disk',
    'file.uploading',
  ])
  const bars = [...document.querySelectorAll<HTMLElement>('.kvrAttachment_progress > span')]
  // `late.txt` has 1 of 4 and so 25%; `new.txt` has no known progress and gets no width.
  expect(bars.map(({ style }) => style.width)).toEqual(['25%', ''])

  // The boxes are measured next, so the pictures must have their real size by then.
  await Promise.all(Array.from(document.images, (image) => image.decode()))
  const failed = document.querySelectorAll('.kvrImageThumbnail[data-state=error]')
  const signs = Array.from(failed, (image) =>
    [image, image.querySelector('svg')!].map((e) => e.getBoundingClientRect()),
  )
  for (const [image, sign] of signs) expect(sign!.bottom).toBeLessThan(image!.bottom)

  // The match is exact because `good.png` is also part of the label of its remove button.
  const press = (name: string) => userEvent.click(page.getByRole('button', { name, exact: true }))
  await press('file.retry lost.txt')
  await press('file.retry away.png')
  // A refused image offers its reason in place of a retry, so this press must not reach
  // `onRetryFile`.
  await press('refused: too many pixels')
  await expect.element(page.getByRole('tooltip')).toHaveTextContent('refused: too many pixels')
  expect(onRetryFile.mock.calls).toEqual([['lost.txt'], ['away.png']])
  await press('image.remove wrong.png')
  expect(onRemoveAttachment).toHaveBeenCalledExactlyOnceWith('wrong.png')

  await press('good.png')
  await expect.element(page.getByRole('dialog')).toBeVisible()
  // The previewed image is no longer among the attachments, which has to close its dialog.
  again({ attachments: documents, uploads })
  expect(document.querySelector('[role=dialog]')).toBeNull()
})

test('many attachments stand in one row, which a wheel moves and the newest one ends', async () => {
  const many = Array.from({ length: 9 }, (_, index) => ({ id: `${index}`, kind: 'file', file: new File([], 'a') }))
  const { again } = show({ attachments: many.slice(1) })
  const rail = document.querySelector('ul')!
  // Answers how far one wheel event moved the row. That can be read at once, since the handler
  // scrolls without animation.
  const move = (init: WheelEventInit) => {
    const before = rail.scrollLeft
    rail.dispatchEvent(new WheelEvent('wheel', { cancelable: true, ...init }))
    return rail.scrollLeft - before
  }
  expect(rail.scrollLeft).toBe(0)
  expect(move({ deltaY: 3, deltaMode: WheelEvent.DOM_DELTA_LINE })).toBe(48)
  expect(move({ deltaY: 200 })).toBe(60)
  expect(move({ deltaX: -8, deltaY: 1 })).toBe(-8)
  // The handler leaves purely sideways movement to the browser, and an event made by a script
  // scrolls nothing by itself.
  expect(move({ deltaX: 5 })).toBe(0)

  // Goes from eight to nine. The rail looks only at the count when it jumps to the end.
  again({ attachments: many })
  const end = rail.scrollWidth - rail.clientWidth
  expect(rail.scrollLeft).toBe(end)
  await expect.element(page.getByRole('button', { name: 'attachment.scrollRight' })).not.toBeInTheDocument()
  await userEvent.click(page.getByRole('button', { name: 'attachment.scrollLeft' }))
  // The button may scroll smoothly, so the position is polled.
  await expect.poll(() => rail.scrollLeft).toBeLessThan(end - 200)
})
