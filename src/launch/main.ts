import { enableCompileCache } from 'node:module'
import { maskSecrets } from '../common/mask-secrets.ts'
import { stackOf } from '../common/message-of.ts'

// Compiled code outlives the process; only what is imported after this line profits from it.
enableCompileCache()

try {
  const { run } = await import('./run.ts')
  await run()
} catch (cause) {
  process.stderr.write(`kvr-plugin-desktop: fatal launcher failure: ${maskSecrets(stackOf(cause))}\n`)
  const { app } = await import('desktop-webview')
  await app.exit(1)
}
