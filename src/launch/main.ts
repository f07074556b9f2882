import { enableCompileCache } from 'node:module'
import { maskSecrets } from '../common/mask-secrets.ts'
import { messageOf, stackOf } from '../common/message-of.ts'

// Compiled code outlives the process; only what is imported after this line profits from it.
enableCompileCache()

try {
  const { run } = await import('./run.ts')
  await run()
} catch (cause) {
  process.stderr.write(`kvr-plugin-desktop: fatal launcher failure: ${maskSecrets(stackOf(cause))}\n`)
  const { app, showErrorBox } = await import('desktop-webview')
  // Whoever started it by its icon reads nothing else. Without a browser there is no window to tell it in.
  await showErrorBox(app.name, maskSecrets(messageOf(cause))).catch(() => undefined)
  await app.exit(1)
}
