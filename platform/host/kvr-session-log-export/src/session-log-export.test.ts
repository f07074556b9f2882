/*
 * Stores a small family of sessions in a scripted host and checks which entries an export yields,
 * in what order and under which paths. `entriesOf` drains the generator into an array, so a
 * refusal shows up as a rejected promise.
 */
import { Readable } from 'node:stream'
import { createUserMessage } from '@kestrove-ai/kvr-llm'
import { expect, test } from 'vitest'
import { scriptedHome, startHost } from '../../kvr-agent/src/scripted-host.ts'
import { sessionLogEntries, sessionLogSources } from './index.ts'

test('a log comes with its images and, when asked for, with those of its subagents', async () => {
  await scriptedHome()
  const { root } = await startHost()
  // `latin1` turns each character into one byte; as UTF-8, `\x89` would become two and the
  // signature would be broken.
  const png = Buffer.from('\x89PNG\r\n\x1a\n\0\0\0\rIHDR\0\0\0\x01\0\0\0\x01', 'latin1')
  const attachment = await root.attachments.saveImage({ data: png })
  const message = createUserMessage({ content: [{ type: 'image', attachment }], source: { kind: 'user' } })
  const parent = await root.sessions.create({ id: 'parent' })
  parent.append({ type: 'user/message', data: { turn: 't', ...message } })
  await root.sessions.create({ id: 'child', parentSession: 'parent', origin: 'subagent' })
  await root.sessions.create({ id: 'grandchild', parentSession: 'child', origin: 'subagent' })
  await root.sessions.create({ id: 'other' })

  const entriesOf = (id: string, includeDescendants = false) =>
    Readable.from(sessionLogEntries(sessionLogSources(root)!, id, { includeDescendants })).toArray()
  const entries = await entriesOf('parent', true)
  // A session's own log and images come before its subagents, and each generation nests its folder
  // in that of its parent. `other` has no parent and stays out.
  expect(entries.map(({ path }) => path)).toEqual([
    'session.jsonl',
    `attachments/${attachment.attachmentId}.png`,
    'subagents/child/session.jsonl',
    'subagents/child/subagents/grandchild/session.jsonl',
  ])
  const [log, image] = entries as { data: Buffer }[]
  expect(JSON.parse(String(log!.data).split('\n')[0]!)).toMatchObject({ id: 'parent' })
  expect(String(log!.data)).toContain('user/message')
  expect(image!.data.equals(png)).toBe(true)
  expect(await entriesOf('other')).toHaveLength(1)
  expect(await entriesOf('gone')).toEqual([])
  await expect(entriesOf('../parent')).rejects.toThrow('invalid session id')
})
