/*
 * Drives askForRecovery with scripted answers and looks at the boxes it showed, the actions it ran
 * and its result. The helper ask records each box and picks a button by its label. It passes a
 * profile on only if one is given, and fills in the name 'work' and an install log holding the
 * install below.
 */
import type { MessageBoxOptions } from 'desktop-webview'
import { expect, test, vi } from 'vitest'
import type { DesktopInstallRecoveryTransaction } from './install-recovery.ts'
import { askForRecovery, type RecoverableProfile } from './native-recovery.ts'

/**
 * Belongs to the profile 'work' and is in the phase that allows both a rollback and a retry.
 */
const install = {
  transactionId: 'transaction',
  packageName: 'x',
  profileName: 'work',
  phase: 'recovery-pending',
  failureReason: 'renderer-timeout',
} as DesktopInstallRecoveryTransaction

/** Answers with the buttons of the given labels, one after the other. */
async function ask(answers: string[], profile?: Partial<RecoverableProfile>) {
  const boxes: MessageBoxOptions[] = []
  const installRecovery = { read: async () => install, requestRetry: vi.fn(), restore: vi.fn() }
  const result = await askForRecovery('token=abc', {
    locale: 'en',
    show: async (box) => {
      boxes.push(box)
      // A label that is not offered gives -1, which no action has, so the question comes again.
      // The answers must therefore end with one that settles the recovery.
      return box.buttons.indexOf(answers[boxes.length - 1]!)
    },
    profile: profile && { name: 'work', installRecovery, ...profile },
  })
  return { result, boxes, installRecovery }
}

test('an install that can be blamed is taken back or tried again', async () => {
  const { result, boxes, installRecovery } = await ask(['Retry once (x)'], {})
  expect(result).toBe('restart')
  expect(installRecovery.requestRetry).toHaveBeenCalledWith('transaction')
  expect(boxes[0]).toMatchObject({
    detail: 'token=****',
    buttons: ['Exit', 'Restart', 'Restore pre-install configuration (x)', 'Retry once (x)'],
  })
})

test('a failed action is told, and another one may be chosen', async () => {
  const restore = vi.fn().mockRejectedValue(new Error('the disk is full'))
  const installRecovery = { read: async () => install, requestRetry: vi.fn(), restore }
  // The failed restore leads to a second box, which the answer 'Exit' closes.
  const { result, boxes } = await ask(['Restore pre-install configuration (x)', 'Exit'], { installRecovery })
  expect(result).toBe('quit')
  expect(restore).toHaveBeenCalledWith('transaction', 'renderer-timeout')
  expect(boxes[1]!.detail).toContain('the disk is full')
})

test("another profile's install is left alone, and the way back to a sound profile is offered", async () => {
  const restoreLastKnownGood = vi.fn()
  // The profile is 'play' while the install is for 'work', so neither rollback nor retry is
  // offered.
  const { result, boxes } = await ask(['Restore last successful Profile'], { name: 'play', restoreLastKnownGood })
  expect(result).toBe('restart')
  expect(restoreLastKnownGood).toHaveBeenCalledOnce()
  expect(boxes[0]!.buttons).toEqual(['Exit', 'Restart', 'Restore last successful Profile'])
})

test('plugins are switched off only after a second yes', async () => {
  const disable = vi.fn()
  const profile = { name: 'play', prepareDisable: async () => disable }
  const label = 'Back up and disable third-party plugins'
  // Three boxes: the choice, the confirmation that is cancelled, and the first question again.
  expect((await ask([label, 'Cancel', 'Exit'], profile)).result).toBe('quit')
  expect(disable).not.toHaveBeenCalled()
  expect((await ask([label, 'Confirm recovery'], profile)).result).toBe('restart')
  expect(disable).toHaveBeenCalledOnce()
})

test('nothing can be changed while a host may still run', async () => {
  // Without a profile, leaving and restarting are all that remains.
  const { boxes } = await ask(['Restart'])
  expect(boxes[0]!.buttons).toEqual(['Exit', 'Restart'])
  expect(boxes[0]!.detail).toMatch(/configuration changes are disabled\.$/)
})
