/*
 * Plays the whole way of a deletion in the browser: menu entry, question, refusal, second try. The
 * hand-made context catches the menu source and renders the dialog as soon as it is registered.
 * The test then runs the menu entry itself, and the dialog follows through the store that both
 * share.
 */
import type { ContextMenuSource, PageContext, SlotOptions } from '@kestrove-ai/kvr-client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { createSnapshotStore, useStore } from '@kestrove-ai/kvr-client-store'
import type { ComponentType } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { offerSessionDeletion } from './session-deletion.tsx'

test('a session is deleted once its user is sure, and a refusal is told in the dialog', async () => {
  let menu: ContextMenuSource | undefined
  const place = document.body.appendChild(document.createElement('div'))
  const root = createRoot(place)
  // Joins the key with its values, so the test sees which text was chosen and what was passed to
  // it.
  const t = (key: string, values = {}) => [key, ...Object.values(values)].join(' ')
  offerSessionDeletion({
    effect: (work: () => unknown) => void work(),
    locale: { ...createSnapshotStore('zh'), bind: () => t, register: () => undefined },
    contextMenus: { register: (source: ContextMenuSource) => (menu = source) },
    slots: {
      inject: (_name: string, work: () => unknown) => work(),
      register({ inject }: SlotOptions, Dialog: ComponentType<any>) {
        // The dialog expects the store `asked` as a hook named `useAsked`, so the host's part of
        // turning one into the other is played here.
        const { hooks, ...given } = inject!()
        root.render(<Dialog {...given} useAsked={() => useStore(hooks!.asked as ExternalStore<unknown>)} t={t} />)
      },
    },
  } as unknown as PageContext)
  const target = { value: { sessionId: 'a', displayTitle: 'Tea' } }
  // Another host has nobody who would do it.
  expect(menu!.resolve(target)).toEqual([])
  // `resolve` reads this mark at each call, so the entry appears without another registration.
  document.body.dataset.kvrDesktopMode = 'compatibility'
  const refused = Response.json({ error: '会话被其他任务占用' }, { status: 409 })
  const request = vi.spyOn(window, 'fetch').mockResolvedValueOnce(refused).mockResolvedValueOnce(Response.json({}))
  // The body is shared by the whole page, so the mark has to go again even if the test fails.
  onTestFinished(() => {
    delete document.body.dataset.kvrDesktopMode
    request.mockRestore()
    root.unmount()
    place.remove()
  })

  menu!.resolve(target)[0]!.run()
  await expect.element(page.getByRole('dialog')).toHaveTextContent('Tea')
  // Running the menu entry only asks; nothing is sent before the button is pressed.
  expect(request).not.toHaveBeenCalled()
  await page.getByRole('button', { name: 'delete' }).click()
  // The first `inUse` is the key; the second is `kind`, passed along with `reason` as a value.
  await expect.element(page.getByRole('alert')).toHaveTextContent('inUse inUse 会话被其他任务占用')
  // The dialog has stayed open after the refusal, and the second try gets the answer that
  // succeeds.
  await page.getByRole('button', { name: 'delete' }).click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  expect(request.mock.lastCall).toMatchObject(['/api/desktop/sessions/delete', { body: '{"sessionId":"a"}' }])
})
