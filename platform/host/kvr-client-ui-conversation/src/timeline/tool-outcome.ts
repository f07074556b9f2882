import type { ToolNode } from '../chat.ts'

/** How a call went, as its row tells it: the key of a text with its values, and how much it matters. */
export interface Outcome {
  look: 'running' | 'waiting' | 'failed' | 'quiet'
  text: string
  values?: Record<string, unknown>
}

/** What the host's shell records of a command, and the host itself of a call that the user rejected. */
interface Recorded {
  kind?: unknown
  exitCode?: unknown
  signal?: unknown
  timedOut?: unknown
  aborted?: unknown
}

/** Nothing for a call that simply succeeded, or has not begun. `running` is whether its turn goes on. */
export function outcomeOf(
  { result, waitsFor }: Pick<ToolNode, 'result' | 'waitsFor'>,
  running: boolean,
): Outcome | undefined {
  if (!result) {
    // A turn that died with the application has calls that nobody will answer.
    if (!running) return { look: 'quiet', text: 'tool.unanswered' }
    if (waitsFor === 'turn') return undefined
    return waitsFor ? { look: 'waiting', text: 'tool.waiting' } : { look: 'running', text: 'tool.running' }
  }
  const { kind, exitCode, signal, timedOut, aborted } = Object(result.value) as Recorded
  if (kind === 'rejected') return { look: 'quiet', text: 'tool.rejected' }
  if (kind === 'background') return { look: 'quiet', text: 'tool.background' }
  if (kind === 'foreground') {
    if (aborted) return { look: 'quiet', text: 'turn.stopped' }
    if (timedOut) return { look: 'failed', text: 'tool.timedOut' }
    if (exitCode === null) return { look: 'failed', text: 'tool.signal', values: { signal } }
    if (exitCode !== 0) return { look: 'failed', text: 'tool.exit', values: { code: exitCode } }
  }
  return result.failed ? { look: 'failed', text: 'tool.failed' } : undefined
}
