import { DependencySyncError } from '../errors.ts'
import type { SitePackageManagerKind } from './package-manager.ts'

/** A setting of a package manager by its name as `.npmrc` has it, such as `node-linker`. */
export type InstallConfigEntry = [key: string, value: string]

/** The settings in the text of an `.npmrc`. */
export function installConfigEntries(text: string): InstallConfigEntry[] {
  return text
    .split(/\r?\n/)
    .map((line) => BEFORE_COMMENT.exec(line.trim())![0].trim())
    .filter(Boolean)
    .map((entry) => {
      const equals = entry.indexOf('=')
      return equals < 0
        ? [configKey(entry), 'true']
        : [configKey(entry.slice(0, equals)), unquoted(entry.slice(equals + 1))]
    })
}

/** The settings of a `pnpm-workspace.yaml`, which writes them as `nodeLinker`. */
export function workspaceConfigEntries(workspace: Record<string, unknown>): InstallConfigEntry[] {
  return Object.entries(workspace)
    .filter(([key]) => key !== 'configDependencies')
    .flatMap(([key, value]) => installConfigEntries(`${key}=${JSON.stringify(String(value))}`))
}

/**
 * Refuses settings with which an install would reach beyond the project, or could not be checked afterwards. With
 * `verificationOnly` the user has installed the packages, in whatever way.
 */
export function inspectInstallConfig(
  entries: InstallConfigEntry[],
  { file, manager, verificationOnly }: { file: string; manager: SitePackageManagerKind; verificationOnly: boolean },
): void {
  for (const [key, value] of entries) {
    const setting = value.toLowerCase()
    const isOff = setting === '' || setting === 'false'
    if (manager === 'pnpm' && BRANCH_LOCKS.includes(key) && !isOff) {
      throw new DependencySyncError(
        '项目启用了 pnpm 分支锁文件，当前无法绑定并校验实际使用的锁文件。请按原项目方式运行，或恢复单一 pnpm-lock.yaml 后重新检查。',
      )
    }
    const isRefused =
      ALWAYS_REFUSED.includes(key) ||
      (MUST_BE_OFF.includes(key) && !isOff) ||
      (MUST_BE_ON.includes(key) && isOff) ||
      (ONLY_VALUES.get(key) ?? setting) !== setting
    if (isRefused && !verificationOnly) {
      throw new DependencySyncError(
        `项目 ${file} 的 ${key} 设置会改变自动安装范围、布局或执行方式。请按原项目方式手动安装，再校验依赖。`,
      )
    }
  }
}

const BRANCH_LOCKS = ['git-branch-lockfile', 'merge-git-branch-lockfiles', 'merge-git-branch-lockfiles-branch-pattern']

const ALWAYS_REFUSED = [
  'prefix',
  'local-prefix',
  'modules-dir',
  'virtual-store-dir',
  'lockfile-dir',
  'global-dir',
  'global-bin-dir',
  'workspace',
  'script-shell',
  'node-options',
  'onload-script',
  'pnpmfile',
  'global-pnpmfile',
]

const MUST_BE_OFF = [
  'global',
  'workspaces',
  'include-workspace-root',
  'package-lock-only',
  'lockfile-only',
  'enable-global-virtual-store',
  'config-dependencies',
]

const MUST_BE_ON = ['package-lock', 'lockfile']

const ONLY_VALUES = new Map([
  ['location', 'project'],
  ['node-linker', 'isolated'],
])

// A quote only means something at the start of a name or a value, and a backslash takes the meaning of what follows.
const QUOTED = String.raw`(?:"(?:\\.?|[^"\\])*(?:"|$)|'(?:\\.?|[^'\\])*(?:'|$))?`
const BEFORE_COMMENT = new RegExp(String.raw`^${QUOTED}(?:\\.?|[^;#=\\])*(?:=\s*${QUOTED}(?:\\.?|[^;#\\])*)?`)

function configKey(text: string): string {
  return unquoted(text)
    .replace(/\[\]$/, '')
    .replace(/([a-z0-9])([A-Z])/g, '$1-$2')
    .replaceAll('_', '-')
    .toLowerCase()
}

function unquoted(text: string): string {
  return text.trim().replace(/^["']|["']$/g, '')
}
