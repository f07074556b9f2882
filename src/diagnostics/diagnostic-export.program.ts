/*
 * Runs the archive writer on a worker thread and posts back one message: its path or the failure's
 * text.
 */
import { parentPort, workerData } from 'node:worker_threads'
import { messageOf } from '../common/message-of.ts'
import { writeDiagnosticArchive } from './diagnostic-archive.ts'

try {
  parentPort?.postMessage({ ok: true, path: writeDiagnosticArchive(workerData) })
} catch (error) {
  parentPort?.postMessage({ ok: false, error: messageOf(error) })
}
