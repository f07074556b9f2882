import { access } from 'node:fs'
import { keepCompiledCode } from '../common/compiled-code.ts'
import { shareBuiltModules } from './built-modules.ts'

// All files are read by a few threads, and each look at a drive that is gone keeps one of them: with the usual four,
// several conversations on such a drive would stop everything else. The first look at a file starts them all. Programs
// that start from here keep their own number: a site's build would work on four times as many images at once.
if (process.env.UV_THREADPOOL_SIZE === undefined) {
  process.env.UV_THREADPOOL_SIZE = '16'
  access(process.execPath, () => undefined)
  delete process.env.UV_THREADPOOL_SIZE
}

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
