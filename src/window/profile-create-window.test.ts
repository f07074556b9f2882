/*
 * Drives the window for naming a new profile as a user would, by typing, pressing Enter and
 * clicking, and tests the parser of its action addresses on its own. The page reports actions by
 * navigating to special addresses, so the helpers wait for that navigation before anything is
 * compared. The submit callback is under the test's control and decides when a name counts as
 * accepted.
 */
import type { Window } from 'desktop-webview'
import { allWindows } from 'desktop-webview'
import { expect, test, vi } from 'vitest'
import { startWebview } from '../common/test-webview.ts'
import { ProfileCreateWindow, parseProfileCreateAction } from './profile-create-window.ts'

startWebview()

test('the window stays until a name has been accepted, and takes one at a time', async () => {
  const names: string[] = []
  let answer = Promise.withResolvers<void>()
  const onSubmit = (name: string) => {
    names.push(name)
    // Each submission gets a new promise, which the test settles later through answer.
    answer = Promise.withResolvers()
    return answer.promise
  }
  const window = await opened(new ProfileCreateWindow({ onSubmit, locale: 'en' }))
  const alert = () => window.page.runScript(`document.querySelector('[role=alert]')?.innerText`)

  // A blank name brings up the alert and, as the list of names shows further down, never reaches
  // the callback.
  await submit(window, '  ')
  await vi.waitFor(async () => expect(await alert()).toBe('Enter a Profile name.'))
  // The wait for the navigation is set up before the submission, or it could miss the event.
  await Promise.all([turned(window), submit(window, ' my work ')])
  expect(await alert()).toBeUndefined()
  // The first name is still undecided, so this one is dropped although the page does navigate.
  await Promise.all([turned(window), submit(window, 'other')])
  expect(names).toEqual(['my work'])

  answer.reject(new Error('/home/me is full'))
  // The alert shows a general sentence and not the error's own text, which holds a path.
  await vi.waitFor(async () =>
    expect(await alert()).toBe('The Profile could not be created. Check the name and try again.'),
  )
  await Promise.all([turned(window), submit(window, '工作')])
  expect(names).toEqual(['my work', '工作'])
  expect(window.destroyed).toBe(false)
  answer.resolve()
  await vi.waitFor(() => expect(window.destroyed).toBe(true))
})

test('the page can neither leave nor ask for anything but its two actions', async () => {
  const onSubmit = vi.fn()
  const form = new ProfileCreateWindow({ onSubmit, locale: 'zh' })
  const window = await opened(form)
  const { url } = window.page
  // A foreign site, another file of the interface, a blank name, and a cancel with a query: none
  // may have an effect.
  for (const address of [
    'https://example.com/',
    'kvr-native://ui/profile-create/index.js',
    'kvr-profile-create://submit?name=%20',
    'kvr-profile-create://cancel?now=1',
  ])
    await Promise.all([turned(window), window.page.runScript(`location.href = '${address}'`)])
  expect([onSubmit.mock.calls, window.destroyed, window.page.url]).toEqual([[], false, url])

  // Opening again while the window exists brings no second one.
  form.open()
  expect(allWindows().at(-1)).toBe(window)
  expect(await window.page.runScript(`document.querySelector('button').innerText`)).toBe('取消')
  await Promise.all([turned(window), window.page.runScript(`document.querySelector('button').click()`)])
  expect(window.destroyed).toBe(true)
  expect(await opened(form)).not.toBe(window)
  form.close()
})

test('an address is an action only in its exact form', () => {
  expect(parseProfileCreateAction('kvr-profile-create://cancel')).toEqual({ action: 'cancel' })
  // Each of these characters takes three bytes in UTF-8, 1023 in all; the two letters added below
  // make it 1025, which is refused.
  const longest = '名'.repeat(341)
  for (const name of ['', 'a b&c', longest])
    expect(parseProfileCreateAction(`kvr-profile-create://submit?${new URLSearchParams({ name })}`)).toEqual({
      action: 'submit',
      name,
    })
  for (const address of [
    `kvr-profile-create://submit?name=${longest}ab`,
    'kvr-profile-create://submit',
    'kvr-profile-create://submit?name=a&name=b',
    'kvr-profile-create://submit?title=a',
    'kvr-profile-create://submit/now?name=a',
    'kvr-profile-create://submit?name=a#b',
    'kvr-profile-create://me@submit?name=a',
    'kvr-profile-create://submit:80?name=a',
    'kvr-recovery://submit?name=a',
    'submit?name=a',
  ])
    expect(parseProfileCreateAction(address), address).toBeUndefined()
})

/** Settles when the user can see the window. */
async function opened(form: ProfileCreateWindow): Promise<Window> {
  form.open()
  const window = allWindows().at(-1)!
  // The listener is added after open returns, so this relies on the window being shown later than
  // that.
  await new Promise<void>((resolve) => window.once('show', () => resolve()))
  return window
}

/** Settles when the page has turned to another address. */
function turned({ page }: Window): Promise<unknown> {
  return new Promise((resolve) => page.once('willNavigate', resolve))
}

/** Types over the name in the field that has the focus, and presses Enter. */
async function submit({ page }: Window, name: string): Promise<void> {
  // Selecting first makes the inserted text replace the old name instead of adding to it.
  await page.runScript('document.activeElement.select()')
  await page.debugger.attach()
  await page.debugger.send('Input.insertText', { text: name })
  // The carriage return as text makes the key act as a typed Enter, which submits the form.
  const key = { key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 13, text: '\r' }
  await page.debugger.send('Input.dispatchKeyEvent', { type: 'keyDown', ...key })
  page.debugger.detach()
}
