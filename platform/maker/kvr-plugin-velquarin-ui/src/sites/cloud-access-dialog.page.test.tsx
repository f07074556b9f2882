/*
 * Tries the dialog for the first copy of a cloud site against a mocked `fetch` that answers by the
 * `action` in the request. `show` hands back the table of answers, so a test can change what the
 * host says while the dialog is open. The cases are a copy that was already running, a dialog
 * closed too early, and a step that no longer counts.
 */
import { createRoot } from 'react-dom/client'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { CloudAccessDialog } from './cloud-access-dialog.tsx'
import { cloudTexts } from './cloud-texts.ts'
import type { CloudSite } from './sites-api.ts'

const SITE = { siteId: 'tea', name: 'Tea', provider: 'gitcode', repoUrl: '' } as CloudSite
/**
 * A key without an English text here stands for itself, which is why a test can look for
 * `cloning`.
 */
const t = (key: string) => (cloudTexts.en as Record<string, string>)[key] ?? key

/** The dialog before a host that answers by action. */
function show(answers: Record<string, object | Promise<object>>) {
  // The table is read at each request, and a promise in it holds the response back until the test
  // resolves it.
  const request = vi
    .spyOn(window, 'fetch')
    .mockImplementation(async (_address, { body } = {}) =>
      Response.json(await answers[JSON.parse(String(body)).action]),
    )
  const root = createRoot(document.body.appendChild(document.createElement('div')))
  const close = vi.fn()
  onTestFinished(() => {
    root.unmount()
    request.mockRestore()
  })
  root.render(<CloudAccessDialog t={t} site={SITE} close={close} />)
  return { answers, close, leave: () => root.render(null) }
}

/**
 * The dialog only asks whether `verifiedUntil` is set, so 1 is enough.
 */
const READY = { joined: true, username: 'mei', accessVersion: 'a', verifiedUntil: 1, parentDir: '/sites' }

test('a copy that is on its way since before the page was loaded is waited for', async () => {
  const download = { 'access-status': { ...READY, downloading: true }, 'download-status': { running: true } }
  const { answers, close } = show(download)
  await expect.element(page.getByText('cloning')).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Choose folder' })).not.toBeInTheDocument()
  // The next query, about a second later, finds a `result`, and that closes the dialog.
  answers['download-status'] = { running: false, result: {} }
  await vi.waitFor(() => expect(close).toHaveBeenCalled())
})

test('a copy that comes when its dialog is closed leaves the next dialog alone', async () => {
  const copy = Promise.withResolvers<object>()
  const { close, leave } = show({ 'access-status': READY, maintain: copy.promise })
  await page.getByRole('button', { name: 'Get', exact: true }).click()
  // Set up only now, when the access status has been read, so that the first call seen is the one
  // for the copy.
  const read = vi.spyOn(Response.prototype, 'json')
  leave()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  copy.resolve({ status: 'maintained' })
  await vi.waitFor(() => expect(read).toHaveBeenCalled())
  await read.mock.results[0]!.value
  // One more task lets the code that waits for the answer run to its end. Without it, the last
  // check could pass merely because it came too early.
  await new Promise((resolve) => setTimeout(resolve))
  read.mockRestore()
  expect(close).not.toHaveBeenCalled()
})

test('a step that has lapsed is offered again', async () => {
  const { answers } = show({ 'access-status': READY, maintain: { status: 'error', message: 'Checked too long ago.' } })
  await expect.element(page.getByRole('button', { name: 'Get', exact: true })).toBeEnabled()
  // Without `verifiedUntil` the user is no longer authorized. The dialog asks for this status
  // after the refusal and offers the sign-in again.
  answers['access-status'] = { joined: true, username: 'mei' }
  await page.getByRole('button', { name: 'Get', exact: true }).click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Checked too long ago.')
  await expect.element(page.getByRole('button', { name: 'Sign in' })).toBeVisible()
})
