/*
 * Lets an error go uncaught in a child process, because `installFailLoud` ends the process it is
 * installed in.
 */
import { spawnSync } from 'node:child_process'
import { expect, test } from 'vitest'

test.each([
  [`setImmediate(() => { throw new Error('thrown') })`, 'thrown'],
  [`Promise.reject(new Error('rejected'))`, 'rejected'],
])('%s ends the process after the hook', (failure, message) => {
  const library = JSON.stringify(import.meta.resolve('@kestrove-ai/kvr-app-boot'))
  const script = `
    import { installFailLoud } from ${library}
    installFailLoud('app', process, async (cause) => {
      await new Promise((done) => setTimeout(done, 5))
      console.log('saved ' + cause.message)
      throw new Error('hook failed')
    })
    setInterval(() => {}, 1000)
    ${failure}`
  const { status, stdout, stderr } = spawnSync(process.execPath, ['--input-type=module', '-e', script], {
    encoding: 'utf8',
  })
  // The interval would keep the child alive, so status 1 comes from the handler, and `saved` shows
  // that it waited for the hook.
  expect({ status, stdout }).toEqual({ status: 1, stdout: `saved ${message}\n` })
  // The cause is reported before the hook's own failure.
  expect(stderr).toMatch(new RegExp(`^app: Error: ${message}\\n[^]*\\napp: Error: hook failed\\n`))
})
