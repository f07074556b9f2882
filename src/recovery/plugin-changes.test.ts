/*
 * Tests the recovery controller the way a page would use it: take a snapshot, preview a change by
 * id, execute the preview, then read the files. `failedStart` builds one failed start of "work" in
 * a test folder and exposes the clock and the current generation as plain objects that a test can
 * change at any moment. `failedInstall` adds an install whose phase allows both rollback and
 * retry. Refusals are told apart by error code, and the marks or the manifest show what was really
 * changed.
 */
import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { posixTest } from '../../tests/posix-test.ts'
import { testFolder, writeFiles } from '../common/test-folder.ts'
import { DesktopInstallRecoveryStore } from '../profiles/backups/protected-install.ts'
import { bundleMarkFiles, readDesktopDisabledBundles } from '../profiles/plugins/disabled-bundles.ts'
import type { DesktopStartupRecoveryControllerOptions } from './plugin-changes.ts'
import { DesktopStartupRecoveryController } from './plugin-changes.ts'

const MANIFEST = 'home/profiles/work/package.json'
const manifest = (...bundles: string[]) => ({ kvr: { profile: { bundles } } })

/** A failed start of the profile "work". */
function failedStart(more: Partial<DesktopStartupRecoveryControllerOptions> = {}) {
  const folder = testFolder({
    [MANIFEST]: manifest('@kestrove-ai/kvr-base', 'x', 'y', 'off'),
    'data/plugin-management/state.json': { version: 1, profiles: [{ profileName: 'work', disabledBundles: ['off'] }] },
  })
  const userData = path.join(folder, 'data')
  const log = (generationId: string) =>
    new DesktopInstallRecoveryStore({
      userData,
      profileName: 'work',
      profileDir: path.join(folder, 'home/profiles/work'),
      generationId,
    })
  const clock = { now: Date.parse('2027-01-01') }
  // `currentGeneration` hands out this very object, so changing a field ends or revives the start
  // for the controller.
  const current = { profileName: 'work', generationId: 'generation-2' }
  const lines: string[] = []
  const controller = new DesktopStartupRecoveryController({
    pluginState: { profileName: 'work', homeDir: path.join(folder, 'home'), userData },
    generationId: 'generation-2',
    installRecovery: log('generation-2'),
    currentGeneration: () => current,
    logger: { error: (text) => lines.push(text) },
    now: () => clock.now,
    ...more,
  })
  return {
    controller,
    clock,
    current,
    lines,
    manifestText: () => readFileSync(path.join(folder, MANIFEST), 'utf8'),
    write: (files: Record<string, unknown>) => writeFiles(folder, files),
    // Reads the second mark file, the one that recovery writes to. "off" stays absent until
    // everything is disabled, because before that it is marked in the other file.
    marks: () => [...readDesktopDisabledBundles(bundleMarkFiles(userData)[1], 'work')],
    // Takes a snapshot of its own and still fits ids from earlier ones, since an id stays the same
    // while its package is listed.
    bundle: async (name: string) =>
      (await controller.snapshot()).bundles.find(({ packageName }) => packageName === name)!.bundleId,
    /** An install whose first start has failed. */
    async failedInstall() {
      // The first generation begins and seals the install around the manifest change; the second
      // claims it and records the failure. That leaves the phase at `recovery-pending`, the one
      // phase that offers a retry.
      const installing = log('generation-1')
      const { transactionId } = await installing.begin({
        packageName: 'z',
        packageVersion: '1.0.0',
        receiptId: 'manual:1',
      })
      writeFiles(folder, { [MANIFEST]: manifest('@kestrove-ai/kvr-base', 'x', 'y', 'off', 'z') })
      await installing.seal(transactionId)
      await log('generation-2').claim()
      await log('generation-2').recordFailure(transactionId, 'renderer-failed')
      return transactionId
    },
    log: log('generation-2'),
  }
}

test('a bundle is switched off once it was confirmed, and once only', async () => {
  const { controller, bundle, marks, clock, write } = failedStart({ managedPackageNames: async () => ['y'] })
  await expect(controller.previewDisable('bundle_unknown')).rejects.toMatchObject({ code: 'invalid-target' })
  const { bundles } = await controller.snapshot()
  // The random id is left out, and the rest reads name, status, owner, action. A null action joins
  // as nothing, hence the trailing comma.
  expect(bundles.map(({ bundleId, ...shown }) => Object.values(shown).join())).toEqual([
    '@kestrove-ai/kvr-base,active,core,',
    'x,active,external,disable',
    'y,active,managed,disable',
    'off,disabled,external,',
  ])
  const [base, x, y, off] = bundles.map(({ bundleId }) => bundleId) as [string, string, string, string]
  expect(await bundle('x')).toBe(x)
  await expect(controller.previewDisable(base)).rejects.toMatchObject({ code: 'immutable-target' })
  await expect(controller.previewDisable(off)).rejects.toMatchObject({ code: 'already-disabled' })

  const { previewId, expiresAt } = await controller.previewDisable(x)
  expect(expiresAt).toBe('2027-01-01T00:05:00.000Z')
  expect(await controller.executeDisable(previewId)).toEqual({ action: 'disable', packageName: 'x' })
  await expect(controller.executeDisable(previewId)).rejects.toMatchObject({ code: 'preview-expired' })

  const late = await controller.previewDisable(y)
  // 300,000 ms are the five minutes up to the expiry seen above, so a confirmation is already void
  // at that very moment.
  clock.now += 300_000
  await expect(controller.executeDisable(late.previewId)).rejects.toMatchObject({ code: 'preview-expired' })
  const gone = await controller.previewDisable(y)
  // The preview is fresh, but "y" leaves the manifest before it is used, and executing looks
  // again.
  write({ [MANIFEST]: manifest('x') })
  await expect(controller.executeDisable(gone.previewId)).rejects.toMatchObject({ code: 'invalid-target' })
  // This snapshot no longer lists "y" and forgets its id.
  await controller.snapshot()
  await expect(controller.previewDisable(y)).rejects.toMatchObject({ code: 'invalid-target' })
  expect(marks()).toEqual(['x'])
})

test('one change at a time; the one that has to wait can still be made', async () => {
  const { controller, bundle, marks } = failedStart()
  const one = await controller.previewDisable(await bundle('x'))
  const other = await controller.previewDisable(await bundle('y'))
  // Not awaited: the call runs as far as its first pending read, and by then the operation flag is
  // set. The second call meets the flag before its confirmation is taken, so that confirmation
  // still works below.
  const first = controller.executeDisable(one.previewId)
  await expect(controller.executeDisable(other.previewId)).rejects.toMatchObject({ code: 'operation-in-progress' })
  await first
  await controller.executeDisable(other.previewId)
  expect(marks()).toEqual(['x', 'y'])
})

test('an install is taken back, with what somebody has changed since set aside', async () => {
  const { controller, failedInstall, manifestText, write } = failedStart()
  const before = manifestText()
  const recoveryId = await failedInstall()
  const { pendingInstall } = await controller.snapshot()
  expect(pendingInstall).toEqual({
    recoveryId,
    packageName: 'z',
    packageVersion: '1.0.0',
    phase: 'recovery-pending',
    rollbackAvailable: true,
    retryAvailable: true,
  })
  await expect(controller.previewDisableAll()).rejects.toThrow(/^Resolve the protected installation/)

  // Somebody's edit after the install was sealed. It isn't even JSON, which doesn't stop the
  // rollback: the controller checks the install record for it, not the bundles.
  write({ [MANIFEST]: 'mine' })
  const { previewId } = await controller.previewRollback(recoveryId)
  const result = await controller.executeInstallAction(previewId)
  expect(result).toMatchObject({ action: 'rollback', packageName: 'z', status: 'restored' })
  expect(manifestText()).toBe(before)
  const [aside] = result.action === 'rollback' ? result.filesSetAside : []
  expect(readFileSync(aside!, 'utf8')).toBe('mine')
  expect((await controller.snapshot()).pendingInstall).toBeUndefined()
})

test('an install gets one more start, unless another process has decided meanwhile', async () => {
  const { controller, failedInstall, log } = failedStart()
  const recoveryId = await failedInstall()
  // Both have seen `recovery-pending`. The first turns the phase into `retry-requested`, so the
  // second no longer matches what its user saw, just as if another process had acted.
  const previews = [await controller.previewRetry(recoveryId), await controller.previewRetry(recoveryId)]
  expect(await controller.executeInstallAction(previews[0]!.previewId)).toMatchObject({ status: 'retry-requested' })
  await expect(controller.executeInstallAction(previews[1]!.previewId)).rejects.toMatchObject({
    code: 'preview-expired',
  })
  expect(await log.read()).toMatchObject({ phase: 'retry-requested' })
  await expect(controller.previewRetry(recoveryId)).rejects.toMatchObject({ code: 'invalid-target' })
})

test('all that was added goes at once, and a copy stays', async () => {
  const { controller, marks } = failedStart()
  const voided = await controller.previewDisableAll()
  // The bulk confirmations hold one entry, so this second preview voids the first.
  const id = await controller.previewDisableAll()
  await expect(controller.executeDisableAll(voided)).rejects.toMatchObject({ code: 'preview-expired' })
  const backup = await controller.executeDisableAll(id)
  expect(existsSync(path.join(backup, 'package.json'))).toBe(true)
  expect(marks()).toEqual(['off', 'x', 'y'])
})

posixTest('damaged marks fail no start for good', async () => {
  const { controller, marks, write, lines } = failedStart()
  write({ 'data/startup-recovery/state.json': '{', 'data/plugin-management/state.json': '{' })
  await expect(controller.snapshot()).rejects.toMatchObject({ code: 'state-unavailable' })
  // To authorize this, the controller reads the install record and not the bundle inventory, so
  // damaged marks don't block the way out.
  await controller.executeDisableAll(await controller.previewDisableAll())
  expect(marks()).toEqual(['off', 'x', 'y'])
  // "x", "y" and "off" are gone from the list, not merely disabled.
  expect((await controller.snapshot()).bundles.every(({ owner }) => owner === 'core')).toBe(true)
  expect(lines.at(-1)).toContain('plugin-management/state.json.unreadable')
})

test('nothing is changed for a start that is over', async () => {
  const { controller, bundle, current, marks } = failedStart()
  const { previewId } = await controller.previewDisable(await bundle('x'))
  current.profileName = 'other'
  await expect(controller.executeDisable(previewId)).rejects.toMatchObject({ code: 'generation-changed' })
  // Made current again, so the next refusal can come from `dispose` alone.
  current.profileName = 'work'
  controller.dispose()
  await expect(controller.snapshot()).rejects.toMatchObject({ code: 'generation-changed' })
  expect(marks()).toEqual([])
})

test('a failure is told without its cause, which the log has', async () => {
  const { controller, write, lines } = failedStart()
  write({ [MANIFEST]: '{' })
  await expect(controller.snapshot()).rejects.toThrow('Desktop recovery state is unavailable.')
  expect(lines[0]).toContain('invalid active profile manifest')
})
