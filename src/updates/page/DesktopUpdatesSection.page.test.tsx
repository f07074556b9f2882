/*
 * Renders the settings section and the sidebar indicator side by side over one api whose requests
 * the test answers. A GET is answered at once from `main.view`, while a POST waits in the
 * `commands` queue until the test takes it out, so what is shown meanwhile can be looked at. Both
 * components share the api, so what is pressed in one also changes the other. The usual order is
 * press, look, answer, look again; the texts looked for are the English ones.
 */
import type { SlotProps } from '@kestrove-ai/kvr-client'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { DesktopUpdatesView } from '../updates-contract.ts'
import { DesktopUpdateIndicator } from './DesktopUpdateIndicator.tsx'
import { DesktopUpdatesSection } from './DesktopUpdatesSection.tsx'
import { createDesktopUpdatesApi } from './desktop-updates-api.ts'
import { desktopUpdatesDictionaries } from './texts.ts'

/**
 * The `!` only quiets the compiler: a key that isn't in the dictionary gives undefined here and
 * doesn't throw.
 */
const t: SlotProps['t'] = (key) => (desktopUpdatesDictionaries.en as Record<string, string>)[key]!

const view = (phase: DesktopUpdatesView['phase'], more: object = {}) => ({
  currentVersion: '1.0.0',
  phase,
  canDownload: true,
  ...more,
})
const found = { latestVersion: '2.0.0' }

/** The page and the mark in the sidebar. Commands wait until the test answers them; nothing stands for a refusal. */
function show(first: object) {
  /** What the main process knows: the page also looks by itself while a command takes long. */
  const main: { view: unknown } = { view: first }
  // Holds POSTs alone, oldest first. An empty list therefore says that no command is waiting,
  // whatever was read in between.
  const commands: { path: string; answer: (content?: object) => void }[] = []
  const api = createDesktopUpdatesApi((path, { method }) => {
    if (method === 'GET') return Promise.resolve(Response.json(main.view))
    const { promise, resolve } = Promise.withResolvers<Response>()
    // Without content the answer is a 500 whose body has no `error` text, so the command rejects
    // with the status in its message.
    const answer = (content?: object) => resolve(Response.json(content ?? {}, { status: content ? 200 : 500 }))
    commands.push({ path: path.replace('/api/desktop/updates/', ''), answer })
    return promise
  })
  const place = document.body.appendChild(document.createElement('div'))
  const root = createRoot(place)
  flushSync(() =>
    root.render(
      <>
        <DesktopUpdatesSection t={t} api={api} />
        <nav>
          <DesktopUpdateIndicator t={t} api={api} wide />
        </nav>
      </>,
    ),
  )
  // Unmounting ends the section's subscription; otherwise its polling would run on into the next
  // test.
  onTestFinished(() => {
    flushSync(() => root.unmount())
    place.remove()
  })
  /** What was asked for, and its answer. */
  const answer = async (path: string, content?: object) => {
    // The request follows the click with a delay, so the head of the queue is polled for, not read
    // once.
    await expect.poll(() => commands[0]?.path).toBe(path)
    // Set before the command is answered, so that a later reading tells the same and doesn't turn
    // the page back. An install answer wraps its view, hence the unwrapping.
    if (content) main.view = 'view' in content ? content.view : content
    commands.shift()!.answer(content)
  }
  return { answer, commands, main }
}

const section = page.getByRole('region', { name: 'Updates' })
const mark = page.getByRole('navigation')
/**
 * Exact, because a name would otherwise also match as part of a longer one.
 */
const press = (name: string) => userEvent.click(section.getByRole('button', { name, exact: true }))

test('a release is found, put off, fetched, called off, fetched again and installed', async () => {
  const { answer, commands } = show(view('idle'))
  await expect.element(section).toHaveTextContent('Current version1.0.0Check for updates')
  await press('Check for updates')
  await expect.element(section.getByRole('status')).toHaveTextContent('Checking for updates…')
  await answer('check', view('available', found))
  await expect.element(section.getByRole('status')).toHaveTextContent('New version available v2.0.0')
  await expect.element(mark.getByRole('status', { name: 'New version available' })).toBeVisible()
  await press('Later')
  expect(section.getByText('Update now?').elements()).toEqual([])

  await press('Update now')
  await expect.element(section.getByRole('button', { name: 'Check for updates' })).toBeDisabled()
  // The keyboard goes on where the pressed button was.
  await userEvent.keyboard('{Tab} ')
  // Tab has reached the cancel button and the space has pressed it. The download is still
  // unanswered at the head of the queue, so it is taken aside to let `answer` find the cancel
  // behind it.
  const fetching = commands.shift()!
  await answer('cancel', view('available', found))
  // The button is back although the download command has not settled: cancelling ends the busy
  // state by itself.
  await expect.element(section.getByRole('button', { name: 'Update now' })).toBeVisible()
  fetching.answer(view('available', found))
  await press('Update now')
  await answer('download', view('ready', found))

  const install = mark.getByRole('button', { name: 'Update & restart' })
  await userEvent.dblClick(install)
  await expect.element(mark.getByRole('button', { name: 'Checking for updates…' })).toBeVisible()
  await answer('install')
  await expect.element(page.getByRole('tooltip')).toHaveTextContent('Could not start installation')
  // The double click sent one install, which the answer above took; a second one would still be
  // waiting here.
  expect(commands).toEqual([])
  await press('Update & restart')
  await answer('install')
  await expect.element(section.getByRole('alert')).toHaveTextContent('Could not start installation')
  await press('Update & restart')
  // An install that isn't accepted brings a view instead, and the section goes from ready back to
  // downloading.
  await answer('install', { accepted: false, view: view('downloading', { latestVersion: '3.0.0' }) })
  await expect.element(section.getByRole('status')).toHaveTextContent('Downloading update… v3.0.0')
})

test('what went wrong is said, and tried again', async () => {
  const { answer, main } = show(view('up-to-date', { pluginUpdate: 'up-to-date' }))
  await expect.element(section).toHaveTextContent('Market plugin check complete.You’re up to date')
  await press('Check for updates')
  await answer('check')
  await expect.element(section.getByRole('alert')).toHaveTextContent('Update check failed')
  // The view still says up to date, but the failed check has to hide it.
  expect(section.getByText('up to date').elements()).toEqual([])
  await press('Retry')
  // This answer arrives with status 200; its phase alone makes it a failure.
  await answer('check', view('error'))
  await expect.element(section.getByRole('alert')).toHaveTextContent('Update check failed')
  // The main process has checked again by itself, and the page reads that when it is seen again.
  main.view = view('up-to-date')
  // Makes the api read at once instead of at its next poll. The phase goes from error to
  // up-to-date, which clears the remembered check failure.
  document.dispatchEvent(new Event('visibilitychange'))
  await expect.element(section).toHaveTextContent('You’re up to date')
  await press('Check for updates')
  await answer('check', view('available', found))
  await press('Update now')
  await answer('download')
  await expect.element(section.getByRole('alert')).toHaveTextContent('Download failed')
  await press('Update now')
  // After the refusal above the phase was still available, so the button kept its name. Now the
  // phase is error, and the same download is offered as Retry.
  await answer('download', view('error', found))
  await press('Retry')
  await answer('download', view('ready', found))
  await expect.element(section.getByRole('status')).toHaveTextContent('Update ready v2.0.0')
})

test('a download that the application has begun by itself and lost is tried again as one', async () => {
  // Nothing was pressed on this page, so only `failure` in the view can tell that Retry has to
  // download and not check.
  const { answer } = show(view('error', { ...found, failure: 'download' }))
  await expect.element(section.getByRole('alert')).toHaveTextContent('Download failed')
  await press('Retry')
  await answer('download', view('ready', found))
  await expect.element(section.getByRole('status')).toHaveTextContent('Update ready v2.0.0')
})

test('what is told of a download stays within its bounds', async () => {
  // 13 of 10 is 130 percent, and both places have to show 100.
  const progress = { percent: 130, transferred: 13, total: 10, bytesPerSecond: 1 }
  show(view('downloading', { ...found, progress }))
  await expect.element(section.getByRole('progressbar')).toHaveAttribute('aria-valuenow', '100')
  await expect.element(mark.getByRole('status')).toHaveAccessibleName('100% · Downloading update…')
})
