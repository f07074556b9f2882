import { Session } from 'node:inspector'
import { parentPort, workerData } from 'node:worker_threads'
import type { GuardData } from './plugin-guard.ts'

const { beats, patienceMs }: GuardData = workerData
const LOOKS = 20

// Now: a main thread that hangs lets nobody in.
const session = new Session()
session.connectToMainThread()
parentPort?.postMessage('ready')

let last = -1
let silent = 0
// Looks are counted, not time: a machine that has slept must not look like a plugin that hangs.
setInterval(() => {
  const beat = Atomics.load(beats, 0)
  silent = beat === last ? silent + 1 : 0
  last = beat
  if (silent === LOOKS) interrupt()
}, patienceMs / LOOKS)

function interrupt(): void {
  session.post('Runtime.evaluate', { expression: 'new Error().stack' }, (_error, answer) => {
    parentPort?.postMessage({ stack: String(answer?.result.value) })
    session.post('Runtime.terminateExecution')
  })
}
