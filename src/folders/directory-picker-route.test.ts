/*
 * Runs both directory handlers behind a test host, with small functions in place of the dialog and
 * the folder check. Each case compares status and body, and gathers reported causes in an array,
 * which tells failures from plain refusals.
 */
import { expect, test } from 'vitest'
import { hostWithPage, said } from '../common/test-page.ts'
import {
  handleDesktopDirectoryPickerRequest,
  handleDesktopDirectoryValidationRequest,
} from './directory-picker-route.ts'

test('the page gets the chosen folder, or none', async () => {
  // Used up in order: a folder, then null for no choice. The third request finds the list empty,
  // so `shift` gives undefined and `pick` throws.
  const answers = [{ path: '/work', name: 'work' }, null]
  const reported: unknown[] = []
  const pick = async () => {
    const answer = answers.shift()
    if (answer === undefined) throw new Error('no dialog')
    return answer
  }
  const send = await hostWithPage({
    '/pick': (...asked) => handleDesktopDirectoryPickerRequest(...asked, pick, (cause) => reported.push(cause)),
  })
  expect([await said(send('/pick', 'POST')), await said(send('/pick', 'POST'))]).toEqual([
    [200, { selection: { path: '/work', name: 'work' } }],
    [200, { selection: null }],
  ])
  expect(await said(send('/pick', 'POST'))).toEqual([500, { error: 'native directory picker failed' }])
  expect(reported).toEqual([new Error('no dialog')])
  // Refused before `pick` runs, or the empty list would give another 500.
  const elsewhere = { origin: 'http://localhost:1' }
  expect(await said(send('/pick', 'POST', undefined, elsewhere))).toEqual([403, { error: 'forbidden' }])
  expect(await said(send('/pick', 'GET'))).toEqual([405, { error: 'method not allowed' }])
})

const INVALID = [400, { error: 'invalid directory validation request' }]
/** A request of exactly so many bytes. */
const ofBytes = (size: number) => {
  // The frame alone is 26 characters, all ASCII and so one byte each. For 16384 bytes, `more` gets
  // 16358 of them.
  const frame = JSON.stringify({ path: '/work', more: '' }).length
  return { path: '/work', more: 'x'.repeat(size - frame) }
}

// Name, body, expected answer, expected reports. A body that is too large or does not parse is
// reported; one that parses but has the wrong shape gets the same 400 without a report.
test.each<[string, unknown, unknown, number]>([
  ['a folder that may be a workspace', { path: '/work' }, [200, { allowed: true }], 0],
  ['one that may not', { path: ' /other' }, [200, { allowed: false }], 0],
  ['one that can’t be looked at', { path: '/broken' }, [500, { error: 'directory validation failed' }], 1],
  ['the largest body', ofBytes(16384), [200, { allowed: true }], 0],
  ['a larger one', ofBytes(16385), INVALID, 1],
  ['no JSON', '{', INVALID, 1],
  ['a blank path', { path: ' ' }, INVALID, 0],
  ['no object', ['/work'], INVALID, 0],
])('%s', async (_name, body, answer, reports) => {
  const reported: unknown[] = []
  const validate = async (folder: string) => {
    if (folder === '/broken') throw new Error('unreadable')
    return folder === '/work'
  }
  const send = await hostWithPage({
    '/check': (...asked) =>
      handleDesktopDirectoryValidationRequest(...asked, validate, (cause) => reported.push(cause)),
  })
  expect(await said(send('/check', 'POST', body))).toEqual(answer)
  expect(reported).toHaveLength(reports)
})
