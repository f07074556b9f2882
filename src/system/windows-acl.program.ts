import { fileURLToPath } from 'node:url'
import { PLAIN_SCRIPT_SWITCH } from 'desktop-webview/constants'
import { messageOf } from '../common/message-of.ts'

// Started by the desktop's program in plain-script mode: takes that mode out of the environment, which
// the sandboxed command inherits, and goes on as the host's own runner.
try {
  const [executable, , requested, ...args] = process.argv as [string, ...string[]]
  for (const name of Object.keys(process.env)) if (name.toUpperCase() === PLAIN_SCRIPT_SWITCH) delete process.env[name]
  const runner = import.meta.resolve('@kestrove-ai/kvr-sandbox-windows-acl/runner')
  const file = fileURLToPath(runner)
  if (requested !== file) throw new Error('desktop trampoline received an unexpected ACL runner')
  process.argv = [executable, file, ...args]
  await import(runner)
} catch (error) {
  process.stderr.write(`windows-acl-run: desktop trampoline: ${messageOf(error)}\n`)
  process.exitCode = 127
}
