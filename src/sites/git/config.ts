import { changeSharedText } from '../shared-repository.ts'
import { refuse } from './refuse.ts'

/** Whose commits they are on a computer where Git knows nobody, as is usual for a site's owner. */
const FALLBACK_IDENTITY = { 'user.name': 'Velquarin Desktop', 'user.email': 'desktop@velquarin.invalid' }

/**
 * For an "add" of many files. Each would become a file of its own, which has to be synced alone and cleaned up later, but for
 * large ones: those go into one pack.
 */
export const INTO_ONE_PACK = ['-c', 'core.bigFileThreshold=1']

/**
 * Has every Git put on the disk what it commits there, also that of agents and of people. By itself it leaves new content to the
 * system for a while, and a loss of power could end the repository. Fails where its settings can't be written.
 */
export async function haveGitSyncCommits(gitDir: string): Promise<void> {
  await changeSharedText(gitDir, 'config', (text) => {
    if (!text || /^\s*fsync\b/im.test(text)) return text
    const start = text.endsWith('\n') ? text : `${text}\n`
    return `${start}[core]\n\tfsync = all\n`
  })
}

/** What `config --null --list` says of a key: the last one counts. `bare` stands for a key that is named without a value. */
export function settingIn(config: string, key: string, bare = ''): string | undefined {
  const entry = config.split('\0').findLast((entry) => entry === key || entry.startsWith(`${key}\n`))
  return entry === key ? bare : entry?.slice(key.length + 1)
}

/** A switch there, as Git itself reads it. */
export function configFlag(config: string, key: string): boolean {
  const value = settingIn(config, key, 'true')?.toLowerCase()
  if (value === undefined || ['', 'false', 'no', 'off'].includes(value)) return false
  if (['true', 'yes', 'on'].includes(value)) return true
  if (!/^[+-]?\d+$/.test(value)) refuse('Git 布尔配置无效，请先在项目中核对。')
  return Number(value) !== 0
}

/** What Git has to be told before it can commit. */
export function missingIdentity(config: string): [key: string, value: string][] {
  return Object.entries(FALLBACK_IDENTITY).filter(([key]) => !settingIn(config, key)?.trim())
}

/** The same for one command, as arguments before it. */
export function identityArgs(config: string): string[] {
  return missingIdentity(config).flatMap(([key, value]) => ['-c', `${key}=${value}`])
}
