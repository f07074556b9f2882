/*
 * Runs a node or npm command through a subprocess service and judges its outcome only after its
 * process tree was dealt with. runSiteCommand turns the end of the child into an End value, hands
 * it to confirmExit, and then checks for errors, timeout, abort and exit code in that order.
 * Meanwhile Progress polls the same collected output on a timer, with its own offsets.
 */
import type {
  CollectedOutput,
  SubprocessExit,
  SubprocessHandle,
  SubprocessService,
  SubprocessSpec,
} from '@kestrove-ai/kvr-subprocess'
import { diagnosticTail } from '../common/diagnostic-tail.ts'
import { messageOf } from '../common/message-of.ts'

const PROGRESS_MS = 500
/** Time for a tree to end by itself after its command. */
const EXIT_MS = 3_000
/** Time for a terminated tree. */
const CLEANUP_MS = 8_000

export type SiteCommand = 'node' | 'npm'

export interface CommandOutput {
  stdout: string
  stderr: string
}

interface Limits {
  timeoutMs: number
  signal: AbortSignal
  onOutput?: (text: string) => void
}

/**
 * Runs one command and answers only when nothing of its process tree is left. When that can't be
 * confirmed, the failure has `processTreeExited` false: a second run could meet the first.
 */
export async function runSiteCommand(
  command: SiteCommand,
  subprocess: SubprocessService,
  spec: SubprocessSpec,
  { timeoutMs, signal: caller, onOutput }: Limits,
): Promise<CommandOutput> {
  // The deadline is kept apart from the caller's signal, so that the checks below can tell a
  // timeout from an abort.
  const deadline = AbortSignal.timeout(timeoutMs)
  const signal = AbortSignal.any([caller, deadline])
  signal.throwIfAborted()
  const child = subprocess.spawn({ ...spec, signal })
  const progress = onOutput && new Progress(child, onOutput)
  try {
    // A rejection becomes a value as well, because the tree has to be gone before either outcome
    // is reported.
    const end = await child.done.then(
      (exit): End => ({ exit }),
      (error: unknown): End => ({ error }),
    )
    await confirmExit(command, child, end, signal)
    if (!end.exit) throw end.error
    // This comes before the exit code is looked at: a command that exits with 0 after the deadline
    // still fails.
    if (deadline.aborted) throw new Error('npm operation timed out')
    caller.throwIfAborted()
    // A receiver's error is thrown here, ahead of the exit code, since the command was terminated
    // because of it.
    progress?.finish()
    if (!isSuccess(end.exit)) throw commandFailure(command, end.exit, 'phase=exit', child)
    return { stdout: everything(child.collected.stdout), stderr: everything(child.collected.stderr) }
  } finally {
    progress?.stop()
  }
}

/** How the command itself ended, or why that is not known. */
type End = { exit: SubprocessExit; error?: undefined } | { exit?: undefined; error: unknown }

async function confirmExit(
  command: SiteCommand,
  child: SubprocessHandle,
  { exit, error: primary }: End,
  signal: AbortSignal,
): Promise<void> {
  let phase = 'terminate'
  let isTerminated = false
  const terminate = () => {
    // Set before the call, so that a terminate that throws is not tried again in the catch block.
    isTerminated = true
    child.terminate()
  }
  try {
    // After a clean exit the rest of the tree may end by itself for EXIT_MS. In the other cases it
    // is terminated at once.
    if (!exit || !isSuccess(exit) || signal.aborted) terminate()
    if (exit) {
      phase = 'waitForExit'
      if (await child.waitForExit(AbortSignal.any([AbortSignal.timeout(EXIT_MS), signal]))) return
    }
    phase = 'cleanup'
    // A failed command is terminated a second time here if its tree outlived the first wait.
    // Without an exit, the call above was enough.
    if (exit) terminate()
    if (!(await child.waitForExit(AbortSignal.timeout(CLEANUP_MS)))) throw new Error('npm process tree did not stop')
  } catch (failure) {
    const cleanup = [failure]
    if (!isTerminated) {
      try {
        terminate()
      } catch (error) {
        cleanup.push(error)
      }
    }
    // The cause is the run's own error if it has one. For a successful command it is the trouble
    // with the tree, which is therefore cut from the list; otherwise it is the unsuccessful exit.
    if (!exit) throw processTreeFailure(command, phase, primary, cleanup)
    if (isSuccess(exit)) throw processTreeFailure(command, phase, failure, cleanup.slice(1))
    const unsuccessful = commandFailure(command, exit, `phase=exit, signal=${exit.signal}`, child)
    throw processTreeFailure(command, phase, unsuccessful, cleanup)
  }
}

function processTreeFailure(command: SiteCommand, phase: string, cause: unknown, cleanup: readonly unknown[]): Error {
  const entries = [cause, ...cleanup].map((error, index) => {
    // A cause that stands alone is the trouble with the tree itself, so it is labelled `cleanup`.
    const label = index === 0 && cleanup.length ? 'primary' : 'cleanup'
    return `${label}: ${diagnosticTail(messageOf(error))}`
  })
  const message = `${command} process tree exit is unknown; retry is unsafe (phase=${phase}); ${entries.join('; ')}`
  const failure = cleanup.length
    ? new AggregateError([cause, ...cleanup], message, { cause })
    : new Error(message, { cause })
  return Object.defineProperty(failure, 'processTreeExited', { value: false, enumerable: true })
}

function commandFailure(command: SiteCommand, exit: SubprocessExit, detail: string, child: SubprocessHandle): Error {
  const tail = diagnosticTail(everything(child.collected.stderr))
  return new Error(
    `${command} failed (${exit.exitCode ?? exit.signal}) (${detail})${tail ? `; stderr tail: ${tail}` : ''}`,
  )
}

function isSuccess({ exitCode, signal }: SubprocessExit): boolean {
  return exitCode === 0 && signal === null
}

function everything(output: CollectedOutput | undefined): string {
  // Reads from the start, whatever Progress has passed on already. A stream that was not collected
  // gives an empty text.
  return output?.readFrom(0).text ?? ''
}

/** Passes new output on while the command runs. A receiver that fails ends the command. */
class Progress {
  readonly #child: SubprocessHandle
  readonly #onOutput: (text: string) => void
  readonly #timer: NodeJS.Timeout
  readonly #offsets = { stdout: 0, stderr: 0 }
  /**
   * The wrapper object makes a failure visible even when the thrown value is undefined.
   */
  #failure: { error: unknown } | undefined

  constructor(child: SubprocessHandle, onOutput: (text: string) => void) {
    this.#child = child
    this.#onOutput = onOutput
    this.#timer = setInterval(() => this.#tick(), PROGRESS_MS)
  }

  /** The last output, once the command has ended. */
  finish(): void {
    if (this.#failure) throw this.#failure.error
    this.#read()
  }

  stop(): void {
    clearInterval(this.#timer)
  }

  #tick(): void {
    try {
      this.#read()
    } catch (error) {
      // An error that left the timer callback would be uncaught, so it is kept for finish().
      this.#failure = { error }
      this.stop()
      try {
        this.#child.terminate()
      } catch {
        // The run goes on to its own end, and fails then.
      }
    }
  }

  #read(): void {
    for (const stream of ['stdout', 'stderr'] as const) {
      const output = this.#child.collected[stream]
      if (!output) continue
      const { text, nextOffset } = output.readFrom(this.#offsets[stream])
      // Moved on before the receiver is called, so that text is not offered twice when the
      // receiver throws.
      this.#offsets[stream] = nextOffset
      if (text) this.#onOutput(text)
    }
  }
}
