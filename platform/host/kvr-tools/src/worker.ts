import type { WorkerOptions } from 'node:worker_threads'
import { Worker } from 'node:worker_threads'

/** The one message that a module sends from a thread of its own, which ends with that or with the signal. */
export function runWorker<T>(module: string, options: WorkerOptions, signal: AbortSignal): Promise<T> {
  signal.throwIfAborted()
  const worker = new Worker(module, options)
  return new Promise<T>((resolve, reject) => {
    worker.once('message', resolve).once('error', reject)
    signal.addEventListener('abort', () => reject(signal.reason), { once: true })
  }).finally(() => worker.terminate())
}
