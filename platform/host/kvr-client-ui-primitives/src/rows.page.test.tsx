/*
 * Checks the package's helpers and components in a real browser page. Tables of inputs and
 * expected results cover the pure functions. The component tests draw through `draw`, which
 * renders synchronously, so the list and drag tests can read the page right after a render or a
 * dispatched event. The hover test moves a real pointer and waits for the cards to come and go.
 */
import type { ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { expect, onTestFinished, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { AnimatedList, fileExtension, fileSizeText, HoverCard, HoverCardGroup, relativeTime } from './index.ts'
import { useRowDragPreview } from './row-drag-preview.ts'

/**
 * `flushSync` puts the view on the page before `again` returns. At the end of the test, rendering
 * null unmounts the components first, so that their effects clean up before the container goes.
 */
function draw(view: ReactNode) {
  const place = document.body.appendChild(document.createElement('div'))
  const root = createRoot(place)
  const again = (next: ReactNode) => flushSync(() => root.render(next))
  again(view)
  onTestFinished(() => {
    again(null)
    place.remove()
  })
  return { place, again }
}

// A dot that begins the file's name starts no extension, and neither does a dot in a folder's
// name. Case is kept.
test.each([
  ['a.tar.gz', 'gz'],
  ['/home/me/.profile', ''],
  ['C:\\notes\\plan.MD', 'MD'],
  ['v1.2/README', ''],
])('the extension of %s is %j', (name, extension) => expect(fileExtension(name)).toBe(extension))

// One byte less than 1024 KB would round to "1024 KB", so the text has to move on to the next
// unit.
test.each([
  [0, '0 B'],
  [1536, '1.5 KB'],
  [1024 * 1024 - 1, '1 MB'],
  [12.4 * 1024 ** 3, '12 GB'],
])('%d bytes are %s', (bytes, text) => expect(fileSizeText(bytes)).toBe(text))

// Parts of a unit are dropped: 47 hours are one day, and 800 days are two years. A time that lies
// ahead counts as now.
test.each([
  [59, 'now', 0],
  [60, 'minutes', 1],
  [47 * 3600, 'days', 1],
  [-5, 'now', 0],
  [800 * 86_400, 'years', 2],
])('%d seconds ago is %s', (seconds, unit, n) => expect(relativeTime(0, seconds * 1000)).toEqual({ unit, n }))

test('a hover card waits, the next one of its group does not, and the pointer may go into it', async () => {
  const card = (name: string) => (
    <HoverCard content={`about ${name}`} delay={50} copy={{ text: name, label: 'Copy', copiedLabel: 'Copied' }}>
      <button type="button" style={{ display: 'block', width: 90 }}>
        {name}
      </button>
    </HoverCard>
  )
  const { place } = draw(
    <HoverCardGroup>
      {card('one')}
      {card('two')}
    </HoverCardGroup>,
  )
  const cards = () => [...document.querySelectorAll('[role=note]')].map(({ textContent }) => textContent)
  const [one, two] = place.querySelectorAll('button')
  await userEvent.hover(one!)
  await vi.waitFor(() => expect(cards()).toEqual(['about one']))
  await userEvent.hover(two!)
  await vi.waitFor(() => expect(cards()).toEqual(['about two']))
  // On its way to this button the pointer leaves the name it hovered, and the card must outlast
  // that.
  await userEvent.click(document.querySelector('[role=note] button')!)
  await vi.waitFor(() => expect(document.querySelector('[role=note] [aria-label=Copied]')).not.toBeNull())
  await userEvent.click(two!)
  expect(cards()).toEqual([])
})

test('rows glide to their new places, but not in another list', () => {
  const list = (keys: string[], resetKey = 'a') => (
    <AnimatedList rowKeys={keys} ready resetKey={resetKey}>
      {keys.map((key) => (
        <p key={key} data-row-key={key} style={{ height: 20, margin: 0 }} />
      ))}
    </AnimatedList>
  )
  const { place, again } = draw(list(['x', 'y']))
  // For each row, one entry per running animation: true where it moves the row, false where it
  // does something else.
  const motions = () =>
    [...place.querySelectorAll('[data-row-key]')].map((row) =>
      row.getAnimations().map(({ effect }) => 'translate' in (effect as KeyframeEffect).getKeyframes()[0]!),
    )
  again(list(['y', 'x'], 'b'))
  expect(motions()).toEqual([[], []])
  // `x` stays second, so it has no animation. `y` goes from first to third and glides, and `new`
  // has no old place to glide from.
  again(list(['new', 'x', 'y'], 'b'))
  expect(motions()).toEqual([[false], [], [true]])
})

test('the picture of a dragged row keeps the measures that it had in its list', () => {
  let cleared: boolean[] = []
  function Row() {
    const preview = useRowDragPreview('lifted', ['--gap'])
    return (
      <p
        draggable
        style={{ width: 321 }}
        onDragStart={preview.start}
        onDragEnd={() => (cleared = [preview.clear(), preview.clear()])}
      />
    )
  }
  const { place } = draw(
    <div style={{ '--gap': '7px' } as object}>
      <Row />
    </div>,
  )
  const row = place.querySelector('p')!
  row.dispatchEvent(new DragEvent('dragstart', { bubbles: true, dataTransfer: new DataTransfer() }))
  const picture = document.querySelector<HTMLElement>('.lifted')!
  // The copy hangs on the body, outside the element that sets `--gap`, so the value must have been
  // written onto it.
  expect([picture.style.width, picture.style.getPropertyValue('--gap')]).toEqual(['321px', '7px'])
  row.dispatchEvent(new DragEvent('dragend', { bubbles: true }))
  expect(document.querySelector('.lifted')).toBeNull()
  expect(cleared).toEqual([true, false])
})
