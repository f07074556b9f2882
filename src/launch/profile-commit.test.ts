import { readFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { testFolder, writeFiles } from '../common/test-folder.ts'
import { DesktopInstallRecoveryStore } from '../profiles/backups/protected-install.ts'
import { beginDesktopProfileStartup, readDesktopProfileState } from '../profiles/profile-selection-state.ts'
import { DesktopStartupStateCommit } from './profile-commit.ts'

const manifest = { kvr: { profile: { bundles: ['@kestrove-ai/kvr-base', '@kestrove-ai/kvr-web-app'] } } }

/** A start of the profile "work" that has to verify a plugin install. */
async function startWithInstall(stopped = true) {
  const home = testFolder({ 'profiles/work/package.json': manifest })
  const userData = path.join(home, 'user')
  writeFiles(home, {
    'user/profile-selection/state.json': { version: 1, active: 'desktop', pending: 'work', lastKnownGood: 'desktop' },
  })
  const store = (generationId: string) =>
    new DesktopInstallRecoveryStore({
      userData,
      profileName: 'work',
      profileDir: path.join(home, 'profiles', 'work'),
      generationId,
    })
  const installing = store('generation-1')
  const { transactionId } = await installing.begin({
    packageName: 'x',
    packageVersion: '1.0.0',
    receiptId: 'receipt:1',
  })
  await installing.seal(transactionId)

  const installRecovery = store('generation-2')
  const lines: string[] = []
  const commit = new DesktopStartupStateCommit({
    profile: beginDesktopProfileStartup(userData, home),
    userData,
    installRecovery,
    quiesceForRecovery: async () => stopped,
    logger: { error: (text) => lines.push(text) },
  })
  commit.observeInstallRecoveryClaim(await installRecovery.claim())
  return {
    commit,
    installRecovery,
    lines,
    selection: () => readDesktopProfileState(userData),
    userData,
  }
}

test('a healthy start confirms the install, then promotes the profile, then forgets the install', async () => {
  const { commit, installRecovery, selection } = await startWithInstall()
  await commit.commitHealthy()
  expect(selection()).toMatchObject({ active: 'work', lastKnownGood: 'work' })
  expect(await installRecovery.read()).toBeUndefined()
})

test('an install that cannot be confirmed leaves the profile unpromoted', async () => {
  const { commit, installRecovery, userData } = await startWithInstall()
  await installRecovery.recordFailure((await installRecovery.read())!.transactionId, 'renderer-timeout')
  const before = readFileSync(path.join(userData, 'profile-selection/state.json'), 'utf8')
  await expect(commit.commitHealthy()).rejects.toThrow('is not verifying in this generation')
  expect(readFileSync(path.join(userData, 'profile-selection/state.json'), 'utf8')).toBe(before)
})

test('a failed start charges the install only when the host has stopped', async () => {
  const failure = { appReady: true, failureReason: 'renderer-failed' } as const
  const safe = await startWithInstall()
  expect(await safe.commit.commitFailure(failure)).toEqual({
    route: 'protected-install-recovery',
    recoveryActionsSafe: true,
  })
  expect(await safe.installRecovery.read()).toMatchObject({
    phase: 'recovery-pending',
    failureReason: 'renderer-failed',
  })
  expect(safe.lines[0]).toMatch(/plugin install x \(.+\) requires recovery after renderer-failed$/)
  expect(safe.commit.restoreLastKnownGoodProfile()).toBe('desktop')

  const unsafe = await startWithInstall(false)
  expect(await unsafe.commit.commitFailure(failure)).toEqual({
    route: 'protected-install-recovery',
    recoveryActionsSafe: false,
  })
  expect(await unsafe.installRecovery.read()).toMatchObject({ phase: 'verifying' })
})
