/*
 * Tests the folder picker in a real browser, from the plugin's `apply` to the callbacks of its
 * owner. `hostWith` plays the host with a list of paths, and `flow` plays the page: it collects
 * what the plugin registers and renders the sidebar's entry. Tests then drive the dialog by clicks
 * and keys, and open or close it through `show`. The place remembered from the last pick lives in
 * the plugin's module, so it can outlast a single flow.
 */
import type { RemoteAnswer } from '@kestrove-ai/kvr-api-remotes'
import type { PageContext, SlotOptions } from '@kestrove-ai/kvr-client'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { apply } from './client.ts'
import { dictionaries } from './texts.ts'

const failed = (message: string, code = 'odd'): RemoteAnswer<never> => ({ ok: false, error: { code, message } })

/** A host with these folders; the first is the user's home. */
function hostWith(...folders: string[]) {
  // "/home/one" gives "/home"; "/home" gives an empty string, which becomes "/"; the root itself
  // has no parent.
  const parentOf = (path: string) => (path === '/' ? null : path.slice(0, path.lastIndexOf('/')) || '/')
  const nameOf = (path: string) => path.slice(path.lastIndexOf('/') + 1)
  return {
    list: vi.fn(async (path = folders[0]!) => {
      // Without any folders the default path is undefined, hence the message "no folder undefined"
      // in a later test.
      if (!folders.includes(path)) return failed(`no folder ${path}`)
      const inside = folders.filter((other) => parentOf(other) === path)
      const directories = inside.map((other) => ({ name: nameOf(other), path: other }))
      return { ok: true, value: { path, parent: parentOf(path), directories } }
    }),
    createDirectory: vi.fn(async (parent: string, name: string) => {
      if (name === 'bad') return failed('bad name')
      if (name === 'there') return failed('EEXIST: file already exists', 'directory/EEXIST')
      // The same array serves `list`, so the new folder can be opened right after.
      folders.push(`${parent}/${name}`)
      return { ok: true, value: `${parent}/${name}` }
    }),
  }
}

/** Draws what the plugin puts into the sidebar's slot, as its owner would. */
function flow(directoryPicker: ReturnType<typeof hostWith>) {
  const entries = new Map<string, [SlotOptions, React.ComponentType<any>]>()
  const releases: (() => void)[] = []
  apply({
    // Runs the work at once with the same context, as if the remote were already there.
    inject(this: PageContext, _names: unknown, work: (ctx: PageContext) => void) {
      work(this)
    },
    // Setups run immediately, and their releases are kept for the end of the test.
    effect: (setup: () => () => void) => void releases.push(setup()),
    locale: { register: () => () => undefined },
    remote: { directoryPicker },
    slots: {
      inject: (_name: string, setup: () => () => void) => setup(),
      register(options: SlotOptions, component: React.ComponentType) {
        entries.set(options.name, [options, component])
        return () => undefined
      },
    },
  } as unknown as PageContext)
  expect([...entries.keys()]).toEqual([
    'sidebar.workspaces.directoryFlow',
    'conversation.hero.workspace.directoryFlow',
    'workspace.picker.directoryFlow',
  ])
  const [options, Flow] = entries.get('sidebar.workspaces.directoryFlow')!
  // The plugin's own dictionary lacks these two words. Unknown keys come back unchanged, which is
  // how a host's error message passes through `t` and stays readable.
  const texts: Record<string, string> = { ...dictionaries.en, cancel: 'Cancel', close: 'Close' }
  const owner = { onPicked: vi.fn(), onCancel: vi.fn(), onError: vi.fn() }
  const place = document.createElement('div')
  document.body.append(place)
  const root = createRoot(place)
  // `flushSync` has the dialog drawn, or gone, by the time `show` returns. The given state comes
  // last and so overrides the defaults.
  const show = (state: { open?: boolean; busy?: boolean } = {}) =>
    flushSync(() =>
      root.render(
        <Flow t={(key: string) => texts[key] ?? key} open busy={false} {...options.inject!()} {...owner} {...state} />,
      ),
    )
  // Clearing the storage keeps a remembered folder from being left there for later tests.
  onTestFinished(() => {
    localStorage.clear()
    flushSync(() => root.unmount())
    place.remove()
    for (const release of releases) release()
  })
  return { ...owner, show }
}

const button = (name: string) => page.getByRole('button', { name, exact: true })
const path = page.getByRole('textbox', { name: 'Path of the folder' })

test('a folder is found by clicks or by its path, and picked', async () => {
  const { show, onPicked, onCancel } = flow(hostWith('/home', '/home/one', '/home/one/deep', '/', '/other'))
  show({ open: false })
  expect(document.querySelector('[role=dialog]')).toBeNull()
  show()
  await expect.element(path).toHaveValue('/home')
  await expect.element(path).toHaveFocus()
  await button('one').click()
  await button('deep').click()
  await expect.element(page.getByText('No folders in here')).toBeVisible()
  await path.fill('/none')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('alert')).toHaveTextContent('no folder /none')
  await path.fill('/')
  await userEvent.keyboard('{Enter}')
  await expect.element(button('Folder above')).toBeDisabled()
  await button('other').click()
  await expect.element(path).toHaveValue('/other')
  expect(document.querySelector('[role=alert]')).toBeNull()
  // The path is typed but not visited: choosing has to ask the host for it first.
  await path.fill('/home/one')
  await button('Choose this folder').click()
  expect(onPicked).toHaveBeenCalledExactlyOnceWith('/home/one')

  show({ busy: true })
  for (const name of ['Folder above', 'Create folder', 'Cancel']) await expect.element(button(name)).toBeDisabled()
  // While the pick is being taken over, Escape must not cancel it; once no longer busy, it does.
  await userEvent.keyboard('{Escape}')
  expect(onCancel).not.toHaveBeenCalled()
  show()
  await userEvent.keyboard('{Escape}')
  expect(onCancel).toHaveBeenCalledOnce()
})

test('the next folder is looked for beside the last one, as long as that place is there', async () => {
  const folders = ['/home', '/home/work', '/home/work/one']
  const { show } = flow(hostWith(...folders))
  show()
  await button('work').click()
  await button('one').click()
  await button('Choose this folder').click()
  show({ open: false })
  show()
  // Picking "/home/work/one" remembered its parent, "/home/work".
  await expect.element(path).toHaveValue('/home/work')
  // This host lacks the remembered folder, so the picker falls back to the home. The first dialog
  // is still on the page, which makes the new field the second one.
  flow(hostWith('/home')).show()
  await expect.element(path.nth(1)).toHaveValue('/home')
})

test('a new folder is opened at once; one that cannot be made is told', async () => {
  const { show, onPicked } = flow(hostWith('/home'))
  show()
  const name = page.getByRole('textbox', { name: 'Name of a new folder' })
  await name.fill('bad')
  await button('Create folder').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('bad name')
  await name.fill('there')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('alert')).toHaveTextContent('EEXIST: file already exists')
  await name.fill('new')
  await userEvent.keyboard('{Enter}')
  await expect.element(path).toHaveValue('/home/new')
  // The form is keyed by the folder's path, so entering the new folder gives it a fresh, empty
  // field.
  await expect.element(name).toHaveValue('')
  await button('Choose this folder').click()
  expect(onPicked).toHaveBeenCalledWith('/home/new')
})

test('without any folder to show the owner tells why, unless the user has left', async () => {
  const { show, onError } = flow(hostWith())
  const { promise, resolve } = Promise.withResolvers<never>()
  const leaving = hostWith()
  // The answer stays out until this dialog is closed. Closing it outdates the request, so the late
  // failure reaches nobody.
  leaving.list.mockReturnValue(promise)
  const left = flow(leaving)
  left.show()
  left.show({ open: false })
  resolve(failed('late') as never)
  show()
  await vi.waitFor(() => expect(onError).toHaveBeenCalledExactlyOnceWith('no folder undefined'))
  expect(left.onError).not.toHaveBeenCalled()
})

test('the place asked for last is the one that shows', async () => {
  const host = hostWith('/home', '/home/slow', '/home/fast')
  const { show } = flow(host)
  show()
  // Waiting for the first listing keeps the opening's own requests from using up the single
  // delayed answer below.
  await expect.element(button('slow')).toBeVisible()
  const { promise, resolve } = Promise.withResolvers<Awaited<ReturnType<typeof host.list>>>()
  host.list.mockReturnValueOnce(promise)
  await button('slow').click()
  await button('fast').click()
  await expect.element(path).toHaveValue('/home/fast')
  // The real answer for the slow folder arrives after the fast one is shown; the frame that
  // follows gives it the chance to show wrongly.
  resolve(await host.list('/home/slow'))
  await new Promise(requestAnimationFrame)
  await expect.element(path).toHaveValue('/home/fast')
})

test('an application with a dialog of the system is asked instead, and may refuse a folder', async () => {
  // One answer for each opening: a good folder, one that validation refuses, and a dialog that was
  // dismissed. The fourth opening finds the list empty and throws.
  const answers = ['/good', '/bad', null]
  vi.stubGlobal('__KVR_DESKTOP_PICK_DIRECTORY__', async () => {
    if (!answers.length) throw new Error('no dialog')
    return answers.shift()
  })
  vi.stubGlobal('__KVR_DESKTOP_VALIDATE_DIRECTORY__', async (path: string) => path === '/good')
  // Left in place, the stubs would make the flows of other tests open the system's dialog too.
  onTestFinished(() => void vi.unstubAllGlobals())
  const heard: unknown[] = []
  const { show, onPicked, onCancel, onError } = flow(hostWith('/home'))
  // All three callbacks write into one list, so their order is checked along with their values.
  for (const [name, told] of Object.entries({ onPicked, onCancel, onError }))
    told.mockImplementation((value) => heard.push([name, value]))
  for (const count of [1, 2, 3, 4]) {
    show()
    await vi.waitFor(() => expect(heard).toHaveLength(count))
    // Closing unmounts the dialog, so that the next `show` asks afresh.
    show({ open: false })
  }
  expect(heard).toEqual([
    ['onPicked', '/good'],
    ['onCancel', undefined],
    ['onCancel', undefined],
    ['onError', 'no dialog'],
  ])
})
