import { randomUUID } from 'node:crypto'
import path from 'node:path'
import { inUserData } from '../common/user-data.ts'
import { withinTime } from '../common/within-time.ts'
import { InteractionSegments } from './interaction-segments.ts'

const MAX_QUEUED = 128
const BATCH = 16
const MAX_LINE_BYTES = 2048
const PATIENCE_MS = 1500

/** Without these the log could not tell later why the window did not answer. */
const CRITICAL = /^(?:native-dialog-.*|renderer-probe-.*|window-unresponsive|window-responsive|renderer-gone)$/

export type RecordInteraction = (event: string, details?: Record<string, unknown>) => void

export interface InteractionLog extends RecordInteraction {
  /** Settles when everything is written, or could not be in time. Never fails. */
  close(): Promise<void>
}

export type NativeDialog =
  | 'workspace-folder-picker'
  | 'workspace-volume-check'
  | 'attachment-picker'
  | 'folder-open-error'
  | 'diagnostic-export'
  | 'repository-trust'

/** What every log of this process is still to write, by its user-data folder. */
const pendingWrites = new Map<string, Set<Promise<void>>>()

/** Evidence for a window that does not answer its user. Its caller waits for nothing, and never hears of a failure. */
export function createInteractionLog(userData: string): InteractionLog {
  const segments = new InteractionSegments(inUserData(userData, 'windowInteraction'))
  const run = randomUUID()
  const queue: { line: string; critical: boolean }[] = []
  let lost = 0
  let draining: Promise<void> | undefined
  let closed = false

  const lineOf = (event: string, details?: Record<string, unknown>) =>
    `${JSON.stringify({ time: new Date().toISOString(), run, event, ...details })}\n`

  const record: RecordInteraction = (event, details) => {
    if (closed) return
    const line = lineOf(event, details)
    if (Buffer.byteLength(line) > MAX_LINE_BYTES) return
    const critical =
      CRITICAL.test(event) ||
      (event === 'renderer-responded' && ['backdrop', 'viewport-layer'].includes(String(details?.lastPointer)))
    if (queue.length === MAX_QUEUED) {
      lost += 1
      const expendable = queue.findIndex((queued) => !queued.critical)
      if (expendable < 0 && !critical) return
      queue.splice(Math.max(expendable, 0), 1)
    }
    queue.push({ line, critical })
    draining ??= registerWrite(userData, Promise.resolve().then(drain))
  }

  const drain = async () => {
    while (queue.length) {
      const batch = queue.splice(0, BATCH).map(({ line }) => line)
      const omitted = lost
      lost = 0
      try {
        await segments.append(omitted ? [lineOf('records-omitted', { count: omitted }), ...batch] : batch)
      } catch {
        lost += omitted + batch.length
        // The next batch begins a new file.
        await segments.close().catch(() => undefined)
      }
    }
    draining = undefined
  }

  const close = async () => {
    closed = true
    const ended = Promise.resolve(draining).then(() => segments.close())
    await withinTime(ended, PATIENCE_MS).catch(() => undefined)
  }
  return Object.assign(record, { close })
}

/** Whether everything recorded until now has been dealt with in time. */
export async function flushInteractionLogs(userData: string, timeoutMs = PATIENCE_MS): Promise<boolean> {
  const writes = [...(pendingWrites.get(path.resolve(userData)) ?? [])]
  return (await withinTime(Promise.all(writes), timeoutMs)) !== undefined
}

/** Shows a dialog of the system, and records for how long the window was not to be used. */
export async function trackNativeDialog<Answer>(
  record: RecordInteraction | undefined,
  dialog: NativeDialog,
  open: () => Promise<Answer>,
): Promise<Answer> {
  const shown = { dialog, instance: randomUUID() }
  record?.('native-dialog-opened', shown)
  try {
    return await open()
  } finally {
    record?.('native-dialog-closed', shown)
  }
}

function registerWrite(userData: string, write: Promise<void>): Promise<void> {
  const directory = path.resolve(userData)
  const writes = pendingWrites.get(directory) ?? new Set()
  pendingWrites.set(directory, writes.add(write))
  return write.finally(() => {
    writes.delete(write)
    if (!writes.size) pendingWrites.delete(directory)
  })
}
