import type { CollectedOutput } from '@kestrove-ai/kvr-subprocess'

const TICK_MS = 1_000
const MAX_FRAGMENT_LENGTH = 2048
const PHASES =
  'Enumerating objects|Counting objects|Compressing objects|Receiving objects|Writing objects|Resolving deltas|Checking out files|Updating files|Filtering content|Uploading LFS objects'
const REPORT = new RegExp(
  String.raw`^\s*(?:remote:\s*)?(?<phase>${PHASES}):\s+(?:\d+%\s+\((?<done>\d+)/\d+\)|(?<count>\d+))(?:,\s+(?<size>\d+(?:\.\d+)?\s*[KMGT]?i?B))?`,
)

/** Calls `expired` when Git has said nothing new of its progress for so long. The answer ends the watch. */
export function watchProgress(
  output: CollectedOutput | undefined,
  idleTimeoutMs: number,
  { advanced, expired }: { advanced?: () => void; expired: () => void },
): () => void {
  const progress = new GitProgress(output)
  let last = performance.now()
  const timer = setInterval(() => {
    if (progress.advanced()) {
      last = performance.now()
      advanced?.()
    }
    if (performance.now() - last >= idleTimeoutMs) expired()
  }, TICK_MS)
  timer.unref()
  return () => clearInterval(timer)
}

class GitProgress {
  readonly #output: CollectedOutput | undefined
  readonly #seen = new Map<string, string>()
  #offset = 0
  #fragment = ''

  constructor(output: CollectedOutput | undefined) {
    this.#output = output
  }

  /** Whether any count has changed since the last call. */
  advanced(): boolean {
    if (!this.#output) return false
    const { text, nextOffset, lossy } = this.#output.readFrom(this.#offset)
    this.#offset = nextOffset
    const lines = `${lossy ? '' : this.#fragment}${text}`.split(/[\r\n]/)
    this.#fragment = lines.pop()!.slice(-MAX_FRAGMENT_LENGTH)
    return lines.filter((line) => this.#hasNewCount(line)).length > 0
  }

  #hasNewCount(line: string): boolean {
    const report = REPORT.exec(line)?.groups
    if (!report) return false
    const value = `${report.done ?? report.count} ${report.size ?? ''}`
    if (this.#seen.get(report.phase!) === value) return false
    this.#seen.set(report.phase!, value)
    return true
  }
}
