import { stat } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import path from 'node:path'
import { error } from '../common/desktop-loopback.ts'
import { lookWithin } from '../common/late-looks.ts'
import type { PrivateAnswer } from '../common/private-route.ts'
import { answerPrivateRequest } from '../common/private-route.ts'
import { isRecord } from '../common/records.ts'
import { isAbsent } from '../common/regular-file.ts'
import { withinTime } from '../common/within-time.ts'
import type { DirectoryStatus, WorkspaceDirectory } from './workspace-actions-contract.ts'

const MAX_BODY_BYTES = 4096
const WORKSPACE_ID = /^[A-Za-z0-9_-]{1,128}$/
/** The page gives up on all folders after five seconds. */
const PATIENCE_MS = 4000

export interface WorkspaceActions {
  listWorkspaces(): Place[]
  /** In the system's file manager. */
  openFolder(folder: string): Promise<void>
}

type Place = Omit<WorkspaceDirectory, 'status'>
type Look = (path: string) => Promise<{ isDirectory(): boolean }>

type Wish = { action: 'check-directories' } | { action: 'check-directory' | 'open-folder'; workspaceId: string }

/** The page names workspaces, never paths. */
export async function handleDesktopWorkspaceActionsRequest(
  request: IncomingMessage,
  response: ServerResponse,
  expectedOrigin: string,
  actions: WorkspaceActions,
): Promise<void> {
  await answerPrivateRequest(request, response, expectedOrigin, {
    POST: {
      body: { maxBytes: MAX_BODY_BYTES, parse: parseWish, invalid: 'invalid workspace action' },
      run: (wish: Wish) => fulfil(wish, actions),
      failure: { status: 400, message: 'workspace action failed' },
    },
  })
}

/** All at once, as the page waits for all of them. */
export function directoryStatuses(workspaces: readonly Place[], look: Look = stat): Promise<WorkspaceDirectory[]> {
  return Promise.all(workspaces.map((workspace) => directoryStatus(workspace, look)))
}

/** Looks through links, as an agent that works in the folder does. */
export async function directoryStatus(workspace: Place, look: Look = stat): Promise<WorkspaceDirectory> {
  const status = await withinTime(statusOf(workspace.path, look), PATIENCE_MS)
  return { ...workspace, status: status ?? 'unavailable' }
}

/** Looks that go on. One on a network that is gone may never end. */
const looking = new Map<string, Promise<DirectoryStatus>>()

function statusOf(folder: string, look: Look): Promise<DirectoryStatus> {
  const found = looking.get(folder) ?? statusFromAbove(folder, look).finally(() => looking.delete(folder))
  looking.set(folder, found)
  return found
}

/** All that lies on a drive that is gone waits for one look, at the drive itself, and nothing else does. */
async function statusFromAbove(folder: string, look: Look): Promise<DirectoryStatus> {
  const above = path.dirname(folder)
  if (above === folder) return await lookAt(folder, look)
  await statusOf(above, look)
  const inTurn = queues.get(above) ?? queueOf(MOST_AT_ONCE)
  queues.set(above, inTurn)
  return await inTurn(() => lookAt(folder, look))
}

/**
 * The system may still know the top folder of a drive that is gone. Each look at what lies there then keeps one of the
 * sixteen threads that read all files of the application.
 */
const MOST_AT_ONCE = 4

/** By the folder above, so that no other place waits. */
const queues = new Map<string, ReturnType<typeof queueOf>>()

function queueOf(most: number) {
  let free = most
  const waiting: (() => void)[] = []
  return async <Found>(work: () => Promise<Found>): Promise<Found> => {
    if (free) free -= 1
    else await new Promise<void>((resolve) => waiting.push(resolve))
    try {
      return await work()
    } finally {
      const next = waiting.shift()
      if (next) next()
      else free += 1
    }
  }
}

async function lookAt(folder: string, look: Look): Promise<DirectoryStatus> {
  const found = look(folder).then(
    (it) => (it.isDirectory() ? 'available' : 'missing'),
    (cause) => (isAbsent(cause) ? 'missing' : 'unavailable'),
  )
  // Whoever looks at other folders learns when this one is late.
  return (await lookWithin(found, PATIENCE_MS)) ?? (await found)
}

async function fulfil(wish: Wish, { listWorkspaces, openFolder }: WorkspaceActions): Promise<PrivateAnswer> {
  if (wish.action === 'check-directories') return { value: { directories: await directoryStatuses(listWorkspaces()) } }
  const workspace = listWorkspaces().find(({ workspaceId }) => workspaceId === wish.workspaceId)
  if (!workspace) return { status: 404, value: error('workspace not found') }
  if (wish.action === 'check-directory') return { value: { directories: [await directoryStatus(workspace)] } }
  try {
    // The system would run whatever else stands there by now. A folder on a slow network may still come.
    if ((await directoryStatus(workspace)).status === 'missing') throw new Error('could not open workspace folder')
    await openFolder(workspace.path)
    return { value: { opened: true } }
  } catch (cause) {
    if (!(cause instanceof Error)) throw cause
    return { status: 400, value: error(cause.message) }
  }
}

function parseWish(value: unknown): Wish | undefined {
  if (!isRecord(value)) return undefined
  const { action, workspaceId } = value
  if (action === 'check-directories') return { action }
  if (action !== 'check-directory' && action !== 'open-folder') return undefined
  return typeof workspaceId === 'string' && WORKSPACE_ID.test(workspaceId) ? { action, workspaceId } : undefined
}
