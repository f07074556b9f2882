/*
 * Runs one command through a runner and turns its outcome into a record or a thrown error.
 * Cancellation and timeout are judged first, since the output of such a run may be cut short. The
 * output is parsed before the exit code is looked at, so that a failure can be told with the
 * message in the tool's JSON.
 */
import { isRecord } from '../../common/records.ts'
import { TabwrightError, type TabwrightRunResult, tabwrightCancellation } from './tabwright-error.ts'
import type { TabwrightRunner, TabwrightRunOptions } from './tabwright-processes.ts'

export type Payload = Record<string, unknown>

/** What the tool answers to a command; a failure of it is thrown in its own words. */
export async function askTabwright(
  runner: TabwrightRunner,
  args: readonly string[],
  options: TabwrightRunOptions,
): Promise<Payload> {
  if (options.signal?.aborted) throw tabwrightCancellation()
  const result = await runner.run(args, options)
  if (result.aborted) throw tabwrightCancellation()
  if (result.timedOut) throw new TabwrightError('Tabwright command timed out.', 'TABWRIGHT_TIMEOUT', result)
  // Empty or unreadable output throws here, whatever the exit code; the error carries the run's
  // result, so the code isn't lost.
  const answer = parsed(result)
  const failed = (text: string) => new TabwrightError(failureText(answer) || text, 'TABWRIGHT_COMMAND_FAILED', result)
  if (result.code !== 0) throw failed(result.stderr.trim() || `Tabwright exited with code ${result.code ?? 'unknown'}.`)
  if (isRecord(answer) && answer.ok === false) throw failed('Tabwright command failed.')
  return payloadOf(answer)
}

/** The answer itself, or what it wraps. */
export function payloadOf(answer: unknown): Payload {
  if (!isRecord(answer)) return {}
  // `data` goes before `result`. When neither is a record, as in `{ ok: true, data: 'x' }`, the
  // whole answer is returned.
  return [answer.data, answer.result].find(isRecord) ?? answer
}

/** What the page shows, for those who read. */
export function observedText(observation: unknown): string {
  const payload = payloadOf(observation)
  return textOf(payload.text) ?? textOf(payload.snapshot) ?? ''
}

export function textOf(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined
}

function parsed(result: TabwrightRunResult): unknown {
  const output = result.stdout.trim()
  if (!output) {
    const reason = result.stderr.trim() || 'Tabwright returned no JSON output.'
    throw new TabwrightError(reason, 'TABWRIGHT_EMPTY_OUTPUT', result)
  }
  try {
    return JSON.parse(output)
  } catch {
    const start = output.slice(0, 240)
    throw new TabwrightError(`Tabwright returned invalid JSON: ${start}`, 'TABWRIGHT_INVALID_JSON', result)
  }
}

function failureText(answer: unknown): string | undefined {
  if (!isRecord(answer)) return undefined
  const { message, error, reason, detail } = answer
  // Blank texts are passed over: `{ message: ' ', error: 'gone' }` gives 'gone'. An `error` that
  // is a record is asked for its message last.
  const said = [message, error, reason, detail].map(textOf).find((text) => text?.trim())
  return said ?? (isRecord(error) ? textOf(error.message) : undefined)
}
