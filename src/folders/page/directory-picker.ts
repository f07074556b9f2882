import { isRecord } from '../../common/records.ts'
import { DESKTOP_DIRECTORY_PICKER_PATH, DESKTOP_DIRECTORY_VALIDATOR_PATH } from '../directory-picker-contract.ts'
import { publishGlobal } from './page-global.ts'

export interface DesktopDirectorySelection {
  path: string
  /** As the system shows it. */
  name: string
}

declare global {
  /** For the host's own picker of folders. There only where the system has a dialog for it. */
  var __KVR_DESKTOP_PICK_DIRECTORY__: (() => Promise<string | null>) | undefined
  var __KVR_DESKTOP_VALIDATE_DIRECTORY__: ((path: string) => Promise<boolean>) | undefined
}

type Request = (path: string, options: RequestInit) => Promise<Pick<Response, 'ok' | 'json'>>

const toServer: Request = (path, options) => fetch(path, options)

/** Lets the user choose in the system's own dialog. Null when he thinks better of it. */
export async function requestDesktopDirectorySelection(request = toServer): Promise<DesktopDirectorySelection | null> {
  const response = await request(DESKTOP_DIRECTORY_PICKER_PATH, {
    method: 'POST',
    headers: { accept: 'application/json' },
  })
  if (!response.ok) throw new Error('Velquarin could not open the system folder picker')
  const answer: unknown = await response.json()
  const selection = isRecord(answer) ? answer.selection : undefined
  if (selection === null) return null
  if (!isRecord(selection) || !isFilled(selection.path) || !isFilled(selection.name))
    throw new Error('Velquarin received an invalid response from the system folder picker')
  return { path: selection.path, name: selection.name }
}

export async function requestDesktopDirectory(request = toServer): Promise<string | null> {
  return (await requestDesktopDirectorySelection(request))?.path ?? null
}

/** Whether the folder may become a workspace. The user may be asked, and has been told why when it may not. */
export async function requestDesktopDirectoryValidation(path: string, request = toServer): Promise<boolean> {
  const response = await request(DESKTOP_DIRECTORY_VALIDATOR_PATH, {
    method: 'POST',
    headers: { accept: 'application/json', 'content-type': 'application/json' },
    body: JSON.stringify({ path }),
  })
  if (!response.ok) throw new Error('Velquarin could not validate the selected workspace')
  const answer: unknown = await response.json()
  if (!isRecord(answer) || typeof answer.allowed !== 'boolean')
    throw new Error('Velquarin received an invalid workspace validation response')
  return answer.allowed
}

export function installDesktopDirectoryPickerBridge(request = toServer): () => void {
  const releases = [
    publishGlobal('__KVR_DESKTOP_PICK_DIRECTORY__', () => requestDesktopDirectory(request)),
    publishGlobal('__KVR_DESKTOP_VALIDATE_DIRECTORY__', (path) => requestDesktopDirectoryValidation(path, request)),
  ]
  return () => {
    for (const release of releases) release()
  }
}

function isFilled(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== ''
}
