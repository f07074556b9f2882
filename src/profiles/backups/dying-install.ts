/*
 * Puts counting wrappers around rename and rm of the shared fs promises object, then drives an
 * install recovery store through the course named on the command line. The wrappers must be in
 * place before the course begins, or its first changes would go uncounted. The total reaches
 * stdout only if the process lives to the end.
 */
import fs from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
import path from 'node:path'
import { writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import { DesktopInstallRecoveryStore } from './protected-install.ts'

/**
 * A child process for tests. It takes a protected install through one of the courses below, and dies
 * right before the change of a file that its last argument counts. Without one it tells their number.
 */

const [course, home, deadline] = process.argv.slice(2) as [keyof typeof COURSES, string, string]
const profileDir = path.join(home, 'profile')
let changes = 0

const INSTALL = { packageName: 'x', packageVersion: '1.0.0', receiptId: 'receipt-1' }

const COURSES = {
  async failedInstall() {
    const store = storeOf('generation-1')
    const { transactionId } = await store.begin(INSTALL)
    await changeFiles()
    await store.restoreCurrentInstall(transactionId, 'install-failed')
    await store.clear(transactionId)
  },
  async healthyStart() {
    const { store, transactionId } = await installAndStart()
    await store.markHealthy(transactionId)
    await store.clear(transactionId)
  },
  async failedStart() {
    const { store, transactionId } = await installAndStart()
    await store.recordFailure(transactionId, 'startup-failed')
    await store.restore(transactionId, 'startup-failed')
    await store.clear(transactionId)
  },
}

async function installAndStart() {
  const installing = storeOf('generation-1')
  const { transactionId } = await installing.begin(INSTALL)
  await changeFiles()
  await installing.seal(transactionId)
  const store = storeOf('generation-2')
  await store.claim()
  // Only package.json changes a second time, so a healthy start ends with that file rewritten and
  // the two others as installed.
  await store.rewriteProfile(() => change('package.json', 'rewritten'))
  return { store, transactionId }
}

async function changeFiles(): Promise<void> {
  await change('package.json', 'installed')
  await change('pnpm-lock.yaml', 'installed')
  await change('pnpm-workspace.yaml', 'installed')
}

function change(name: string, text: string): Promise<void> {
  return writeFileAtomic(path.join(profileDir, name), text, { mode: 0o600 })
}

function storeOf(generationId: string): DesktopInstallRecoveryStore {
  return new DesktopInstallRecoveryStore({ userData: home, profileName: 'work', profileDir, generationId })
}

for (const name of ['rename', 'rm'] as const) {
  const real = fs[name] as (...args: unknown[]) => Promise<void>
  Object.assign(fs, {
    [name]: (...args: unknown[]) => {
      changes += 1
      // With a deadline of 3, two calls go through and the third never reaches the real function.
      // SIGKILL can't be caught, so no finally block tidies up. A missing deadline becomes NaN,
      // which equals no count.
      if (changes === Number(deadline)) process.kill(process.pid, 'SIGKILL')
      return real(...args)
    },
  })
}
// Modules that import rename or rm by name see the wrappers only after this call.
syncBuiltinESMExports()
await COURSES[course]()
console.log(changes)
