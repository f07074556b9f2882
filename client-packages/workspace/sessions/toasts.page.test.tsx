import type { PageContext, SlotOptions } from '@kestrove-ai/kvr-client'
import { Context } from '@kestrove-ai/ravlin'
import type { ComponentType } from 'react'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { ToastNotice } from '../model/requests.ts'
import { draw, hook, t } from '../model/test-page.tsx'
import { viewStore } from '../model/view-store.ts'
import { registerToasts } from './toasts.tsx'

/** Shows notices as the page does: by the entry of their kind. */
function notices() {
  localStorage.clear()
  const ctx = new Context('page') as unknown as PageContext
  const entries = new Map<string, [SlotOptions, ComponentType<any>]>()
  let Content!: ComponentType<any>
  ctx.provide('slots', {
    // Runs the setup at once, so all entries are in the map when registerToasts returns.
    inject: (_name: string, setup: () => () => void) => setup(),
    register: (options: SlotOptions, component: ComponentType) => entries.set(options.key!, [options, component]),
    registerFactory(_name: string, _options: object, component: ComponentType) {
      Content = component
    },
  } as never)
  const view = viewStore.create()
  const done: string[] = []
  registerToasts(ctx, view, {
    undoArchive: (id) => done.push(`undo ${id}`),
    // Changes the real view store instead of recording, since the tests read the filter back from
    // it.
    showArchived: () => view.actions.setArchivedFilter('show'),
    openForkSource: (id) => done.push(`open ${id}`),
  })
  const show = draw(null)
  let seq = 0
  // Empties the page like a dismissed notice would, and counts the calls.
  const dismiss = vi.fn(() => show(null))
  const notify = (notice: ToastNotice) => {
    // Fails at once for a kind that nobody registered.
    const [options, Entry] = entries.get(notice.kind)!
    // Only an entry registered with a store gets useStore; for the others it is undefined.
    const given = { ...options.inject?.(), useStore: options.store && hook(view) }
    // Goes up with each notice, so two equal ones still differ in their key.
    seq += 1
    show(
      <Entry
        {...{ ...notice, ...given, seq, t, dismissToast: dismiss }}
        renderFactorySlot={(_name: string, props: object) => <Content {...props} />}
      />,
    )
  }
  return { notify, done, dismiss, view }
}

const toast = page.getByRole('status')
const button = (name: string) => page.getByRole('button', { name })

test('an archived session can be had back, or looked up, from its notice', async () => {
  const { notify, done, view, dismiss } = notices()
  notify({ kind: 'archived', sessionId: 'a' })
  await expect.element(toast).toHaveTextContent('Session archived. You can undo or filter archived sessions')
  await button('undo').click()
  expect([done, toast.query()]).toEqual([['undo a'], null])

  notify({ kind: 'stoppedAndArchived', sessionId: 'b', message: 'A reminder is left.', tone: 'warning' })
  // The message given takes the place of the standard text, while the actions after it stay the
  // same.
  await expect.element(toast).toHaveTextContent('A reminder is left. undo or filter archived sessions')
  expect(toast.element().querySelector('svg')).not.toBeNull()
  await button('filter').click()
  // Two dismissals so far: one from undo on the first notice, one from the filter on the second.
  expect([view.getSnapshot().archivedFilter, dismiss.mock.calls.length]).toEqual(['show', 2])
  notify({ kind: 'archived', sessionId: 'a' })
  // The filter now stands at "show", so its action is left out and the text ends after undo.
  await expect.element(toast).toHaveTextContent(/You can undo$/)
})

test('each notice shows anew, and what went wrong is said in words', async () => {
  const { notify, done } = notices()
  notify({ kind: 'sessionIdCopied' })
  const first = await vi.waitFor(() => toast.element())
  notify({ kind: 'sessionIdCopied' })
  // The element of the first notice has to leave the page; if it were reused, the second would not
  // start over.
  await vi.waitFor(() => expect(first.isConnected).toBe(false))
  await expect.element(toast).toHaveTextContent('Session ID copied')
  notify({ kind: 'createFailed', message: 'agent-preset/not-found: none' })
  await expect.element(toast).toHaveTextContent('New session failed: agent-preset/not-found: none')
  notify({ kind: 'shortcutForkFailed', reason: 'unavailable' })
  await expect.element(toast).toHaveTextContent('This session has no completed turn')
  // This notice sets no tone, so it shows no icon.
  expect(toast.element().querySelector('svg')).toBeNull()

  notify({ kind: 'forkRequiresOpen', sessionId: 'a' })
  await expect.element(button('Open original session')).toBeVisible()
  ;(button('Open original session').element() as HTMLElement).focus()
  // Works the action by keyboard, where the other actions are clicked.
  await userEvent.keyboard('{Enter}')
  expect([done, toast.query()]).toEqual([['open a'], null])
})
