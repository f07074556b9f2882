import { isRecord } from '../../common/records.ts'
import { EditorUpdateError } from '../errors.ts'
import type { DependencyLock } from '../runtime/lock-file.ts'
import { DEPENDENCY_GROUPS, recordOf } from '../runtime/package-inputs.ts'
import { EDITOR_PACKAGE, lockedPackageKey, RUNTIME_GROUPS } from './version.ts'

/** Refuses overrides and patches in a manifest that concern the editor, or what it depends on by this lock file. */
export function checkEditorDependencyRules(manifest: Record<string, unknown>, lock: DependencyLock): void {
  const names = [...editorDependencyNames(lock)]
  const check = (rules: unknown) => {
    if (!isRecord(rules)) throw new EditorUpdateError('依赖补丁或覆盖规则格式不受支持，请手动评估更新范围。')
    for (const [key, value] of Object.entries(rules)) {
      if (isRecord(value) && !Object.keys(value).length) continue
      const patterns = key.split('>').flatMap((part) => packageName(part.trim()) ?? [])
      if (patterns.some((pattern) => names.some((name) => matches(pattern, name)))) {
        throw new EditorUpdateError('项目的依赖补丁或覆盖规则涉及编辑器或其依赖，请手动评估更新范围。')
      }
      if (isRecord(value)) check(value)
    }
  }
  const { overrides, patchedDependencies } = recordOf(manifest.pnpm)
  for (const rules of [manifest.overrides, overrides, patchedDependencies]) if (rules !== undefined) check(rules)
}

function editorDependencyNames(lock: DependencyLock): Set<string> {
  const isNpm = lock.manager === 'npm'
  const entries = isNpm ? lock.packages : lock.snapshots
  const names = new Set([EDITOR_PACKAGE])
  const reached = new Set(isNpm ? [`node_modules/${EDITOR_PACKAGE}`] : editorSnapshotKeys(lock))
  for (const key of reached) {
    const entry = entries[key]
    if (!entry) continue
    // Under another name, it is still the same package.
    const ownName = isNpm ? entry.name : packageName(key)
    if (typeof ownName === 'string') names.add(ownName)
    for (const [name, version] of RUNTIME_GROUPS.flatMap((group) => Object.entries(recordOf(entry[group])))) {
      names.add(name)
      const found = isNpm ? lockedPackageKey(entries, key, name) : snapshotKey(entries, name, version)
      if (found) reached.add(found)
    }
  }
  return names
}

function editorSnapshotKeys({ content, snapshots }: DependencyLock): string[] {
  const importer = recordOf(recordOf(content.importers)['.'])
  const versions = DEPENDENCY_GROUPS.map((group) => recordOf(recordOf(importer[group])[EDITOR_PACKAGE]).version)
  return versions.flatMap((version) => snapshotKey(snapshots, EDITOR_PACKAGE, version) ?? [])
}

/** Where a pnpm lock file has a package; another package under this name stands there with its own. */
export function snapshotKey(
  snapshots: DependencyLock['snapshots'],
  name: string,
  version: unknown,
): string | undefined {
  return [`${name}@${version}`, String(version)].find((key) => snapshots[key])
}

/** Of a text such as "@scope/name@1.2.3". */
function packageName(text: string): string | undefined {
  return /^@?[^@]+/.exec(text)?.[0]
}

function matches(pattern: string, name: string): boolean {
  const parts = pattern.split(/\*+/).map((part) => part.replace(/[^?]+/g, (text) => RegExp.escape(text)))
  const [first, ...others] = parts.map((part) => part.replaceAll('?', '.'))
  const last = others.pop()
  // Each part where it comes first, and nowhere else: all ways together may be more than can be tried.
  const between = others.map((part, index) => `(?=(.*?${part}))\\${index + 1}`).join('')
  return new RegExp(`^${first}${between}${last === undefined ? '' : `.*${last}`}$`, 's').test(name)
}

/** Refuses an `.npmrc` that sets anything but where packages come from, and with which credentials. */
export function checkNpmrc(source = ''): void {
  const lines = source.split(/\r?\n/).map((line) => line.trim())
  const keys = lines.filter((line) => line && !/^[;#]/.test(line)).map((line) => line.split('=', 1)[0]!.trim())
  if (!keys.every((key) => NPMRC_KEYS.test(key))) {
    throw new EditorUpdateError('项目 .npmrc 含自定义安装、路径或脚本设置，请手动更新以保护项目文件。')
  }
}

const NPMRC_KEYS = new RegExp(
  `^(?:${[
    '@[^:]+:registry',
    '//.+:(?:_authToken|_auth|username|_password)',
    'registry|always-auth|_auth|_authToken|username|_password|email',
    'proxy|https-proxy|strict-ssl|cafile|ca',
    'fetch-(?:retries|timeout|retry-factor|retry-mintimeout|retry-maxtimeout)',
    'minimum-release-age',
  ].join('|')})$`,
  'i',
)
