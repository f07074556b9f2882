/*
 * Takes an update from check through download to installation, on a system that is not Windows.
 * The page's routes drive the first two steps; the last is set off by buttons in the settings or
 * by quitting. A shell script in the place of powershell.exe writes down which installer it was
 * given, and that file is the proof at the end.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { releaseFeed, windowsRelease } from '../src/updates/test-release-feed.ts'
import { type Desktop, machine, press } from './desktop.ts'

/** What the page gets from an update route. */
const ask = (desktop: Desktop, name: string) =>
  desktop.run(
    ({ page }, name) =>
      page()!.runScript<Record<string, unknown>>(
        `fetch('/api/desktop/updates/${name}', { method: 'POST', headers: { 'content-type': 'application/json' }, body: '{}' }).then((answer) => answer.json())`,
      ) as Promise<Record<string, unknown>>,
    name,
  )

// This system has no updates of its own, so the program is told that it runs on Windows, and says itself what that would run.
test.skipIf(process.platform === 'win32').each([
  ['the user wishes for it', ['Settings', 'Updates', 'Update & restart']],
  ['the application ends', []],
])('what the page has fetched is installed when %s', async (_, labels) => {
  const { start, home } = machine()
  const said = path.join(home, 'said')
  const programs = path.join(home, 'System32', 'WindowsPowerShell', 'v1.0')
  mkdirSync(programs, { recursive: true })
  writeFileSync(path.join(programs, 'powershell.exe'), `#!/bin/sh\necho "$UPDATE_INSTALLER" > "${said}"`, {
    mode: 0o755,
  })
  const feed = await releaseFeed(windowsRelease('99.0.0'))
  // SystemRoot leads the program to the script written above, and the proxy setting sends its
  // plain HTTP requests to the feed.
  const desktop = await start({ SystemRoot: home, http_proxy: feed.url, no_proxy: '', NO_PROXY: '' })
  await desktop.healthy()
  // Before the means are replaced, the same route must still report that this system has no
  // updates.
  expect(await ask(desktop, 'check')).toMatchObject({ phase: 'unavailable', canDownload: false })

  await desktop.run(({ ctx }) => {
    const { updates } = ctx.desktopRuntime
    const { installUpdate } = updates.means.updater
    // The original installUpdate was taken out beforehand, so the wrapper calls that one and not
    // itself, adding the platform as third argument.
    const updater = {
      ...updates.means.updater,
      installUpdate: (download: string, options: object) => (installUpdate as any)(download, options, 'win32'),
    }
    // Names under .invalid never resolve, so only the proxy can answer for this address.
    const readPackagedUpdateFeed = () => ({ url: 'http://releases.invalid' })
    const verifySignature = async () => true
    Object.assign(updates, { automaticCheckEligible: true })
    Object.assign(updates.means, { platform: 'win32', updater, readPackagedUpdateFeed, verifySignature })
  })
  expect(await ask(desktop, 'check')).toMatchObject({ phase: 'available', latestVersion: '99.0.0' })
  expect(await ask(desktop, 'download')).toMatchObject({ phase: 'ready', latestVersion: '99.0.0' })
  for (const label of labels) await press(desktop, label)
  // Deferred, so that run's function has returned before the application begins to quit.
  if (!labels.length) await desktop.run(({ ctx }) => void setImmediate(() => ctx.desktopRuntime.requestQuit(0)))
  expect(await desktop.exited).toBe(0)
  const installer = /Velquarin-99\.0\.0-x64-Setup\.exe\n$/
  // The script may still be writing after the application has exited. A missing file throws, and
  // waitFor tries again; the line break at the end shows that echo has finished.
  await vi.waitFor(() => expect(readFileSync(said, 'utf8')).toMatch(installer))
})
