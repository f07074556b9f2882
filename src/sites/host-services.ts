import type { SubprocessService } from '@kestrove-ai/kvr-subprocess'
import { isRecord, isTextList } from '../common/records.ts'
import type { DesktopPnpmBootstrap } from '../runtimes/pnpm-bootstrap.ts'

/** A profile may bring services of its own; these say whether one is of use to local sites. */
export function isLocalSiteSubprocess(value: unknown): value is SubprocessService {
  return isRecord(value) && typeof value.resolveExecutable === 'function' && typeof value.spawn === 'function'
}

const PNPM_PATHS = ['appExecutable', 'pnpmBinPath', 'nodeBinDir', 'nodeShimPath', 'clearEnvironmentPath']

export function isDesktopPnpmBootstrap(value: unknown): value is DesktopPnpmBootstrap {
  return isRecord(value) && PNPM_PATHS.every((name) => typeof value[name] === 'string')
}

export function isDesktopGitBootstrap(value: unknown): value is { gitExecutable: string; pathDirs: string[] } {
  return isRecord(value) && typeof value.gitExecutable === 'string' && isTextList(value.pathDirs)
}
