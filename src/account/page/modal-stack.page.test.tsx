/*
 * Tests the stack of dialogs in a real browser, where focus, `inert` and key presses work as they
 * do for a user. `openPage` builds a page behind the dialogs, `draw` shows a first tree, and the
 * function it returns replaces that tree, which opens, changes or closes dialogs. Many checks
 * wait, since the focus may move only after a render or a frame.
 */
import { useRef } from 'react'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { draw } from '../../../client-packages/workspace/model/test-page.tsx'
import { useWorkspaceModal, type WorkspaceModal } from './modal-stack.ts'

function Dialog({
  name,
  children,
  ...options
}: { name: string; children?: React.ReactNode } & Partial<WorkspaceModal>) {
  const rootRef = useRef<HTMLDivElement>(null)
  // The options come last, so that a test can replace `onClose`.
  useWorkspaceModal({ open: true, rootRef, onClose: () => undefined, ...options })
  return (
    <div role="dialog" aria-label={name} ref={rootRef} tabIndex={-1}>
      {name}
      {children}
    </div>
  )
}

/**
 * Hidden ones are included, because a covered dialog or page is `aria-hidden` and would not be
 * found by its role.
 */
const dialog = (name: string) => page.getByRole('dialog', { name, includeHidden: true })
const button = (name: string) => page.getByRole('button', { name, includeHidden: true })

/** A page with something in every state that a dialog has to put back. */
function openPage() {
  const behind = document.body.appendChild(document.createElement('main'))
  onTestFinished(() => behind.remove())
  behind.innerHTML = `
    <button>opener</button><button>other</button>
    <p inert></p><p aria-hidden="false"></p>
    <div data-workspace-scroll style="height: 20px; overflow: auto;"><p style="height: 99px"></p></div>`
  // 99 pixels of content in a box of 20 leave room to scroll by 30.
  const scrolling = behind.querySelector<HTMLElement>('div')!
  scrolling.scrollTop = 30
  // Must come before a dialog opens, which remembers the focused element as the one to go back to.
  behind.querySelector('button')!.focus()
  // The markup holds no scroll position, so that is compared on its own.
  return { behind, scrolling, before: behind.outerHTML }
}

test('only the topmost dialog can be used; after the last one everything is as it was', async () => {
  const { behind, scrolling, before } = openPage()
  const first = (
    <Dialog name="first" key="first">
      <button type="button">one</button>
      <button type="button">two</button>
    </Dialog>
  )
  const next = draw(first)
  await expect.element(button('one')).toHaveFocus()
  expect([behind.inert, behind.ariaHidden, scrolling.style.overflow]).toEqual([true, 'true', 'hidden'])
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}')
  await expect.element(button('two')).toHaveFocus()
  await userEvent.keyboard('{Tab}')
  await expect.element(button('one')).toHaveFocus()

  // The first keeps its key and stays mounted; only the second joins the stack.
  next([first, <Dialog name="second" key="second" />])
  await expect.element(dialog('second')).toHaveFocus()
  expect((dialog('first').element() as HTMLElement).inert).toBe(true)
  // Without a control inside, Tab lands on the dialog itself, which `tabIndex={-1}` makes
  // focusable.
  await userEvent.keyboard('{Tab}')
  await expect.element(dialog('second')).toHaveFocus()
  next([first])
  await expect.element(button('one')).toHaveFocus()
  expect(behind.inert).toBe(true)
  next(null)
  await expect.element(button('opener')).toHaveFocus()
  expect([behind.outerHTML, scrolling.scrollTop]).toEqual([before, 30])
})

test('Escape closes a dialog unless it is busy or holds on to it, and nobody else hears of it', async () => {
  const onClose = vi.fn()
  const heard = vi.fn()
  // Listens while the event bubbles; the dialog catches it earlier, in the capture phase, and
  // stops it there.
  document.addEventListener('keydown', heard)
  onTestFinished(() => document.removeEventListener('keydown', heard))
  const next = draw(<Dialog name="a" busy onClose={onClose} />)
  await userEvent.keyboard('{Escape}')
  next(<Dialog name="a" onClose={onClose} onEscapeKeyDown={(event) => event.preventDefault()} />)
  await expect.element(dialog('a')).toBeVisible()
  await userEvent.keyboard('{Escape}')
  expect(onClose).not.toHaveBeenCalled()
  next(<Dialog name="a" onClose={onClose} />)
  // A key pressed before the new props are rendered still meets the handler that prevents closing,
  // so it is pressed again until one gets through.
  await vi.waitFor(async () => {
    await userEvent.keyboard('{Escape}')
    expect(onClose).toHaveBeenCalledOnce()
  })
  expect(heard).not.toHaveBeenCalled()
})

test('the focus goes back to what can take it, and stays where somebody else has put it', async () => {
  const { behind } = openPage()
  const [opener, other] = behind.querySelectorAll('button')
  const open = (key: string) => <Dialog key={key} name={key} restoreFocusFallback={() => other} />
  const next = draw(open('a'))
  // A disabled button can't take the focus, which leaves the fallback, `other`.
  opener!.disabled = true
  next(null)
  await expect.element(button('other')).toHaveFocus()
  opener!.disabled = false
  next(open('b'))
  await expect.element(dialog('b')).toHaveFocus()
  next(null)
  // While the dialog is still open, it would pull the focus back from the opener.
  await vi.waitFor(() => expect(dialog('b').elements()).toEqual([]))
  opener!.focus()
  // Closing tries once more to restore the focus in the next frame. `other` had it when `b`
  // opened, so without the check for a focus taken meanwhile it would go there.
  await new Promise(requestAnimationFrame)
  await expect.element(button('opener')).toHaveFocus()
})
