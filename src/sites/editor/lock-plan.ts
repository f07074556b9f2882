/*
 * Compares the lock file that a package manager has planned with the one the project had, and
 * answers the text to install from. The dependency rules of the manifest and the workspace are
 * checked first, then npm and pnpm go separate ways, as their files differ in form. Both ways
 * demand the exact target version, unchanged declarations beside the editor's, and unchanged
 * entries for what the rest of the project needs. Only then is the confirmed declaration put in
 * place of the one that the plan was made with. Each refusal is thrown as an `EditorUpdateError`,
 * and nothing is written here.
 */
import { isDeepStrictEqual } from 'node:util'
import { satisfies } from 'semver'
import { stringify } from 'yaml'
import { isRecord } from '../../common/records.ts'
import { parseYaml } from '../../common/yaml-document.ts'
import { EditorUpdateError } from '../errors.ts'
import { DependencyLock } from '../runtime/lock-file.ts'
import { DEPENDENCY_GROUPS, recordOf } from '../runtime/package-inputs.ts'
import type { EditorUpdateSnapshot } from './admission.ts'
import { parseJsonRecord, withTextAt } from './files.ts'
import { checkEditorDependencyRules, snapshotKey } from './rules.ts'
import { EDITOR_PACKAGE, templateDependencyKeys } from './version.ts'

/**
 * The lock file for a project, made of what its package manager has planned. Refuses a plan that changes anything that
 * the project needs beside the editor.
 */
export function checkedEditorLock(snapshot: EditorUpdateSnapshot, candidate: string, target: string): string {
  const { manager, manifest, workspaceConfig } = snapshot
  const former = new DependencyLock(manager, snapshot.lock)
  const planned = new DependencyLock(manager, candidate, parseJsonRecord)
  checkEditorDependencyRules(parseJsonRecord(manifest), planned)
  // Wrapped so that the workspace's settings have the shape of a manifest's `pnpm` field, and the
  // same check can read them.
  if (workspaceConfig !== undefined) checkEditorDependencyRules({ pnpm: parseYaml(workspaceConfig) }, planned)
  if (manager === 'npm') return checkedNpmLock({ snapshot, former, planned, target })
  const specifier = checkedPnpmSpecifier({ snapshot, former, planned, target })
  const { group, nextDeclaredSpec } = snapshot
  // `stringify` ends its text with a line break, which must not get into the middle of a line. It
  // also adds quotes where YAML needs them, as for `*`.
  const written = stringify(nextDeclaredSpec, { singleQuote: true }).trimEnd()
  // Changes this one value in the text and leaves the rest as pnpm wrote it.
  const text = withTextAt(candidate, ['importers', '.', group, EDITOR_PACKAGE, 'specifier'], {
    former: specifier,
    written,
  })
  if (text === undefined) throw new EditorUpdateError('pnpm 未锁定确认的编辑器版本。')
  return text
}

interface LockPlan {
  snapshot: EditorUpdateSnapshot
  former: DependencyLock
  planned: DependencyLock
  target: string
}

function checkedNpmLock({ snapshot, former, planned, target }: LockPlan): string {
  const { group, nextDeclaredSpec } = snapshot
  const before = former.packages
  const after = planned.packages
  if (after[`node_modules/${EDITOR_PACKAGE}`]?.version !== target) {
    throw new EditorUpdateError('包管理器未锁定确认的编辑器版本。')
  }
  const root = recordOf(before[''])
  // The root entry with nothing but the editor's version exchanged. If the target is 1.1.0 and the
  // confirmed declaration `~1.1.0`, the plan must say `1.1.0` here, and the answered file says
  // `~1.1.0`.
  const rootWith = (version: string) => ({ ...root, [group]: { ...recordOf(root[group]), [EDITOR_PACKAGE]: version } })
  if (!isDeepStrictEqual(after[''], rootWith(target))) throw new EditorUpdateError(FOREIGN_DECLARATIONS)
  // Goes by the keys of the former file: an entry that the plan drops counts as changed, while one
  // that it adds for the editor isn't compared.
  refuseChange([...templateDependencyKeys(former.content)], (key) => isDeepStrictEqual(after[key], before[key]))
  const packages = { ...recordOf(planned.content.packages), '': rootWith(nextDeclaredSpec) }
  // A project without a name of its own is called after its folder.
  return `${JSON.stringify({ ...planned.content, name: former.content.name, packages }, null, 2)}\n`
}

/** What the plan has written for the editor's declaration. */
function checkedPnpmSpecifier({ snapshot, former, planned, target }: LockPlan): string {
  const { group } = snapshot
  const { importers, packages, snapshots } = planned.content
  if (!planned.isSupported || !isRecord(packages) || !isRecord(snapshots)) {
    throw new EditorUpdateError('更新计划改变了 workspace 范围。')
  }
  const editor = recordOf(recordOf(recordOf(recordOf(importers)['.'])[group])[EDITOR_PACKAGE])
  const { specifier, version } = editor
  const isLocked = String(version).split('(', 1)[0] === target
  if (typeof specifier !== 'string' || !satisfies(target, specifier) || !isLocked) {
    throw new EditorUpdateError('pnpm 未锁定确认的编辑器版本。')
  }
  const importer = recordOf(recordOf(former.content.importers)['.'])
  // Has the project itself as its only importer, so a plan that brings in another one is refused,
  // too. The editor's entry is taken from the plan, as it was checked just above.
  const wanted = { '.': { ...importer, [group]: { ...recordOf(importer[group]), [EDITOR_PACKAGE]: editor } } }
  if (!isDeepStrictEqual(importers, wanted)) throw new EditorUpdateError(FOREIGN_DECLARATIONS)

  // Starts from the project's other dependencies, so what only the editor needs may change. A
  // package that both need may not.
  refuseChange([...pnpmReachable(former, true)], (key) => {
    const base = key.split('(', 1)[0]!
    return (
      isDeepStrictEqual(planned.snapshots[key], former.snapshots[key]) &&
      isDeepStrictEqual(planned.packages[base], former.packages[base])
    )
  })
  // Whatever else stands at the top of the former file. A setting that the plan leaves out counts
  // as changed.
  const settings = Object.keys(former.content).filter((name) => !['importers', 'packages', 'snapshots'].includes(name))
  if (!settings.every((name) => isDeepStrictEqual(planned.content[name], former.content[name]))) {
    throw new EditorUpdateError('更新计划改变了 pnpm 项目设置。')
  }
  return specifier
}

const FOREIGN_DECLARATIONS = '更新计划意外修改了其他项目依赖声明。'

/**
 * Stops at the first key that differs and names it, so the user knows which package stands in the
 * way.
 */
function refuseChange(keys: string[], isSame: (key: string) => boolean): void {
  const changed = keys.find((key) => !isSame(key))
  if (changed === undefined) return
  throw new EditorUpdateError(`新版本需要修改其他锁定依赖（${changed}），请手动评估兼容性。`)
}

/** What of a pnpm lock file the project's own dependencies lead to, with or without the visual editor. */
function pnpmReachable(lock: DependencyLock, skipEditor: boolean): Set<string> {
  const { snapshots } = lock
  const reached = new Set<string>()
  const reach = (name: string, version: unknown) => {
    if (typeof version !== 'string') throw new EditorUpdateError('pnpm 锁文件的依赖引用格式不受支持。')
    const key = snapshotKey(snapshots, name, version)
    if (!key) throw new EditorUpdateError('pnpm 锁文件依赖图不完整，请手动更新。')
    reached.add(key)
  }
  const importer = recordOf(recordOf(lock.content.importers)['.'])
  for (const [name, entry] of DEPENDENCY_GROUPS.flatMap((group) => Object.entries(recordOf(importer[group])))) {
    // Leaves the editor out only as a direct dependency. Where another package leads to it, it is
    // reached all the same and may not change.
    if (name !== EDITOR_PACKAGE || !skipEditor) reach(name, recordOf(entry).version)
  }
  // A set that grows during the loop is walked on to its new members, and a key that is already in
  // it isn't visited again. So this follows the whole graph and ends even where packages depend on
  // each other in a circle.
  for (const key of reached) {
    const { dependencies, optionalDependencies } = snapshots[key]!
    for (const group of [dependencies, optionalDependencies]) {
      for (const [name, version] of Object.entries(recordOf(group))) reach(name, version)
    }
  }
  return reached
}
