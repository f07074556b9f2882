/*
 * Settles the same rollback twice, first with a dialog that fails and then with one that opens, to
 * show that the record changes only after the notice was shown.
 */
import { expect, test, vi } from 'vitest'
import type { DesktopInstallRecoveryTransaction } from './install-recovery.ts'
import { settleInstallRollback } from './startup-notices.ts'

test.each([
  ['manual:1', 'clear'],
  ['other-market:1', 'markRollbackNotified'],
] as const)('a rollback of %s is told with the files that it set aside, then %s', async (receiptId, settled) => {
  const log = { clear: vi.fn(), markRollbackNotified: vi.fn(), filesSetAside: () => ['/backups/package.json'] }
  // Only the first call rejects; the second returns undefined, which still counts as shown because
  // nobody reads the dialog's answer.
  const show = vi.fn().mockRejectedValueOnce(new Error('no display'))
  const transaction = { transactionId: 't', packageName: 'x', receiptId } as DesktopInstallRecoveryTransaction
  const options = { locale: 'en', show, logger: { error: vi.fn() } } as const
  await settleInstallRollback(transaction, log, options)
  expect(log[settled]).not.toHaveBeenCalled()

  await settleInstallRollback(transaction, log, options)
  expect(show.mock.lastCall![0].detail).toMatch(/were set aside:\n\/backups\/package\.json$/)
  expect(log[settled]).toHaveBeenCalledWith('t')
})
