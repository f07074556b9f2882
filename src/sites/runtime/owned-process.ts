import type { SubprocessHandle } from '@kestrove-ai/kvr-subprocess'
import { rootKeyOf } from '../paths.ts'
import { terminate } from '../process-exit.ts'
import type { LocalSite, LocalSiteRuntime } from '../site.ts'
import { collectedText } from './output.ts'

/** A dev server that was started here, until nothing of its process tree is left. */
export interface OwnedProcess {
  siteId: string
  rootKey: string
  runId: string
  port: number
  handle: SubprocessHandle
  /** Ends the wait for readiness. */
  startup: AbortController
  runtime: LocalSiteRuntime
  /** Its end is seen to, and must not be reported as a failure of its own. */
  stopRequested: boolean
  /** Only of a process that ended without being asked to. */
  exitMessage?: string
}

export function requestEnd(owned: OwnedProcess): void {
  owned.stopRequested = true
  owned.startup.abort()
  terminate(owned.handle)
}

/** Whether a site that was found on some port is the one that this process serves. */
export function isServedBy(owned: OwnedProcess, { id, root, port, url }: LocalSite): boolean {
  const found = URL.parse(url)
  return (
    id === owned.siteId &&
    rootKeyOf(root) === owned.rootKey &&
    port === owned.port &&
    found?.protocol === 'http:' &&
    found.hostname === '127.0.0.1' &&
    Number(found.port || 80) === port &&
    !found.username &&
    !found.password
  )
}

/** Whether the server has said that its port was taken. */
export function saysPortConflict({ handle }: OwnedProcess): boolean {
  const output = `${collectedText(handle, 'stdout')}\n${collectedText(handle, 'stderr')}`
  return /\bEADDRINUSE\b|\bport \d+ is in use/i.test(output)
}

export function runtimeUrl(port: number): string {
  return `http://127.0.0.1:${port}/`
}
