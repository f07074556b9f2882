import { expect, test, vi } from 'vitest'
import type { DesktopInstallRecoveryTransaction } from '../profiles/backups/install-record.ts'
import {
  notifyProfileRecovery,
  notifySkippedOptionalEntries,
  notifyWindowsVolumeConcerns,
  settleInstallRollback,
} from './start-notices.ts'

test.each([
  ['manual:1', 'clear'],
  ['other-market:1', 'markRollbackNotified'],
] as const)('a rollback of %s is told with the files that it set aside, then %s', async (receiptId, settled) => {
  const log = { clear: vi.fn(), markRollbackNotified: vi.fn(), filesSetAside: () => ['/backups/package.json'] }
  const show = vi.fn().mockRejectedValueOnce(new Error('no display'))
  const transaction = { transactionId: 't', packageName: 'x', receiptId } as DesktopInstallRecoveryTransaction
  const options = { locale: 'en', show, logger: { error: vi.fn() } } as const
  await settleInstallRollback(transaction, log, options)
  expect(log[settled]).not.toHaveBeenCalled()

  await settleInstallRollback(transaction, log, options)
  expect(show.mock.lastCall![0].detail).toMatch(/were set aside:\n\/backups\/package\.json$/)
  expect(log[settled]).toHaveBeenCalledWith('t')
})

test('what a healthy start went on without is told, and never fails it', () => {
  const notify = vi.fn()
  const options = { notify, logger: { error: vi.fn() } }
  notifySkippedOptionalEntries([], options)
  notifySkippedOptionalEntries([{ name: 'one' }, { name: 'two' }], options)
  notifyWindowsVolumeConcerns([{ label: '' }], options)
  notify.mockImplementationOnce(() => {
    throw new Error('no notifications')
  })
  notifyProfileRecovery('good', options)
  expect(notify.mock.calls.map(([{ body }]) => body)).toEqual([
    'one is not installed in this profile and 1 more.',
    'A configured path is on a volume that may break sandboxed commands or plugin installs.',
    'Reopened last-known-good profile good.',
  ])
  expect(options.logger.error).toHaveBeenCalledWith(expect.stringMatching(/profile recovery notification: no notif/))
})
