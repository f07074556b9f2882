/*
 * Kills the child processes under an open recovery window and checks that its run settles as
 * 'unavailable', which is not an answer by the user.
 */
import { readFileSync } from 'node:fs'
import { allWindows } from 'desktop-webview'
import { expect, test, vi } from 'vitest'
import { startWebview } from '../common/test-webview.ts'
import { DesktopStartupRecoveryWindow } from './recovery-window.ts'

startWebview()

test.skipIf(process.platform !== 'linux')('a window whose browser ends was not closed by its user', async () => {
  const recovery = new DesktopStartupRecoveryWindow({
    locale: 'en',
    failureStage: 'host-boot',
    failureDetail: '',
    hidden: true,
    exportDiagnostics: async () => '/logs/diagnostics.zip',
  })
  const result = recovery.run()
  // The page must be up first, so that the kill hits a window in use.
  await vi.waitFor(async () =>
    expect(await allWindows()[1]!.page.runScript('document.body.innerText')).toContain('diagnostics.zip'),
  )
  // Linux lists here, separated by spaces, the children that the main thread started; its thread
  // id equals the process id.
  const browsers = readFileSync(`/proc/self/task/${process.pid}/children`, 'utf8').trim().split(' ')
  for (const browser of browsers) process.kill(Number(browser), 'SIGKILL')
  expect(await result).toBe('unavailable')
})
