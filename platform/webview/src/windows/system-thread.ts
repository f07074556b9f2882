import { createRequire } from 'node:module'
import { Worker } from 'node:worker_threads'
import { openLibrary } from './library.ts'

export type ThreadTools = { koffi: any; openLibrary: typeof openLibrary } & typeof import('node:worker_threads')

/**
 * Runs a function on a thread of its own: Windows' menus and dialogs stop the one that shows them. The function may use
 * nothing of its module, as only its text goes there.
 */
export function startSystemThread(work: (tools: ThreadTools) => void, name: string, workerData?: unknown): Worker {
  const koffi = JSON.stringify(createRequire(import.meta.url).resolve('koffi'))
  const tools = `{ ...require('node:worker_threads'), koffi: require(${koffi}), openLibrary: ${openLibrary} }`
  return new Worker(`(${work})(${tools})`, { eval: true, name, workerData })
}
