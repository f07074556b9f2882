/*
 * Exports real archives from temporary user-data folders and unzips them to compare names, text
 * and the `about.json` report. One part checks what goes in and in which order when the byte
 * budget is small, another what is refused or fails before an archive exists. The last group skips
 * the export and hands small inline workers to `waitForDiagnosticExportWorker`, so that each way
 * of ending without an answer can be told apart.
 */
import { existsSync, readdirSync, readFileSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { Worker } from 'node:worker_threads'
import { strFromU8, unzipSync } from 'fflate'
import { expect, test } from 'vitest'
import { posixTest } from '../../tests/posix-test.ts'
import { testFolder, writeFiles } from '../common/test-folder.ts'
import { exportDesktopDiagnostics, waitForDiagnosticExportWorker } from './diagnostic-export.ts'

const contentsOf = (archive: string) =>
  Object.fromEntries(Object.entries(unzipSync(readFileSync(archive))).map(([name, bytes]) => [name, strFromU8(bytes)]))

test('the newest evidence is packed first, and of a log that has no room its end', async () => {
  const userData = testFolder({
    'logs/kvr-2026-01-02.log': 'new\n',
    'logs/kvr-2026-01-01.log': `password=hunter2\n${'old\n'.repeat(10)}`,
    'logs/notes.txt': 'mine',
    'Crashpad/pending/small.dmp': 'MDMP',
    'Crashpad/large.dmp': 'MDMP'.repeat(10),
    'crash-evidence/active-run.json': '{}',
    'window-interaction/kvr-2026-01-01.0.log': '{}',
    private: 'mine',
  })
  // File times decide the order among logs: at time zero this one comes after the other, and gets
  // only what that one leaves.
  utimesSync(path.join(userData, 'logs/kvr-2026-01-01.log'), 0, 0)
  // The link has the name of a log, so only the check for links can keep the private text out;
  // `toEqual` below would show it.
  symlinkSync(path.join(userData, 'private'), path.join(userData, 'logs/kvr-2026-01-03.log'))
  // Of 30 bytes the four small files take 2 + 2 + 4 + 4 = 12, which leaves 18. The large dump has
  // 40 and is left out whole. The last 18 bytes of the old log are `d`, a line feed and four full
  // lines; the cut-off line is dropped, so 16 bytes of text remain while `kept` still says 18.
  const archive = await exportDesktopDiagnostics(userData, { appVersion: '1.2.3', maxEvidenceBytes: 30 })
  const { 'about.json': about, ...files } = contentsOf(archive)
  expect(files).toEqual({
    'crash-evidence/active-run.json': '{}',
    'window-interaction/kvr-2026-01-01.0.log': '{}',
    'crashes/small.dmp': 'MDMP',
    'logs/kvr-2026-01-02.log': 'new\n',
    'logs/kvr-2026-01-01.log': 'old\n'.repeat(4),
  })
  expect(JSON.parse(about!)).toMatchObject({
    appVersion: '1.2.3',
    interactionFlushTimedOut: false,
    incomplete: [
      { name: 'crashes/large.dmp', kept: 0 },
      { name: 'logs/kvr-2026-01-01.log', kept: 18 },
    ],
  })
})

test('a line of a report keeps the id under which the report is known', async () => {
  // Both values are 32 hex digits, and only the one outside the report id may be masked. The line
  // is written twice because the pattern for the id has to match at the end of every line, not
  // just of the text.
  const line = `crashed with ${'a1'.repeat(16)} reportId=desktop-20260101-${'b2'.repeat(16)}`
  const userData = testFolder({ 'logs/kvr-2026-01-01.log': `${line}\n${line}\n` })
  const files = contentsOf(await exportDesktopDiagnostics(userData, { appVersion: '1' }))
  const masked = line.replace('a1'.repeat(16), 'a1a****')
  expect(files['logs/kvr-2026-01-01.log']).toBe(`${masked}\n${masked}\n`)
})

posixTest('what stands in the place of a folder costs the archive nothing else', async () => {
  const userData = testFolder({ Crashpad: '', 'logs/kvr-2026-01-01.log': 'said' })
  const { 'about.json': about, ...files } = contentsOf(await exportDesktopDiagnostics(userData, { appVersion: '1' }))
  expect(files).toEqual({ 'logs/kvr-2026-01-01.log': 'said' })
  expect(JSON.parse(about!).incomplete[0]).toMatchObject({ name: 'crashes', kept: 0 })
})

test('without anything to tell there is an archive too; few are kept', async () => {
  const userData = path.join(testFolder(), 'new')
  const archives = path.join(userData, 'diagnostics')
  // Six older archives and the new one would make seven. The count below covers every entry of the
  // folder, so a leftover temporary file would take one of the five places.
  writeFiles(archives, Object.fromEntries([1, 2, 3, 4, 5, 6].map((day) => [`velquarin-diagnostics-${day}.zip`, ''])))
  const abandoned = path.join(archives, '.velquarin-diagnostics-1.zip.tmp')
  writeFileSync(abandoned, '')
  utimesSync(abandoned, 0, 0)
  const archive = await exportDesktopDiagnostics(userData, { appVersion: '1' })
  expect(Object.keys(contentsOf(archive))).toEqual(['about.json'])
  expect(readdirSync(archives)).toHaveLength(5)
  expect([existsSync(archive), existsSync(path.join(userData, 'logs'))]).toEqual([true, true])
})

// The first two are refused before a worker is started. The signal of the third is aborted
// beforehand and fires no event any more, so only the explicit look at `aborted` can reject.
test.each([
  [{ appVersion: '1\n2' }, 'diagnostic app version must be a single non-empty line'],
  [{ appVersion: '1', maxEvidenceBytes: 0.5 }, 'diagnostic evidence byte limit must be a positive integer'],
  [{ appVersion: '1', signal: AbortSignal.abort() }, 'Diagnostic export was cancelled.'],
])('an export with %o', async (options, failure) => {
  await expect(exportDesktopDiagnostics(testFolder(), options)).rejects.toThrow(failure)
})

test('an export that can not write its archive says why', async () => {
  const failed = exportDesktopDiagnostics(testFolder({ diagnostics: '' }), { appVersion: '1' })
  await expect(failed).rejects.toThrow('need a folder of their own')
})

// One row each for the `exit` event, the `error` event and the timer. A worker that throws also
// exits afterwards, but the promise is settled by then and keeps the first reason.
test.each([
  ['process.exit(3)', undefined, 'diagnostic export worker exited with code 3'],
  ["throw new Error('broken')", undefined, 'broken'],
  ['setInterval(() => {}, 1000)', 200, 'diagnostic export worker timed out after 200ms'],
])('a worker that does nothing but %s', async (script, timeoutMs, failure) => {
  const worker = new Worker(script, { eval: true })
  // Listening starts before the wait, or the exit could be missed. For the worker with the
  // interval, this promise settles only because the wait terminates it.
  const gone = new Promise((resolve) => worker.once('exit', resolve))
  await expect(waitForDiagnosticExportWorker(worker, timeoutMs)).rejects.toThrow(failure)
  await gone
})
