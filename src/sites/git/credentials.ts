import path from 'node:path'
import type { LocalSiteGitRuntime } from '../site.ts'

/** Before every command that reaches a remote: of all credential helpers, only the packaged one is asked. */
export const SITE_GIT_CREDENTIAL_ARGS = ['-c', 'credential.helper=', '-c', 'credential.helper=manager'] as const

/** What every run of Git has beside its environment. */
export const SITE_GIT_MANNERS = {
  // Without a login Git would next ask through whatever dialog the desktop has set for it.
  GIT_ASKPASS: '',
  // Failures are known by their English texts.
  LANGUAGE: 'en',
} as const

/** They would lead Git to another repository, or change what it does in this one. */
const LOCAL_GIT_ENV = [
  'GIT_ALTERNATE_OBJECT_DIRECTORIES',
  'GIT_CONFIG',
  'GIT_CONFIG_PARAMETERS',
  'GIT_CONFIG_COUNT',
  'GIT_OBJECT_DIRECTORY',
  'GIT_DIR',
  'GIT_WORK_TREE',
  'GIT_IMPLICIT_WORK_TREE',
  'GIT_GRAFT_FILE',
  'GIT_INDEX_FILE',
  'GIT_NO_REPLACE_OBJECTS',
  'GIT_REPLACE_REF_BASE',
  'GIT_PREFIX',
  'GIT_INTERNAL_SUPER_PREFIX',
  'GIT_SHALLOW_FILE',
  'GIT_COMMON_DIR',
  'GIT_NAMESPACE',
]

/** What Git gets beside what it inherits, in a fixed order; a name without a value is removed. */
export function siteGitEnvironment(
  bootstrap: LocalSiteGitRuntime['bootstrap'],
  interactive = true,
  platform: NodeJS.Platform = process.platform,
  parent: Readonly<Record<string, string | undefined>> = process.env,
): Map<string, string | undefined> {
  const isPath = (name: string) => (platform === 'win32' ? name.toUpperCase() : name) === 'PATH'
  const inherited = Object.entries(parent).find(([name]) => isPath(name))?.[1]
  const delimiter = { win32: ';', darwin: ':' }[platform as string] ?? path.delimiter
  return new Map([
    ...LOCAL_GIT_ENV.map((name) => [name, undefined] as const),
    ['PATH', [...bootstrap.pathDirs, ...(inherited ? [inherited] : [])].join(delimiter)],
    ['GIT_TERMINAL_PROMPT', '0'],
    ['GCM_INTERACTIVE', interactive ? 'auto' : 'never'],
  ])
}
