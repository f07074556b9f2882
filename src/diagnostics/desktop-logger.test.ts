/*
 * Checks the logger with a sink that throws at every write: each message must still arrive at
 * standard error.
 */
import { expect, test } from 'vitest'
import { DesktopStderrLogger } from './desktop-logger.ts'

test('messages reach standard error without their secrets and without orders for a terminal, also when the disk is full', () => {
  const said: string[] = []
  const full = {
    write: () => {
      throw new Error('ENOSPC')
    },
  }
  const logger = new DesktopStderrLogger(full, { write: (text) => said.push(text) })
  logger.error('token=abc')
  expect(logger.write('one line\r\n')).toBe(true)
  logger.errorCause('just a\x1b[2J text')
  // `write` drops the line end it was given, so the logger's own makes no empty line.
  expect(said).toEqual(['token=****\n', 'one line\n', 'just a\\u001b[2J text\n'])
})
