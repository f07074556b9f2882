/*
 * Runs the diagnostics recorder against real temporary folders and checks what its files and
 * snapshots then hold. Records are made without waiting; the snapshot awaited after them goes
 * through the same queue, so it sees their result. Tiny segments, a torn line, a link, a blocked
 * folder and thousands of files bring about the ways history gets lost, and the status fields have
 * to tell of each.
 */
import {
  appendFileSync,
  globSync,
  readdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { testFolder } from '../common/test-folder.ts'
import { diagnosticLine, SessionRequestDiagnostics } from './session-request-diagnostics.ts'

const linesOf = (text: string) =>
  text
    .trimEnd()
    .split('\n')
    .map((line) => JSON.parse(line))

test('only what says nothing of the conversation is written', () => {
  // The prompt is not a listed field, 7 is not a text and NaN is not finite, so those three are
  // left out, while the null outcome stays. The model is cut from 300 characters to 256.
  const observation = {
    sessionId: 's',
    prompt: 'private',
    model: 'm'.repeat(300),
    outcome: null,
    purpose: 7,
    elapsedMs: 12.5,
    preparationMs: Number.NaN,
    overObservationTarget: false,
  }
  expect(JSON.parse(diagnosticLine(observation))).toEqual({
    schema: 1,
    sessionId: 's',
    model: 'm'.repeat(256),
    outcome: null,
    elapsedMs: 12.5,
    overObservationTarget: false,
  })
})

test('what was recorded is there at once; a full file becomes the one before, and the next one ends that', async () => {
  const diagnostics = new SessionRequestDiagnostics(path.join(testFolder(), 'new'), 500)
  const record = (requestId: string) => diagnostics.record({ sessionId: 's', requestId, time: 'now' })
  expect(await diagnostics.snapshot('s')).toMatchObject({ content: '', status: 'not_recorded' })
  record('1')
  diagnostics.record({ sessionId: 'other' })
  // One character past the limit for a session id, so this is dropped before it reaches the queue.
  diagnostics.record({ sessionId: 'x'.repeat(257) })
  const first = await diagnostics.snapshot('s')
  expect(first).toMatchObject({ status: 'available', historyTruncated: false })
  expect(linesOf(first.content)).toMatchObject([{ requestId: '1' }])

  // Lines take 58 or 59 bytes here. Eight make 464, so the ninth would pass 500 and moves them to
  // the previous file. The marker and records 9 to 15 make 481, so the sixteenth rotates again and
  // deletes 1 to 8. What is left begins with the marker before record 9.
  for (let index = 2; index <= 20; index += 1) record(String(index))
  const { content, ...later } = await diagnostics.snapshot('s')
  expect(later).toEqual({ status: 'available', historyTruncated: true, writesFailed: false, queueOverflow: false })
  const lines = linesOf(content)
  expect(lines[0]).toEqual({ type: 'diagnostics/rotation', historyTruncated: true, time: 'now' })
  expect(lines.at(-1)).toMatchObject({ requestId: '20' })
  expect(content.length).toBeLessThan(1000)

  record('last')
  // The record just made is still queued; its write has to run before the removal, or it would
  // bring the file back.
  await diagnostics.forget('s')
  expect(await diagnostics.snapshot('s')).toMatchObject({ content: '', status: 'not_recorded' })
  expect(await diagnostics.snapshot('other')).toMatchObject({ status: 'available' })
})

test('a line that a crash has torn is cut off, and the session knows of it', async () => {
  const folder = testFolder()
  const diagnostics = new SessionRequestDiagnostics(folder)
  diagnostics.record({ sessionId: 's', requestId: '1' })
  await diagnostics.flush()
  const [name] = globSync('*.jsonl', { cwd: folder })
  const file = path.join(folder, name!)
  // A line without its line feed, as an interrupted append leaves it. Reading hides it and reports
  // a partial history; the next write is what cuts it off.
  appendFileSync(file, '{"schema":1,"sess')
  expect(await diagnostics.snapshot('s')).toMatchObject({ status: 'partial', writesFailed: false })
  diagnostics.record({ sessionId: 's', requestId: '2' })
  const { content, ...snapshot } = await diagnostics.snapshot('s')
  expect(snapshot).toMatchObject({ status: 'partial', writesFailed: true, historyTruncated: true })
  expect(linesOf(content)).toMatchObject([{ requestId: '1' }, { type: 'diagnostics/recovery' }, { requestId: '2' }])

  // Nothing is written through a link, nor read.
  renameSync(file, path.join(folder, 'elsewhere'))
  symlinkSync(path.join(folder, 'elsewhere'), file)
  diagnostics.record({ sessionId: 's', requestId: '3' })
  expect(await diagnostics.snapshot('s')).toMatchObject({ content: '', status: 'unavailable' })
  expect(readFileSync(path.join(folder, 'elsewhere'), 'utf8')).toBe(content)
})

test('a caller that records too much, or where nothing can be written, is not held up', async () => {
  const folder = testFolder()
  const diagnostics = new SessionRequestDiagnostics(path.join(folder, 'file'))
  // The loop never yields, so no write can settle meanwhile: 1024 records wait and the last six
  // are refused.
  for (let index = 0; index < 1030; index += 1) diagnostics.record({ sessionId: 's', requestId: `${index}` })
  const { content, ...snapshot } = await diagnostics.snapshot('s')
  expect(linesOf(content)).toHaveLength(1024)
  expect(snapshot).toMatchObject({ status: 'partial', queueOverflow: true })

  // A plain file stands where the folder should be, so the write fails and record still does not
  // throw.
  writeFileSync(path.join(folder, 'taken'), '')
  const refused = new SessionRequestDiagnostics(path.join(folder, 'taken'))
  refused.record({ sessionId: 's' })
  expect(await refused.snapshot('s')).toMatchObject({ status: 'unavailable', writesFailed: true })
})

test('what was recorded of the oldest sessions goes once there are thousands', async () => {
  const folder = testFolder()
  for (let age = 0; age < 2000; age += 1) {
    const file = path.join(folder, `${age}.jsonl`)
    writeFileSync(file, '')
    // A higher number means an older file, since the modification time falls by a second with
    // each.
    utimesSync(file, 1e9 - age, 1e9 - age)
  }
  const diagnostics = new SessionRequestDiagnostics(folder)
  diagnostics.record({ sessionId: 's', requestId: '1' })
  expect(await diagnostics.snapshot('s')).toMatchObject({ status: 'available' })
  const left = new Set(readdirSync(folder))
  // The new session would make 2001 files, so the newest thousand, 0 to 999, stay and its own file
  // is added to them.
  expect([left.size, left.has('999.jsonl'), left.has('1000.jsonl')]).toEqual([1001, true, false])
})
