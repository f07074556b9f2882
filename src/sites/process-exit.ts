import type { SubprocessHandle } from '@kestrove-ai/kvr-subprocess'
import { abortError, unlessAborted } from '../common/unless-aborted.ts'

const PROCESS_EXIT_TIMEOUT_MS = 8_000

/** False also when it is not known. */
export async function processTreeExited(
  handle: SubprocessHandle,
  timeoutMs = PROCESS_EXIT_TIMEOUT_MS,
): Promise<boolean> {
  const signal = AbortSignal.timeout(timeoutMs)
  return await whileActive(treeExit(handle, signal), signal, false)
}

export async function treeExit(handle: SubprocessHandle, signal?: AbortSignal): Promise<boolean> {
  try {
    return await handle.waitForExit(signal)
  } catch {
    return false
  }
}

export function terminate(handle: SubprocessHandle): void {
  try {
    handle.terminate()
  } catch {
    // Whether the tree ends is looked at afterwards in any case.
  }
}

/** What the operation answers, or `cancelled` once the signal has aborted. The operation goes on then, unheard. */
export async function whileActive<Value>(
  operation: Promise<Value>,
  signal: AbortSignal,
  cancelled: Value,
): Promise<Value> {
  try {
    const value = await unlessAborted(operation, signal, () => abortError('no longer waited for'))
    return signal.aborted ? cancelled : value
  } catch (error) {
    if (signal.aborted) return cancelled
    throw error
  }
}
