import { once } from 'node:events'
import { getHeapStatistics } from 'node:v8'
import { Worker } from 'node:worker_threads'

/** More than any plugin should take at once, and less than a user waits for an end that they have asked for. */
const PATIENCE_MS = 10_000
/** At the whole of it the process dies, too soon for anybody's patience. */
const MAX_HEAP_BYTES = getHeapStatistics().heap_size_limit / 2

/**
 * Keeps plugins from ending the process, at whatever time: nobody would learn why it has gone. It becomes an error that
 * names the plugin's code. The application itself ends through the web-view runtime.
 */
export function keepPluginsFromExiting(): () => void {
  const { exit } = process
  process.exit = (code) => {
    throw new Error(`a plugin has called process.exit(${code ?? ''})`)
  }
  return () => {
    process.exit = exit
  }
}

/** Watches over work that may never let the main thread go on. */
export interface PluginGuard {
  /** Fails as soon as a plugin had to be interrupted. */
  during<T>(work: Promise<T>): Promise<T>
  release(): Promise<void>
}

/** Turns an endless loop, in which every start would end, into an error that names the plugin's code. */
export async function guardAgainstLoops(patienceMs = PATIENCE_MS, maxHeapBytes = MAX_HEAP_BYTES): Promise<PluginGuard> {
  // Whoever debugs a plugin stops at its lines for as long as it takes.
  if (process.getBuiltinModule('node:inspector').url()) {
    return { during: (work) => work, release: () => Promise.resolve() }
  }
  const beats = new Int32Array(new SharedArrayBuffer(4))
  const pulse = setInterval(() => Atomics.add(beats, 0, 1), patienceMs / 40)
  const workerData: WatchData = { beats, patienceMs, maxHeapBytes }
  const worker = new Worker(`(${watchMainThread})()`, { eval: true, name: 'kvr-plugin-guard', workerData })
  worker.unref()
  const stuck = Promise.withResolvers<never>()
  // Nothing may be under way when it comes.
  stuck.promise.catch(() => undefined)
  worker.on('error', stuck.reject)
  await once(worker, 'message')
  worker.on('message', (loop: Loop) => stuck.reject(loopError(loop)))
  return {
    during: (work) => Promise.race([work, stuck.promise]),
    release: async () => {
      clearInterval(pulse)
      await worker.terminate()
    },
  }
}

interface WatchData {
  /** Counts up as long as the main thread goes on. */
  beats: Int32Array
  patienceMs: number
  maxHeapBytes: number
}

interface Loop {
  offence: string
  stack: string
}

/** Runs in the worker, from its text alone, so it sees nothing of this module. */
function watchMainThread(): void {
  const { Session } = process.getBuiltinModule('node:inspector')
  const { parentPort, workerData } = process.getBuiltinModule('node:worker_threads')
  const { beats, patienceMs, maxHeapBytes }: WatchData = workerData
  const looks = 20
  // The callback of a timer leaves remains in Node, which ends the process over them. The handling of an error that
  // nobody has caught clears them away, and this one is told of elsewhere.
  const interrupt = `{
    const { stack } = new Error()
    process.setUncaughtExceptionCaptureCallback(() => undefined)
    process._fatalException()
    process.setUncaughtExceptionCaptureCallback(null)
    stack
  }`
  // Now: a main thread that hangs lets nobody in.
  const session = new Session()
  session.connectToMainThread()
  parentPort?.postMessage('ready')
  let last = -1
  let silent = 0
  let interrupted = -1
  const interruptFor = (offence: string) => {
    // Once for each loop: a second time would hit whatever follows it.
    if (interrupted === last) return
    interrupted = last
    session.post('Runtime.evaluate', { expression: interrupt }, (_error, answer) => {
      parentPort?.postMessage({ offence, stack: String(answer?.result.value) } satisfies Loop)
      session.post('Runtime.terminateExecution')
    })
  }
  // Looks are counted, not time: a machine that has slept must not look like a plugin that hangs.
  setInterval(() => {
    const beat = Atomics.load(beats, 0)
    silent = beat === last ? silent + 1 : 0
    last = beat
    if (silent >= looks) interruptFor(`did not let the application go on for ${patienceMs / 1000} s`)
    else if (silent) {
      session.post('Runtime.getHeapUsage', (_error, heap) => {
        const { usedSize = 0 } = (heap ?? {}) as { usedSize?: number }
        if (silent && usedSize > maxHeapBytes) interruptFor('took nearly all memory that the application may have')
      })
    }
  }, patienceMs / looks)
}

function loopError({ offence, stack }: Loop): Error {
  const [, ...frames] = stack
    .split('\n')
    .filter((line) => line.startsWith('    at ') && !line.includes('node:internal'))
  // Below the plugin's own code stands the host's.
  const host = frames.findIndex((line) => /^ +at (?:async )?(?:Fiber|Loader)\./.test(line))
  const own = host < 0 ? frames : frames.slice(0, host)
  return new Error([`a plugin ${offence}:`, ...own].join('\n'))
}
