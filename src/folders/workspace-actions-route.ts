import { stat } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import path from 'node:path'
import { error } from '../common/desktop-loopback.ts'
import { lateLooks, lookWithin, MOST_LATE } from '../common/late-looks.ts'
import type { PrivateAnswer } from '../common/private-route.ts'
import { answerPrivateRequest } from '../common/private-route.ts'
import { isRecord } from '../common/records.ts'
import { isAbsent } from '../common/regular-file.ts'
import type { DirectoryStatus, WorkspaceDirectory } from './workspace-actions-contract.ts'

const MAX_BODY_BYTES = 4096
const WORKSPACE_ID = /^[A-Za-z0-9_-]{1,128}$/
/** The page gives up on all folders after five seconds, and two of them may be late. */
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

/** Every look at a folder that does not answer keeps one of the few threads that all files of the process share. */
const looking = new Map<string, Promise<DirectoryStatus>>()

/** How each folder was found last. */
const known = new Map<string, DirectoryStatus>()

/**
 * One after the other, those without an answer last: a drive that is gone may hold many folders. While two of them keep
 * everybody waiting, nothing else is looked at there, nor said to be there. For other places there is one more look.
 */
export async function directoryStatuses(
  workspaces: readonly Place[],
  look: Look = stat,
): Promise<WorkspaceDirectory[]> {
  const isSilent = ({ path }: Place) => known.get(path) === 'unavailable'
  for (const workspace of [...workspaces.filter((one) => !isSilent(one)), ...workspaces.filter(isSilent)]) {
    const late = [...looking.keys()].filter((folder) => known.get(folder) === 'unavailable')
    if (late.includes(workspace.path)) continue
    const isElsewhere = !late.some((folder) => driveOf(folder) === driveOf(workspace.path))
    if (lateLooks() < MOST_LATE + Number(isElsewhere)) await directoryStatus(workspace, look)
    else known.set(workspace.path, 'unavailable')
  }
  return workspaces.map((one) => ({ ...one, status: known.get(one.path)! }))
}

/** Near enough, and without a look: a letter or a share on Windows, else a folder such as "/Volumes/Backup". */
function driveOf(folder: string): string {
  const { root } = path.parse(folder)
  return root.length > 1 ? root : folder.split('/', 3).join('/')
}

/** Looks through links, as an agent that works in the folder does. One on a network that is gone may never answer. */
export async function directoryStatus(workspace: Place, look: Look = stat): Promise<WorkspaceDirectory> {
  const { path: folder } = workspace
  const found = looking.get(folder) ?? statusOf(folder, look).finally(() => looking.delete(folder))
  looking.set(folder, found)
  const status = (await lookWithin(found, LONGEST_LOOK_MS)) ?? 'unavailable'
  known.set(folder, status)
  return { ...workspace, status }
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
