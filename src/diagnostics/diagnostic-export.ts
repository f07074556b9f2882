import { mkdir } from 'node:fs/promises'
import { Worker } from 'node:worker_threads'
import { builtModule } from '../common/package-paths.ts'
import { PRIVATE_FOLDER } from '../common/private-file.ts'
import { inUserData } from '../common/user-data.ts'
import type { DiagnosticArchiveInput } from './diagnostic-archive.ts'
import { flushInteractionLogs } from './interaction-log.ts'

export const DIAGNOSTIC_EXPORT_TIMEOUT_MS = 60_000
const MAX_EVIDENCE_BYTES = 50 * 1024 * 1024
const WORKER_HEAP_MB = 256

interface DesktopDiagnosticsOptions {
  appVersion: string
  crashDumpsDir?: string
  maxEvidenceBytes?: number
  signal?: AbortSignal
}

type DiagnosticsZipOptions = DesktopDiagnosticsOptions &
  Partial<Omit<DiagnosticArchiveInput, 'logsDir' | 'userDataDir'>>

/**
 * Writes the archive that a user can hand to support, and answers the file. Needs neither the host nor
 * a window: it may be all that still works.
 */
export async function exportDesktopDiagnostics(
  userData: string,
  { crashDumpsDir = inUserData(userData, 'crashDumps'), ...options }: DesktopDiagnosticsOptions,
): Promise<string> {
  const interactionFlushTimedOut = !(await flushInteractionLogs(userData))
  const logsDir = inUserData(userData, 'logs')
  // Whatever stands in its place, the archive gets the rest.
  await mkdir(logsDir, { recursive: true, mode: PRIVATE_FOLDER }).catch(() => undefined)
  return await exportDiagnosticsZip(logsDir, userData, {
    ...options,
    interactionFlushTimedOut,
    crashDumpsDir,
    runStatePath: inUserData(userData, 'crashEvidence'),
    lifecycleEvidencePath: inUserData(userData, 'lifecycleEvents'),
  })
}

/** Has the archive written beside the main thread, which the window needs. */
export async function exportDiagnosticsZip(
  logsDir: string,
  userDataDir: string,
  {
    signal,
    maxEvidenceBytes = MAX_EVIDENCE_BYTES,
    interactionFlushTimedOut = false,
    ...options
  }: DiagnosticsZipOptions,
): Promise<string> {
  if (!Number.isSafeInteger(maxEvidenceBytes) || maxEvidenceBytes <= 0) {
    throw new Error('kvr-plugin-desktop: diagnostic evidence byte limit must be a positive integer')
  }
  if (!/^[^\0\r\n]{1,512}$/.test(options.appVersion)) {
    throw new Error('kvr-plugin-desktop: diagnostic app version must be a single non-empty line')
  }
  const input: DiagnosticArchiveInput = {
    ...options,
    logsDir,
    userDataDir,
    maxEvidenceBytes,
    interactionFlushTimedOut,
  }
  const worker = new Worker(await onDisk(builtModule('diagnostic-export-worker')), {
    name: 'kvr-diagnostic-export',
    workerData: input,
    resourceLimits: { maxOldGenerationSizeMb: WORKER_HEAP_MB },
  })
  return await waitForDiagnosticExportWorker(worker, DIAGNOSTIC_EXPORT_TIMEOUT_MS, signal)
}

/** Where a packed application has the file. Without the web-view runtime there is none, and no name for its archive. */
async function onDisk(file: string): Promise<string> {
  const paths = await import('../profiles/packages/archive-paths.ts').catch(() => undefined)
  return paths?.unpackedArchivePath(file) ?? file
}

type Answer = { ok: true; path: string } | { ok: false; error: string }

/** The first thing that the worker does counts, whatever it is; then it ends. */
export async function waitForDiagnosticExportWorker(
  worker: Pick<Worker, 'once' | 'terminate'>,
  timeoutMs = DIAGNOSTIC_EXPORT_TIMEOUT_MS,
  signal?: AbortSignal,
): Promise<string> {
  const { promise, resolve, reject } = Promise.withResolvers<string>()
  const fail = (reason: string) => reject(new Error(`kvr-plugin-desktop: diagnostic export worker ${reason}`))
  const cancel = () => reject(new DOMException('Diagnostic export was cancelled.', 'AbortError'))
  worker.once('message', (answer: Answer) => (answer.ok ? resolve(answer.path) : reject(new Error(answer.error))))
  worker.once('error', reject)
  worker.once('exit', (code) => fail(`exited with code ${code}`))
  const timer = setTimeout(() => fail(`timed out after ${timeoutMs}ms`), timeoutMs)
  signal?.addEventListener('abort', cancel)
  if (signal?.aborted) cancel()
  try {
    return await promise
  } finally {
    clearTimeout(timer)
    signal?.removeEventListener('abort', cancel)
    worker.terminate().catch(() => undefined)
  }
}
