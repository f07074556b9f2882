/*
 * Draws the menu into a detached element with a stubbed slot and looks at what the slot is given.
 */
import type { ComponentProps } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { expect, test, vi } from 'vitest'
import { SessionMenu } from './SessionMenu.tsx'

type Given = { sessionId: string; useMenuOpenState: () => readonly [boolean, (open: boolean) => void] }

test('what others add to the menu of a session knows the session and can close the menu', () => {
  const dismiss = vi.fn()
  const renderSlot = vi.fn((_name: string, _given: Given) => null)
  const root = createRoot(document.createElement('div'))
  const draw = (kind: string) => {
    const target = { kind, value: { sessionId: 'a', displayTitle: 'A' } }
    const props = { target, dismiss, renderSlot } as unknown as ComponentProps<typeof SessionMenu>
    // Without `flushSync` the render could still be pending when the next line looks at the calls.
    flushSync(() => root.render(<SessionMenu {...props} />))
  }
  draw('workspace')
  expect(renderSlot).not.toHaveBeenCalled()
  draw('session')
  // Drawn again with the same `dismiss`, so that the state below has to be the very same object.
  draw('session')
  const [first, second] = renderSlot.mock.calls.map(([, given]) => given)
  expect(first).toMatchObject({ sessionId: 'a', displayTitle: 'A' })
  // Can be called outside a component, since it uses no React hook itself and only returns a tuple
  // made earlier.
  const state = first!.useMenuOpenState()
  expect(second!.useMenuOpenState()).toBe(state)
  state[1](true)
  expect([state[0], dismiss.mock.calls.length]).toEqual([true, 0])
  state[1](false)
  expect(dismiss).toHaveBeenCalledOnce()
  root.unmount()
})
