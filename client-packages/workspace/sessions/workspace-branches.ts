import { owningParentFolder } from '../model/folder-names.ts'
import type { SessionNode, WorkspaceGroup, WorkspaceListItem } from '../model/session-model.ts'
import type { Folded } from '../model/task-runs.ts'
import { requiredWatermark, SESSION_WATERMARK_BASE, type Watermarks, watermarkRows } from '../model/watermarks.ts'
import type { DropTarget } from './row-drag.ts'
import { OVERFLOW_HEIGHT, ROW_GAP, ROW_HEIGHT, SECTION_GAP } from './row-sizes.ts'

/** A workspace's id by that of a workspace below it. */
export type Parents = ReadonlyMap<string, string>

/** With its rows folded. */
export type ShownGroup = WorkspaceGroup & Folded

/** A group of the tree, with what is drawn of it. */
export interface Branch {
  group: ShownGroup
  children: readonly Branch[]
  shown: readonly SessionNode[]
  hidden: number
  /** Whether it can show more, or fewer again. */
  hasOverflow: boolean
  height: number
}

/** A workspace stands below the one whose folder is the nearest above its own. */
export function parentWorkspaces(workspaces: readonly WorkspaceListItem[]): Parents {
  const ids = new Map(workspaces.map(({ path, workspaceId }) => [path, workspaceId]))
  const parentOf = owningParentFolder([...ids.keys()])
  return new Map(
    workspaces.flatMap(({ path, workspaceId }) => {
      const parent = ids.get(parentOf(path) ?? '')
      return parent === undefined ? [] : [[workspaceId, parent]]
    }),
  )
}

/** The nearest first. */
export function ancestorsOf(key: string | undefined, parents: Parents): string[] {
  const ancestors: string[] = []
  for (let at = parents.get(key ?? ''); at !== undefined; at = parents.get(at)) ancestors.push(at)
  return ancestors
}

/** How many conversations each group shows at least. */
export function baselinesOf(
  groups: readonly WorkspaceGroup[],
  wanted: { currentId?: string; revealId?: string; revealKey?: string },
): Watermarks {
  return new Map(
    groups.map(({ key, sessions }) => {
      const revealId = key === wanted.revealKey ? wanted.revealId : undefined
      return [key, Math.max(SESSION_WATERMARK_BASE, requiredWatermark(sessions, wanted.currentId, revealId))]
    }),
  )
}

interface Shown {
  groups: readonly ShownGroup[]
  parents: Parents
  baselines: Watermarks
  watermarks: Watermarks
}

/** Puts each group below its nearest ancestor that is shown. */
export function growBranches({ groups, parents, baselines, watermarks }: Shown): Branch[] {
  const shownKeys = new Set(groups.map(({ key }) => key))
  const below = Map.groupBy(groups, ({ key }) => ancestorsOf(key, parents).find((ancestor) => shownKeys.has(ancestor)))
  const grow = (group: ShownGroup): Branch => {
    const { key, sessions, expanded } = group
    const children = expanded ? (below.get(key) ?? []).map(grow) : []
    const baseline = baselines.get(key)!
    const { shown, hidden } = watermarkRows(sessions, Math.max(baseline, watermarks.get(key) ?? 0))
    const hasOverflow = watermarkRows(sessions, baseline).hidden > 0
    const height =
      ROW_HEIGHT +
      (children.length && ROW_GAP + heightOf(children)) +
      shown.length * (ROW_GAP + ROW_HEIGHT) +
      (hasOverflow ? OVERFLOW_HEIGHT : 0)
    return { group, children, shown, hidden, hasOverflow, height }
  }
  return (below.get(undefined) ?? []).map(grow)
}

export function heightOf(branches: readonly Branch[]): number {
  return branches.reduce((sum, { height }) => sum + height + SECTION_GAP, -SECTION_GAP)
}

/**
 * By its key, each group whose row has to tell of a conversation that has a question: that stands further down than the
 * group is open, or inside a folded one.
 */
export function hiddenQuestions(
  asked: readonly { sessionId: string; key: string }[],
  branches: readonly Branch[],
  parents: Parents,
): ReadonlyMap<string, string> {
  const shown = new Map<string, Branch>()
  const add = (all: readonly Branch[]) => {
    for (const branch of all) {
      shown.set(branch.group.key, branch)
      add(branch.children)
    }
  }
  add(branches)
  const hidden = new Map<string, string>()
  for (const { sessionId, key } of asked) {
    const nearest = [key, ...ancestorsOf(key, parents)].find((one) => shown.has(one))
    const isTold = nearest === key && shown.get(key)!.shown.some(({ id }) => id === sessionId)
    if (nearest !== undefined && !isTold) hidden.set(nearest, sessionId)
  }
  return hidden
}

/** The keys of all rows from top to bottom. */
export function rowKeysOf(branches: readonly Branch[]): string[] {
  return branches.flatMap(({ group: { key }, children, shown, hasOverflow }) => [
    `workspace:${key}`,
    ...rowKeysOf(children),
    ...shown.map(({ id }) => `session:${id}`),
    ...(hasOverflow ? [`overflow:${key}`] : []),
  ])
}

/** What a workspace goes in front of after a drop, nothing being the end; no answer when it stays where it is. */
export function workspaceDropAnchor(
  siblings: readonly string[],
  dragged: string,
  { id, half }: DropTarget,
): { anchor?: string } | undefined {
  const target = siblings.indexOf(id)
  if (target < 0) return undefined
  const place = half === 'before' ? target : target + 1
  const from = siblings.indexOf(dragged)
  return from >= 0 && (place === from || place === from + 1) ? undefined : { anchor: siblings[place] }
}
