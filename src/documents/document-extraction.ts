import executable from 'desktop-webview/executable'
import { builtModule } from '../common/package-paths.ts'
import type { Spawn } from '../common/watched-process.ts'
import { runToEnd } from '../common/watched-process.ts'
import { plainScriptEnvironment } from '../system/plain-script.ts'
import type { DocumentContent } from './document-content.ts'
import { DOCUMENT_RESULT_BYTES } from './document-content.ts'

/** A little less than a call has, so that its own end says more. */
const ENGINE_TIMEOUT_MS = 55_000
const MAX_DIAGNOSTIC = 4000

/** What a document says. It is read in a process of its own, which gets no more than its bytes. */
export async function extractDocument(
  document: Uint8Array | AsyncIterable<Uint8Array>,
  extension: string,
  signal: AbortSignal,
  spawn?: Spawn,
): Promise<DocumentContent> {
  return (await runWorker([extension], { document, signal, spawn })) as DocumentContent
}

/** Fails for what no office program should open: no document, or one that would fill its memory. */
export async function checkDocument(document: Uint8Array, extension: string, signal: AbortSignal): Promise<void> {
  await runWorker([extension, 'check'], { document, signal })
}

async function runWorker(
  task: string[],
  { document, signal, spawn }: { document: Uint8Array | AsyncIterable<Uint8Array>; signal: AbortSignal; spawn?: Spawn },
): Promise<unknown> {
  signal.throwIfAborted()
  const worker = builtModule('document-extraction-worker')
  const { exitCode, stdout, stderr, stopped } = await runToEnd(executable, [worker, ...task], {
    env: plainScriptEnvironment({ ...process.env, NODE_OPTIONS: '', RAYON_NUM_THREADS: '2' }),
    input: document,
    timeoutMs: ENGINE_TIMEOUT_MS,
    maxOutputBytes: DOCUMENT_RESULT_BYTES,
    signal,
    spawn,
  })
  if (stopped === 'abort') throw signal.reason
  if (stopped === 'output') throw new Error('DOCUMENT_OUTPUT_LIMIT: worker result exceeds 32 MiB')
  if (stopped === 'timeout') throw new Error('DOCUMENT_EXTRACTION_FAILED: extraction took longer than 55 seconds')
  if (stopped instanceof Error) throw stopped
  if (exitCode !== 0) {
    const diagnostic = stderr.slice(0, MAX_DIAGNOSTIC) || `worker exited ${exitCode}`
    throw new Error(`DOCUMENT_EXTRACTION_FAILED: ${diagnostic}`)
  }
  try {
    return JSON.parse(stdout)
  } catch {
    throw new Error('DOCUMENT_INVALID_RESULT: worker returned invalid JSON')
  }
}
