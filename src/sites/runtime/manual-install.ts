import { hash } from 'node:crypto'
import { lstat, readFile, realpath } from 'node:fs/promises'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { DependencySyncError } from '../errors.ts'
import { DependencyLock } from './lock-file.ts'
import { DEPENDENCY_GROUPS, dependencyFingerprint, readText, recordOf } from './package-inputs.ts'
import { type DependencySnapshot, dependencyRecovery, isOwnPath } from './sync-admission.ts'

/** Compares packages that the user has installed with the lock file, and changes nothing. Throws when they differ. */
export async function verifyManualDependencies(root: string, snapshot: DependencySnapshot): Promise<void> {
  if (!(await isOwnPath(root)) || (await dependencyRecovery(root))) {
    throw new DependencySyncError('路径已变化或依赖仍待恢复，不能确认同步完成。')
  }
  const lock = new DependencyLock(snapshot.manager, await readFile(path.join(root, snapshot.lockName), 'utf8'))
  if (!(await lstat(path.join(root, 'node_modules'))).isDirectory()) {
    throw new DependencySyncError('无法验证项目外的依赖目录，请按原方式启动项目。')
  }
  await verifyDirect(root, snapshot.manifest, lock)
  await (lock.manager === 'npm' ? verifyNpmTree(root, lock) : verifyPnpmTree(root, lock))
  if (!(await isOwnPath(root)) || (await dependencyFingerprint(root)) !== snapshot.fingerprint) {
    throw new DependencySyncError('校验期间项目文件已变化，请重新检查。')
  }
}

/** A name that is a folder in `node_modules` and nowhere else. */
export function assertPackageName(name: string): void {
  if (!/^(?:@[\w.-]+\/)?[\w.-]+$/.test(name) || name.split('/').some((part) => /^@?\.\.?$/.test(part))) {
    throw new DependencySyncError('依赖名称无效，请核对项目清单。')
  }
}

async function verifyDirect(root: string, manifest: Record<string, unknown>, lock: DependencyLock): Promise<void> {
  const optional = recordOf(manifest.optionalDependencies)
  for (const group of DEPENDENCY_GROUPS) {
    const declared = recordOf(manifest[group])
    if (!isDeepStrictEqual(declared, lock.declared(group))) {
      throw new DependencySyncError('package.json 与锁文件声明不一致，请先按原项目方式更新锁文件并安装，再校验。')
    }
    for (const name of Object.keys(declared)) {
      assertPackageName(name)
      const installed = await installedVersion(root, name)
      if (installed === undefined && Object.hasOwn(optional, name)) continue
      if (installed === undefined || installed !== lock.version(name, [group])) {
        throw new DependencySyncError('项目直接依赖未正确安装或链接，请完成手动安装后再校验。')
      }
    }
  }
}

async function verifyNpmTree(root: string, lock: DependencyLock): Promise<void> {
  const hidden = new DependencyLock('npm', await readFile(path.join(root, 'node_modules/.package-lock.json'), 'utf8'))
  for (const [location, entry] of Object.entries(lock.packages)) {
    if (location === '') continue
    if (!NPM_LOCATION.test(location) || location.split('/').some((part) => part === '.' || part === '..')) {
      throw new DependencySyncError('无法验证自定义依赖布局，请按原方式启动项目。')
    }
    const installed = await installedVersion(root, location.slice('node_modules/'.length))
    if (installed === undefined && entry.optional) continue
    const record = hidden.packages[location] ?? {}
    const isSame = ['version', 'resolved', 'integrity'].every((key) => record[key] === entry[key])
    if (installed === undefined || installed !== entry.version || !isSame) {
      throw new DependencySyncError('已安装依赖与锁文件不一致，请先完成手动安装后再校验。')
    }
  }
}

const NPM_LOCATION = /^node_modules\/(?:@?[\w.-]+\/)*[\w.-]+$/

async function verifyPnpmTree(root: string, lock: DependencyLock): Promise<void> {
  const record = new DependencyLock('pnpm', await readFile(path.join(root, 'node_modules/.pnpm/lock.yaml'), 'utf8'))
  if (!isDeepStrictEqual(record.content, lock.content)) {
    throw new DependencySyncError('pnpm 安装记录与项目锁文件不一致，请先完成手动安装后再校验。')
  }
  const snapshots = Map.groupBy(Object.entries(lock.snapshots), ([key]) => key.replace(/\(.*/s, ''))
  for (const [key, { optional }] of Object.entries(lock.packages)) {
    if (optional) continue
    const at = key.lastIndexOf('@')
    const name = key.slice(0, Math.max(at, 0))
    const version = key.slice(at + 1)
    const ofPackage = snapshots.get(key)
    if (!name || !ofPackage) throw new DependencySyncError('无法完整验证 pnpm 安装图，请按原方式启动项目。')
    for (const [snapshot, { optional }] of ofPackage) {
      const installed = await installedVersion(root, `.pnpm/${pnpmFolder(snapshot)}/node_modules/${name}`)
      if (installed === undefined && optional) continue
      if (installed !== version) {
        throw new DependencySyncError('pnpm 依赖未完整安装，或虚拟目录格式不受支持，请按原方式启动项目。')
      }
    }
  }
}

/** What pnpm calls the folder of a snapshot, such as "@a+b@1.0.0_c@2.0.0_d@3.0.0_" for "@a/b@1.0.0(c@2.0.0(d@3.0.0))". */
function pnpmFolder(snapshot: string, platform = process.platform): string {
  const longest = platform === 'win32' ? 60 : 120
  const name = snapshot
    .replace(/[\\/:*?"<>|#]/g, '+')
    .replace(/\)$/, '')
    .replace(/\)\(|[()]/g, '_')
  if (name.length <= longest && name === name.toLowerCase()) return name
  const digest = hash('sha256', name).slice(0, 32)
  return `${name.slice(0, longest - 33)}_${digest}`
}

/** Of the package at this place in `node_modules`; nothing where there is none. */
async function installedVersion(root: string, location: string): Promise<unknown> {
  const folder = path.join(root, 'node_modules')
  const name = path.join(location, 'package.json')
  const text = await readText(folder, name)
  if (text === undefined) return undefined
  // Packages are links in the folder of pnpm, which may not lead out of it.
  const relative = path.relative(folder, await realpath(path.join(folder, name)))
  if (relative === '..' || relative.startsWith(`..${path.sep}`) || path.isAbsolute(relative)) {
    throw new DependencySyncError('依赖指向项目外目录，无法安全校验。')
  }
  return recordOf(JSON.parse(text)).version ?? null
}
