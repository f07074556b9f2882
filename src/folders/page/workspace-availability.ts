/*
 * Keeps a map from workspace id to the last known state of its folder, and shares it with the page
 * through a global and a window event. Changes of the lists, a timer, focus and visibility lead to
 * a bulk check that replaces the whole map, with at most one under way. For a caller about to use
 * a folder, ensure waits for such checks, asks about that one folder and throws unless it is
 * available. The hook goes through the global rather than an instance, so it follows when one
 * instance takes the place of another.
 */
import type { Sessions, Workspaces } from '@kestrove-ai/kvr-api-remotes/client'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import { useSyncExternalStore } from 'react'
import {
  CHECKING_DIRECTORY,
  WORKSPACE_AVAILABILITY_EVENT,
  type WorkspaceAvailability,
  type WorkspaceDirectoryAvailability,
} from '../../../client-packages/workspace/model/workspace-folders-contract.ts'
import { isRecord } from '../../common/records.ts'
import { DESKTOP_WORKSPACE_ACTIONS_PATH, type WorkspaceDirectory } from '../workspace-actions-contract.ts'
import { publishGlobal } from './page-global.ts'

const CHECK_EVERY_MS = 30_000
const GIVE_UP_AFTER_MS = 5000
const REASONS = {
  available: undefined,
  missing: '目录不存在，不可使用',
  unavailable: '目录无法访问或检测失败，不可使用',
}

/**
 * Knows for the whole page whether the folders of the workspaces are still there. Whatever began to look last counts:
 * an older answer that comes later is dropped.
 */
export function createWorkspaceAvailability(
  sessions: Pick<Sessions, 'list'>,
  workspaces: Pick<Workspaces, 'list'>,
  request: typeof fetch = fetch,
): WorkspaceAvailability & { dispose(): void } {
  const lifetime = new AbortController()
  const { signal } = lifetime
  const store = createSnapshotStore<ReturnType<WorkspaceAvailability['getSnapshot']>>(new Map())
  const listed = () => workspaces.list.getSnapshot().items
  // The bulk check under way, shared by those who ask for a refresh meanwhile and waited for by
  // ensure.
  let checking: Promise<void> | undefined
  // Counts the looks that have begun, bulk or single, so that ensure can tell whether another
  // started after its own.
  let revision = 0
  let fingerprint = ''

  function publish(entries: Iterable<WorkspaceDirectoryAvailability>): void {
    if (signal.aborted) return
    // For a repeated id the last entry wins. That is how ensure replaces one entry by appending it
    // to the old ones.
    store.set(new Map(Array.from(entries, (entry) => [entry.workspaceId, entry])))
    window.dispatchEvent(new Event(WORKSPACE_AVAILABILITY_EVENT))
  }

  function refresh(): Promise<void> {
    // After disposal no new check starts; the caller gets the one still running, or a promise that
    // is already resolved.
    if (!signal.aborted) checking ??= checkAll()
    return checking ?? Promise.resolve()
  }

  async function checkAll(): Promise<void> {
    revision += 1
    // Kept to be compared by identity at the end: a list that was replaced during the request
    // leads to another check.
    const asked = listed()
    const found = (await readDirectories(request, { action: 'check-directories' })) ?? asked.map(unavailable)
    const directories = new Map(found.map((directory) => [directory.workspaceId, directory]))
    publish(
      listed().flatMap(({ workspaceId, path }) => {
        // The list is read afresh, so a workspace removed meanwhile drops out. If its path went
        // from /a to /b, the answer for /a says nothing of /b, and the entry stays absent until
        // the next check.
        const directory = directories.get(workspaceId)
        return directory?.path === path ? entryOf(directory) : []
      }),
    )
    // Must be cleared before the next refresh, which would otherwise hand back this very run. With
    // no wait in between, ensure finds either the next check or none.
    checking = undefined
    if (listed() !== asked) void refresh()
  }

  async function ensure(workspaceId: string): Promise<void> {
    // One that ends may have begun the next.
    while (checking) await checking
    revision += 1
    const own = revision
    const isMeant = (one: { workspaceId: string }) => one.workspaceId === workspaceId
    const found = await readDirectories(request, { action: 'check-directory', workspaceId })
    // Without a usable answer a listed workspace counts as unavailable. One that is not listed
    // either stays undefined and ends in the error for an unknown workspace.
    const directory = found?.find(isMeant) ?? listed().filter(isMeant).map(unavailable)[0]
    let entry = directory && entryOf(directory)
    if (own === revision && entry) publish([...store.getSnapshot().values(), entry])
    // Once another look has begun, this answer is not published. An outdated yes gives way to what
    // the store holds now, even if that is nothing; an outdated refusal still throws.
    if (own !== revision && entry?.status === 'available') entry = store.getSnapshot().get(workspaceId)
    if (signal.aborted || entry?.status !== 'available') throw new Error(entry?.reason ?? '工作区不存在，不可使用')
  }

  /** Of the workspace in which the conversation works. A subagent works for another one. */
  function workspaceOf(sessionId: string): string | undefined {
    const row = sessions.list.getSnapshot().byId[sessionId]
    if (!row || row.origin === 'subagent') return undefined
    const { workingDirectory } = row.projectionValues
    const folder = typeof workingDirectory === 'string' ? workingDirectory : row.cwd
    // The paths must be equal to the letter. The session ids of a workspace count only when the
    // conversation names no folder.
    return listed().find((item) => (folder ? item.path === folder : item.sessionIds.includes(sessionId)))?.workspaceId
  }

  /** The lists change often; only new folders and another conversation in the main view are worth a look. */
  function follow(): void {
    const { ids, byId } = sessions.list.getSnapshot()
    const folders = listed().map(({ workspaceId, path }) => [workspaceId, path])
    const shown = ids.find((id) => byId[id]?.retainedBy.mainView)
    const next = JSON.stringify([folders, shown])
    if (next === fingerprint) return
    fingerprint = next
    void refresh()
  }

  const refreshShown = () => void (document.hidden || refresh())
  const timer = setInterval(refreshShown, CHECK_EVERY_MS)
  const releases = [workspaces.list.subscribe(follow), sessions.list.subscribe(follow), () => clearInterval(timer)]
  window.addEventListener('focus', refresh, { signal })
  document.addEventListener('visibilitychange', refreshShown, { signal })

  const availability = {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    refresh,
    ensure,
    forSession: (sessionId: string) => store.getSnapshot().get(workspaceOf(sessionId) ?? ''),
    // No reason means either an available folder or no workspace at all; a workspace without an
    // entry is reported as being checked.
    sessionReason(sessionId: string) {
      const workspaceId = workspaceOf(sessionId)
      if (workspaceId === undefined) return undefined
      const entry = store.getSnapshot().get(workspaceId)
      return entry ? entry.reason : CHECKING_DIRECTORY
    },
    dispose() {
      if (signal.aborted) return
      // Aborting comes first: it removes the focus and visibility listeners and keeps a late
      // answer from being published.
      lifetime.abort()
      for (const release of releases) release()
      withdraw()
      // Sent after the withdrawal, so that readers of the global find what stands there now.
      window.dispatchEvent(new Event(WORKSPACE_AVAILABILITY_EVENT))
    },
  }
  const withdraw = publishGlobal('__KVR_DESKTOP_WORKSPACE_AVAILABILITY__', availability)
  window.dispatchEvent(new Event(WORKSPACE_AVAILABILITY_EVENT))
  follow()
  return availability
}

/** What is known of the folder in which the conversation works. */
export function useWorkspaceDirectory(sessionId: string): WorkspaceDirectoryAvailability | undefined {
  // React compares snapshots by identity. Entries are built when they are published, not when they
  // are read, so repeated reads return the same object.
  return useSyncExternalStore(subscribe, () => globalThis.__KVR_DESKTOP_WORKSPACE_AVAILABILITY__?.forSession(sessionId))
}

function subscribe(listener: () => void): () => void {
  window.addEventListener(WORKSPACE_AVAILABILITY_EVENT, listener)
  return () => window.removeEventListener(WORKSPACE_AVAILABILITY_EVENT, listener)
}

/** Nothing when the host does not answer as it should. */
async function readDirectories(request: typeof fetch, wish: object): Promise<WorkspaceDirectory[] | undefined> {
  try {
    const response = await request(DESKTOP_WORKSPACE_ACTIONS_PATH, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(wish),
      signal: AbortSignal.timeout(GIVE_UP_AFTER_MS),
    })
    const answer: unknown = response.ok && (await response.json())
    const directories = isRecord(answer) ? answer.directories : undefined
    // One malformed item discards the whole answer. An empty list is a valid answer and differs
    // from undefined, which makes the callers fall back to unavailable.
    return Array.isArray(directories) && directories.every(isDirectory) ? directories : undefined
  } catch {
    return undefined
  }
}

/**
 * The status has to be an own key of REASONS, because entryOf looks its text up there.
 */
function isDirectory(value: unknown): value is WorkspaceDirectory {
  return (
    isRecord(value) &&
    typeof value.workspaceId === 'string' &&
    typeof value.path === 'string' &&
    Object.hasOwn(REASONS, String(value.status))
  )
}

function unavailable({ workspaceId, path }: { workspaceId: string; path: string }): WorkspaceDirectory {
  return { workspaceId, path, status: 'unavailable' }
}

function entryOf(directory: WorkspaceDirectory): WorkspaceDirectoryAvailability {
  const reason = REASONS[directory.status]
  return { ...directory, ...(reason && { reason }) }
}
