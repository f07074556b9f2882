/*
 * Checks that a long tool output is cut for pages while the full text can still be read from the
 * event itself, and that a short one is left alone.
 */
import { expect, test } from 'vitest'
import type { SessionEvent, ToolResult } from './contract.ts'
import { outputOf, shortened } from './tool-outputs.ts'

const event = (result: Partial<ToolResult>): SessionEvent => ({
  seq: 1,
  time: '',
  type: 'tool/result',
  data: { turn: 't', result: { callId: 'c', name: 'bash', failed: false, content: [], ...result } },
})

test('pages get the ends of a long output and how the call went, and the whole of it when they ask', () => {
  // These are 100,009 characters, of which 1000 from the beginning and 2000 from the end remain.
  // `stdout` is too long for a short field and goes, which keeps the JSON below 4000.
  const text = `first${'x'.repeat(100_000)}last`
  const image = { type: 'image', attachment: {} } as ToolResult['content'][number]
  const long = event({
    content: [{ type: 'text', text }, image],
    value: { exitCode: 1, timedOut: false, stdout: text },
  })
  const sent = shortened(long)
  expect(JSON.stringify(sent).length).toBeLessThan(4000)
  expect(sent).toMatchObject({
    data: { result: { leftOutAt: 1000, value: { exitCode: 1, timedOut: false }, content: [{ type: 'text' }, image] } },
  })
  expect(outputOf([long], 'c')).toBe(text)

  const short = event({ content: [{ type: 'text', text: 'done' }], value: { exitCode: 0 } })
  // Four characters are under the limit, so the very same object comes back.
  expect(shortened(short)).toBe(short)
})
