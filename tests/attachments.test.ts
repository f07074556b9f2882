/*
 * Drives the desktop application from outside: files are dropped on the composer, a message is
 * sent from the page, and a scripted endpoint in the model's place records what arrived. Page
 * state is read by running source text in the window through `script`. Page and agent work in
 * their own time, so looks at them are repeated with `vi.waitFor`, and scripted replies are queued
 * before Send is pressed.
 */
import { copyFileSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { scriptedEndpoint } from '../platform/host/kvr-llm/src/scripted-endpoint.ts'
import { type Desktop, drop, machine, press } from './desktop.ts'

const PNG = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg=='

/**
 * What the source evaluates to comes back with promises resolved, which the `fetch` in the first
 * test relies on. `Value` is merely asserted.
 */
const script = <Value>(desktop: Desktop, source: string) =>
  desktop.run(({ page }, text) => page()!.runScript<Value>(text), source) as Promise<Value>

test('what is dropped on the composer reaches the agent, and is still there after a restart', async () => {
  const endpoint = await scriptedEndpoint()
  onTestFinished(() => void endpoint.close())
  const { start, home } = machine(endpoint.environment)
  // The space in the folder's name and the quotes in that of the notes bring quoting into play:
  // the folder arrives as a JSON string, the notes as `my _notes_.txt`.
  const [folder, report, notes, image] = ['my docs', 'Plan.pdf', 'my "notes".txt', 'dot.png'].map((name) =>
    path.join(home, name),
  ) as [string, string, string, string]
  mkdirSync(folder)
  writeFileSync(report, '%PDF')
  writeFileSync(notes, 'Buy milk')
  writeFileSync(image, Buffer.from(PNG, 'base64'))

  const first = await start()
  await first.healthy()
  // Four things are dropped but two are counted: the folder and the PDF travel as text in the
  // message, as the check of the request shows.
  const shown = (desktop: Desktop) =>
    script(
      desktop,
      `[...document.querySelectorAll('.kvrFileCard[data-state=ready], .kvrImageThumbnail[data-state=ready]')].length`,
    )
  await vi.waitFor(async () =>
    expect(await script(first, `!!document.querySelector('[data-composer-card]')`)).toBe(true),
  )
  // At once: a user doesn't wait until a page that has just come knows where files lie.
  await drop(first, '[data-composer-card]', folder, report, notes, image)
  await vi.waitFor(async () => expect(await shown(first)).toBe(2))
  // The draft has to be in the page as served anew before the application stops, or the restart
  // could find nothing to bring back.
  await vi.waitFor(async () =>
    expect(await script(first, `fetch('/').then((answer) => answer.text())`)).toContain('_notes_'),
  )
  await first.stop()

  const second = await start()
  await second.healthy()
  await vi.waitFor(async () => expect(await shown(second)).toBe(2))
  await press(second, 'Send')
  await vi.waitFor(() => expect(endpoint.requests.length).toBeGreaterThan(0))
  const said = JSON.stringify(endpoint.requests[0])
  // The recorded request is JSON text, so the wanted piece is escaped once more and `slice(1, -1)`
  // drops the outer quotes.
  expect(said).toContain(
    JSON.stringify(`[Local folder (absolute path): ${JSON.stringify(folder)}] @${report}`).slice(1, -1),
  )
  expect(said).toContain('data:image/png;base64,')
  const labels = `[...document.querySelectorAll('.kvr-question-text mark b')].map(({ innerText }) => innerText)`
  await vi.waitFor(async () => expect(await script(second, labels)).toEqual(['my _notes_.txt', 'my docs', 'Plan.pdf']))
  // No text could hold its own name.
  const copy = /@\\"(\.velquarin[^"]*my _notes_.txt)\\"/.exec(said)?.[1] ?? ''
  // The path of the copy is relative to the workspace. Had the pattern found nothing, `copy` would
  // be empty and reading the folder itself would throw.
  const cwd = await second.run(({ ctx }) => ctx.workspaceRegistry.list()[0]!.path)
  expect(readFileSync(path.join(cwd, copy), 'utf8')).toBe('Buy milk')
})

test('an agent reads what was attached without asking, but not what the text merely names', async () => {
  const endpoint = await scriptedEndpoint()
  onTestFinished(() => void endpoint.close())
  const { start, home } = machine(endpoint.environment)
  const [report, link, secret] = ['papers/My plan.pdf', 'Link.pdf', 'papers/secret'].map((name) =>
    path.join(home, name),
  ) as [string, string, string]
  mkdirSync(path.dirname(report))
  copyFileSync(path.join(import.meta.dirname, '../src/documents/test-documents/report.pdf'), report)
  symlinkSync(report, link)
  writeFileSync(secret, 'hush')
  const desktop = await start()
  await desktop.healthy()
  const says = (source: string, expected: unknown) =>
    vi.waitFor(async () => expect(await script(desktop, source)).toEqual(expected))

  await says(`!!document.activeElement?.matches('[data-composer-card] textarea')`, true)
  await drop(desktop, '[data-composer-card]', link)
  await says(`document.querySelectorAll('[data-composer-card] mark').length`, 1)
  await script(desktop, `document.execCommand('insertText', false, ${JSON.stringify(`and @${secret} `)})`)
  // The first call reads the attached file and goes through; the second one names a path that was
  // only typed, so it stops at a question that shows this path.
  endpoint.reply(
    { calls: [{ name: 'document_read', input: { file_path: link } }] },
    { calls: [{ name: 'read', input: { path: secret } }] },
  )
  await press(desktop, 'Send')
  await says(`document.querySelector('[data-conversation-content] pre')?.innerText`, secret)
  expect(JSON.stringify(endpoint.requests[1])).toContain('The harbour handled 4,210 containers.')
  const allowed = `[...document.querySelectorAll('.kvr-allowances li span')].map(({ textContent }) => textContent)`
  // The link was attached, yet the allowance names the file it leads to.
  await says(allowed, [`reading ${report}`])
  await script(desktop, `document.querySelector('.kvr-allowances').open = true`)
  await press(desktop, 'Take back')
  await says(allowed, [])
})
