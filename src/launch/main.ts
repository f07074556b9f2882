import { keepCompiledCode } from '../common/compiled-code.ts'
import { shareBuiltModules } from './built-modules.ts'

// Only what is imported after these lines profits from them.
keepCompiledCode()
shareBuiltModules()

try {
  const { run } = await import('./run.ts')
  await run()
} catch (cause) {
  const { handleFatalLauncherFailure } = await import('./fatal-failure.ts')
  await handleFatalLauncherFailure(cause)
}
