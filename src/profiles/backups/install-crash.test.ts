/*
 * Kills a child process before each of its counted file changes in turn, and checks what a new
 * store then makes of the profile. A run without a death tells how many changes there are, and one
 * run for each of them follows. Their outcomes, in the order of the deaths, are reduced to the
 * distinct stages and compared with the expected list.
 */
import { execFile } from 'node:child_process'
import { chmodSync, existsSync, readFileSync, statSync } from 'node:fs'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect } from 'vitest'
import { posixTest } from '../../../tests/posix-test.ts'
import { testFolder } from '../../common/test-folder.ts'
import { DesktopInstallRecoveryStore } from './protected-install.ts'

const CHILD = fileURLToPath(new URL('./dying-install.ts', import.meta.url))

/** Runs a course until its `deadline`-th change and answers how the next start leaves the profile. */
async function nextStartAfter(course: string, deadline = 0): Promise<{ outcome: string; changes: number }> {
  // There is no pnpm-workspace.yaml at first, so a restore has to remove that file and not just
  // put old bytes back. The modes set below differ from the 600 of the installer, so they have to
  // come back as well.
  const home = testFolder({ 'profile/package.json': 'before ü', 'profile/pnpm-lock.yaml': 'before' })
  const profileDir = path.join(home, 'profile')
  chmodSync(path.join(profileDir, 'package.json'), 0o640)
  chmodSync(path.join(profileDir, 'pnpm-lock.yaml'), 0o644)
  const changes = await new Promise<number>((resolve, reject) => {
    // A killed child is a result here, not a failure: its empty stdout becomes 0 changes. Other
    // errors reject with what the child wrote to stderr.
    execFile(process.execPath, [CHILD, course, home, `${deadline}`], (error, stdout, stderr) =>
      error && error.signal !== 'SIGKILL' ? reject(new Error(stderr)) : resolve(Number(stdout)),
    )
  })

  const store = new DesktopInstallRecoveryStore({
    userData: home,
    profileName: 'work',
    profileDir,
    generationId: 'next-start',
  })
  const claim = await store.claim()
  // A prompt is answered with a rollback, as if the user had chosen it; other claims are reported
  // by their own name.
  const action =
    claim.action === 'prompt'
      ? (await store.restore(claim.transaction.transactionId, 'startup-failed')).status
      : claim.action
  const files = ['package.json', 'pnpm-lock.yaml', 'pnpm-workspace.yaml'].map((name) => {
    const file = path.join(profileDir, name)
    return existsSync(file) ? `${readFileSync(file, 'utf8')} ${(statSync(file).mode & 0o777).toString(8)}` : '-'
  })
  const aside = 'transaction' in claim ? store.filesSetAside(claim.transaction.transactionId) : []
  if (aside.length) files.push(`aside: ${aside.map((file) => readFileSync(file, 'utf8')).join(' ')}`)
  return { outcome: `${action}: ${files.join(', ')}`, changes }
}

const BEFORE = 'before ü 640, before 644, -'
const INSTALLED = 'installed 600, installed 600, installed 600'
const REWRITTEN = 'rewritten 600, installed 600, installed 600'

// Nobody can tell what a killed installer wrote from what a person wrote, so that is set aside.
const UNTIL_INSTALLED = [
  `none: ${BEFORE}`,
  `restored: ${BEFORE}`,
  `restored: ${BEFORE}, aside: installed`,
  `restored: ${BEFORE}, aside: installed installed`,
  `restored: ${BEFORE}, aside: installed installed installed`,
]

posixTest.each([
  [
    'failedInstall',
    // What is not yet taken back is whole, so the next start tries it like any install.
    [...UNTIL_INSTALLED, `verify: ${INSTALLED}`, `restored: ${BEFORE}`, `terminal: ${BEFORE}`, `none: ${BEFORE}`],
  ],
  [
    'healthyStart',
    [...UNTIL_INSTALLED, `verify: ${INSTALLED}`, `restored: ${BEFORE}`, `terminal: ${REWRITTEN}`, `none: ${REWRITTEN}`],
  ],
  [
    'failedStart',
    [...UNTIL_INSTALLED, `verify: ${INSTALLED}`, `restored: ${BEFORE}`, `terminal: ${BEFORE}`, `none: ${BEFORE}`],
  ],
])('whenever a process dies in a %s, the next start finds its way', async (course, expected) => {
  const { outcome, changes } = await nextStartAfter(course)
  // The count in the child starts at 1, so the deadlines run from 1 to `changes`, and the 0 of the
  // first run never matches.
  const deaths = await Promise.all(Array.from({ length: changes }, (_, index) => nextStartAfter(course, index + 1)))
  const outcomes = [...deaths.map((death) => death.outcome), outcome]
  // Only equal neighbours collapse: none, none, restored becomes none, restored. A stage that
  // comes back after another one still shows twice, as `restored` with the old files does in these
  // lists.
  expect(outcomes.filter((each, index) => each !== outcomes[index - 1])).toEqual(expected)
})
