import type { MessageBoxOptions } from 'desktop-webview'
import { expect, test, vi } from 'vitest'
import type { NativeFatalRecoveryOperations } from './recovery-dialog.ts'
import { NativeFatalRecovery } from './recovery-dialog.ts'

const DISABLE = 'Back up and disable third-party plugins'

/** Answers with the buttons of the given labels, one after the other; another one is answered by a number. */
async function ask(answers: (string | number)[], operations: Partial<NativeFatalRecoveryOperations> = {}) {
  const boxes: MessageBoxOptions[] = []
  const show = async (box: MessageBoxOptions) => {
    boxes.push(box)
    const answer = answers[boxes.length - 1]!
    return typeof answer === 'number' ? answer : box.buttons.indexOf(answer)
  }
  const writeReport = () => Promise.reject(new Error('no report'))
  const recovery = new NativeFatalRecovery({ locale: 'en', show, writeReport, ...operations })
  const outcomes = await Promise.all([recovery.run('token=abc'), recovery.run('another failure')])
  return { outcomes, boxes }
}

test('every failure shares one question, whose answer by default is another start', async () => {
  const { outcomes, boxes } = await ask([2, 'Restart'], { writeReport: async () => '/logs/diagnostics.zip' })
  expect(outcomes).toEqual(['restart', 'restart'])
  expect(boxes).toHaveLength(2)
  expect(boxes[0]).toMatchObject({
    detail: 'token=****\n\n/logs/diagnostics.zip',
    buttons: ['Exit', 'Restart'],
    defaultId: 1,
    cancelId: 0,
  })
})

test('diagnostics that take too long keep nobody from being asked', async () => {
  const { outcomes, boxes } = await ask(['Exit'], { writeReport: () => new Promise(() => undefined) })
  expect(outcomes).toEqual(['quit', 'quit'])
  expect(boxes[0]!.detail).toBe('token=****')
})

test('plugins are switched off only after a second yes, and a failure is told', async () => {
  const disable = vi.fn().mockRejectedValueOnce(new Error('the disk is full'))
  const confirmed = [DISABLE, 'Confirm recovery']
  const answers = [DISABLE, 'Cancel', ...confirmed, ...confirmed]
  const { outcomes, boxes } = await ask(answers, { prepareDisable: async () => disable })
  expect(outcomes[0]).toBe('restart')
  expect(disable).toHaveBeenCalledTimes(2)
  expect(boxes[4]!.detail).toContain('the disk is full')
})

test('an install that waits for its verdict is taken back in place of that', async () => {
  const pendingInstall = { packageName: 'x', restore: vi.fn() }
  const { boxes } = await ask(['Restore pre-install configuration (x)'], { pendingInstall, prepareDisable: vi.fn() })
  expect(pendingInstall.restore).toHaveBeenCalledOnce()
  expect(boxes[0]!.buttons).toHaveLength(3)
})
