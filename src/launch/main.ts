import { keepCompiledCode } from '../common/compiled-code.ts'
import { shareBuiltModules } from './built-modules.ts'

// All files are read by a few threads, and each look at a drive that is gone keeps one of them: with the usual four,
// several conversations on such a drive would stop everything else. Read once, when the first file is.
process.env.UV_THREADPOOL_SIZE ??= '16'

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
