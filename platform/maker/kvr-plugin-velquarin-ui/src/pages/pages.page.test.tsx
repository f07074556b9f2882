/*
 * Runs the plugin's pages in a real browser against a hand-made context and a mocked `fetch`.
 * `offer` lets `showPages` register into that context and collects the slot entries. `show` takes
 * the `main` entry out of them and renders it into the document with what its `inject` gives. A
 * test that renders has to queue its `answers` before `show`, because the panel asks for its list
 * by itself.
 */
import type { PageContext, SlotEntry, SlotOptions } from '@kestrove-ai/kvr-client'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import { createRoot } from 'react-dom/client'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { showPages } from './show-pages.tsx'

/** The host's page as far as these pages need it; their texts are shown by their keys. */
function offer(offered: string[], services: Record<string, unknown>) {
  const entries: SlotEntry[] = []
  const selectPanel = vi.fn()
  // Effects run at once and what they return is dropped, so the entries are there as soon as
  // `showPages` returns.
  const ctx = {
    effect: (work: () => unknown) => void work(),
    ...services,
    get: (name: string) => services[name],
    // Runs the work only if the first wanted service was given, with the same `ctx` as its scope.
    // Leaving `velquarinAuth` out therefore plays a host without sign-in.
    inject: ([name = '']: string[], work: (scope: unknown) => void) => void (name in services && work(ctx)),
    locale: { bind: () => (key: string) => key, register: () => undefined },
    layout: { selectPanel },
    slots: {
      inject: (_name: string, work: () => unknown) => work(),
      register: (options: SlotOptions, component: SlotEntry['component']) => entries.push({ options, component }),
    },
  }
  showPages(ctx as unknown as PageContext, offered)
  return { entries, selectPanel }
}

function show(offered: string, velquarinAuth = createSnapshotStore({})) {
  const { entries, selectPanel } = offer([offered], { velquarinAuth })
  // One offered page makes one `main` entry, so the name is enough to find it.
  const { options, component: Panel } = entries.find((entry) => entry.options.name === 'main')!
  const root = createRoot(document.body.appendChild(document.createElement('div')))
  onTestFinished(() => root.unmount())
  // `inject` gives the `close` that ends in `selectPanel(null)`; the spy sees it there.
  root.render(<Panel t={(key: string) => key} {...options.inject!()} />)
  return { entries, selectPanel }
}

const answers = (...list: (Response | Error)[]) => {
  const request = vi.spyOn(window, 'fetch')
  // One answer is used up by each request, in this order. An `Error` rejects, as a broken
  // connection does; a `Response` resolves whatever its status.
  for (const answer of list)
    if (answer instanceof Error) request.mockRejectedValueOnce(answer)
    else request.mockResolvedValueOnce(answer)
  onTestFinished(() => request.mockRestore())
}

test('where nobody can sign in, nothing leads to what needs an account', () => {
  const { entries } = offer(['sites', 'tasks', 'bots'], {})
  // The `main` entry has a `key` and the sidebar entry an `id`, so one page yields its name twice.
  expect(entries.map(({ options }) => options.key ?? options.id)).toEqual(['bots', 'bots'])
})

test('a page says why there is no list, tries again, and leaves by Escape', async () => {
  const site = { id: 'a', name: 'Tea shop', root: '/home/mei/tea', runtime: { status: 'stopped' } }
  // The first load takes the first answer, and each press of `retry` the next one.
  answers(
    new TypeError('Failed to fetch'),
    Response.json({ error: 'local sites unavailable' }, { status: 500 }),
    Response.json({ sites: [site] }),
  )
  const { entries, selectPanel } = show('sites')
  // The others would be dead entries.
  expect(entries.map(({ options }) => options.key ?? options.id)).toEqual(['sites', 'sites'])
  const reason = page.getByRole('alert')
  // The anchors make sure that the message of the `TypeError` stays out: there is just the key
  // `failed` and the button's `retry`.
  await expect.element(reason).toHaveTextContent(/^failedretry$/)
  await page.getByRole('button', { name: 'retry' }).click()
  await expect.element(reason).toHaveTextContent('local sites unavailable')
  await page.getByRole('button', { name: 'retry' }).click()
  // The texts of the row run together: the name, the key `online.not` and the folder.
  await expect.element(page.getByRole('listitem')).toHaveTextContent('Tea shoponline.not/home/mei/tea')
  // The button that had the focus has gone.
  await userEvent.keyboard('{Escape}')
  expect(selectPanel).toHaveBeenCalledWith(null)
})

test('tasks of nobody ask for a sign-in, and whoever signs in sees their own', async () => {
  const tasks = (status: string) => Response.json({ definitions: [], execution: { status } })
  answers(tasks('login-required'), tasks('ready'))
  const velquarinAuth = createSnapshotStore({})
  show('tasks', velquarinAuth)
  await expect.element(page.getByRole('alert')).toHaveTextContent('signIn')
  // The key of the account goes from `undefined undefined` to `mei undefined`, so the panel is
  // mounted anew and its load takes the second answer.
  velquarinAuth.set({ user: { id: 'mei' } })
  await expect.element(page.getByText('empty')).toBeVisible()
})
