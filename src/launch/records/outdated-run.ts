import { statSync } from 'node:fs'
import path from 'node:path'
import { builtModule } from '../../common/package-paths.ts'
import { inUserData } from '../../common/user-data.ts'
import { readStoredRun } from '../../diagnostics/crash-evidence.ts'

/** The run that lasts, if the application's files were replaced after its start: it stays the former version. */
export function outdatedRun(userData: string): { pid: number } | undefined {
  try {
    const run = readStoredRun(inUserData(userData, 'crashEvidence'))
    // Every new file of a build or a release changes the folder.
    const updatedAt = statSync(path.dirname(builtModule('main'))).mtimeMs
    return typeof run === 'object' && Date.parse(run.startedAt) < updatedAt ? run : undefined
  } catch {
    return undefined
  }
}
