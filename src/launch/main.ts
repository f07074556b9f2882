import { enableCompileCache } from 'node:module'

// Compiled code outlives the process; only what is imported after this line profits from it.
enableCompileCache()

try {
  const { run } = await import('./run.ts')
  await run()
} catch (cause) {
  const { handleFatalLauncherFailure } = await import('./fatal-failure.ts')
  await handleFatalLauncherFailure(cause)
}
