/*
 * Pins how describeInput splits a call's arguments into purpose, summary and full text.
 */
import { expect, test } from 'vitest'
import { describeInput } from './tool-input.ts'

// Empty strings drop out, a description that is no string stays a field, and `session_id` and
// `ref` are passed over for the summary.
test.each([
  [{ command: 'ls -l\ncat a', description: 'Look around' }, 'Look around', 'ls -l', 'ls -l\ncat a'],
  [{ path: 'a.txt', limit: 3, note: '' }, '', 'a.txt', 'path: a.txt\nlimit: 3'],
  [{ text: 'a\nb', description: 7 }, '', 'a', 'text: \na\nb\ndescription: 7'],
  [{ session_id: '7f3a', ref: '1:2', value: 'Tea' }, '', 'Tea', 'session_id: 7f3a\nref: 1:2\nvalue: Tea'],
  ['{"broken', '', '{"broken', '{"broken'],
  [undefined, '', '', ''],
])('the call %j in a few words and in full', (input, purpose, summary, full) => {
  expect(describeInput(input)).toEqual({ purpose, summary, full })
})
