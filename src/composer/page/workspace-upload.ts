import { isRecord } from '../../common/records.ts'
import { WINDOWS_DEVICE } from '../../common/windows-device-contract.ts'

export type Request = (path: string, options: RequestInit) => Promise<Pick<Response, 'ok' | 'json'>>

export const SAFE_BATCH_ID = /^[\w-]{1,64}$/

/** Where the copy of a file lies, seen from the conversation's folder. */
export function uploadPath(batchId: string, name: string): string {
  if (!SAFE_BATCH_ID.test(batchId)) throw new Error('invalid attachment batch id')
  return `.velquarin/attachments/${batchId}/${name}`
}

/** Whether the name is that of a file, and of nothing else, on every system. */
export function safeUploadName(name: string): boolean {
  return name !== '' && !/[<>:"/\\|?*\x00-\x1f\x7f-\x9f]|[. ]$/.test(name) && !WINDOWS_DEVICE.test(name)
}

/** The folder that the agent of this conversation works in. */
export async function resolveSessionCwd(
  sessionId: string,
  known: string | undefined,
  request: Request,
): Promise<string> {
  if (known) return known
  const options = { headers: { 'content-type': 'application/json' }, body: JSON.stringify({ sessionId }) }
  return ask(request, '/sidebar/api/session.cwd', {
    options,
    member: 'cwd',
    failure: '无法确定当前工作区',
  })
}

export async function uploadWorkspaceFile(
  { sessionId, cwd, relativePath }: { sessionId: string; cwd: string; relativePath: string },
  file: File,
  request: Request,
): Promise<{ path: string }> {
  const query = new URLSearchParams({ sessionId, cwd, dir: cwd, relativePath })
  const options = { headers: { 'content-type': 'application/octet-stream' }, body: file }
  const path = await ask(request, `/sidebar/upload?${query}`, {
    options,
    member: 'path',
    failure: `上传 ${relativePath} 失败`,
  })
  return { path }
}

interface Wish {
  options: RequestInit
  member: string
  failure: string
}

/** One member of what the host answers. Fails in the host's own words, where it has some. */
async function ask(request: Request, path: string, { options, member, failure }: Wish) {
  const response = await request(path, { method: 'POST', ...options })
  const answer: unknown = await response.json().catch(() => undefined)
  if (!isRecord(answer)) throw new Error(failure)
  const found = response.ok && answer.ok === true && isRecord(answer.value) && answer.value[member]
  if (typeof found === 'string' && found) return found
  const message = isRecord(answer.error) ? answer.error.message : undefined
  throw new Error(typeof message === 'string' && message ? message : failure)
}
