import { lstatSync, mkdirSync } from 'node:fs'
import { enableCompileCache } from 'node:module'
import { tmpdir } from 'node:os'
import path from 'node:path'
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

/** Compiled code outlives the process. Where everybody may keep temporary files, another user's would run here. */
function keepCompiledCode(): void {
  const user = process.getuid?.() ?? 0
  const folder = path.join(tmpdir(), `velquarin-code-${user}`)
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    if (lstatSync(folder).uid === user) enableCompileCache(folder)
  } catch {
    // The start takes longer.
  }
}
