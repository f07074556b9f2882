import { stat } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import path from 'node:path'
import { error } from '../common/desktop-loopback.ts'
import { lookWithin } from '../common/late-looks.ts'
import type { PrivateAnswer } from '../common/private-route.ts'
import { answerPrivateRequest } from '../common/private-route.ts'
import { isRecord } from '../common/records.ts'
import { isAbsent } from '../common/regular-file.ts'
import type { DirectoryStatus, WorkspaceDirectory } from './workspace-actions-contract.ts'

const MAX_BODY_BYTES = 4096
const WORKSPACE_ID = /^[A-Za-z0-9_-]{1,128}$/
/** The page gives up on all folders after five seconds. */
const LONGEST_LOOK_MS = 2000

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
  return { ...workspace, status: (await statusSoon(workspace.path, look)) ?? 'unavailable' }
}

/** Looks that go on. One on a network that is gone may never end. */
const looking = new Map<string, Promise<DirectoryStatus>>()

/**
 * Nothing when the answer is late. Looks at the folders above first: all that lies on a drive that is gone then waits for
 * one look, at the drive itself, and nothing else does.
 */
async function statusSoon(folder: string, look: Look): Promise<DirectoryStatus | undefined> {
  const above = path.dirname(folder)
  if (above !== folder && !(await statusSoon(above, look))) return undefined
  const found = looking.get(folder) ?? inTurn(() => statusOf(folder, look)).finally(() => looking.delete(folder))
  looking.set(folder, found)
  return lookWithin(found, LONGEST_LOOK_MS)
}

/**
 * Each look keeps one of the sixteen threads that read all files of the application. The system may still know the top
 * folder of a drive that is gone, and then every folder there has a look of its own.
 */
let free = 8
const waiting: (() => void)[] = []

async function inTurn<Found>(look: () => Promise<Found>): Promise<Found> {
  if (free) free -= 1
  else await new Promise<void>((resolve) => waiting.push(resolve))
  try {
    return await look()
  } finally {
    const next = waiting.shift()
    if (next) next()
    else free += 1
  }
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

async function statusOf(folder: string, look: Look): Promise<DirectoryStatus> {
  try {
    return (await look(folder)).isDirectory() ? 'available' : 'missing'
  } catch (cause) {
    return isAbsent(cause) ? 'missing' : 'unavailable'
  }
}
