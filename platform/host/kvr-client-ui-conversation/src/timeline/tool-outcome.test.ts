/*
 * Pins which look and text outcomeOf gives to calls that have a result; the values for the text
 * are not compared.
 */
import { expect, test } from 'vitest'
import { outcomeOf } from './tool-outcome.ts'

/**
 * A command that succeeded; each row changes only what makes it end otherwise.
 */
const command = { kind: 'foreground', exitCode: 0, signal: null, timedOut: false, aborted: false }

test.each([
  ['succeeded', { value: command }, undefined],
  ['failed by its exit code', { value: { ...command, exitCode: 3 } }, 'failed tool.exit'],
  ['killed', { value: { ...command, exitCode: null, signal: 'SIGKILL' } }, 'failed tool.signal'],
  ['too slow', { value: { ...command, exitCode: null, timedOut: true } }, 'failed tool.timedOut'],
  ['stopped by the user', { value: { ...command, exitCode: null, aborted: true } }, 'quiet turn.stopped'],
  ['a tool that failed', { failed: true }, 'failed tool.failed'],
  ['rejected, which is no failure', { value: { kind: 'rejected' }, failed: true }, 'quiet tool.rejected'],
])('a call that %s', (_, rest, told) => {
  // `rest` comes last so that a row can override `failed`. A result is present, so the `true` for
  // a running turn decides nothing here.
  const outcome = outcomeOf({ result: { callId: 'c', name: 'bash', content: [], failed: false, ...rest } }, true)
  expect(outcome && `${outcome.look} ${outcome.text}`).toBe(told)
})
