import { technicalText } from '../diagnostics/reports/exception-evidence.ts'

const MAX_RECENT = 14
const MAX_LINES = 13
/** Of the time that each line begins with. */
const TIME_LENGTH = 24

/** What happened to one document of the window, in few lines without secrets. */
export class WindowObservations {
  readonly #recent: string[] = []
  /** They may come often, and would leave no room for anything else. */
  readonly #foreground = new Map<'started' | 'interrupted', string>()
  #document: string | undefined
  #lastResource: string | undefined
  #firstFailedResource: string | undefined
  #resources = 0
  #failedResources = 0

  note(text: string): string {
    const line = lineOf(text)
    this.#recent.push(line)
    if (this.#recent.length > MAX_RECENT) this.#recent.shift()
    return line
  }

  /** The outcome of the document's own request. */
  noteDocument(outcome: string): void {
    this.#document = this.note(`主文档 ${outcome}`)
  }

  noteResource(file: string, outcome: string): void {
    const hasFailed = outcome.startsWith('failed ')
    this.#resources += 1
    if (hasFailed) this.#failedResources += 1
    const counted = `observed=${this.#resources} failed=${this.#failedResources}`
    this.#lastResource = this.note(`资源 ${file} ${outcome} ${counted}`)
    if (hasFailed) this.#firstFailedResource ??= this.#lastResource
  }

  noteForeground(kind: 'started' | 'interrupted', text: string): void {
    this.#foreground.set(kind, lineOf(text))
  }

  /** Oldest first: how the document was loaded, and the newest of the rest that is no older than that. */
  lines(maxAgeMs: number): string[] {
    const oldest = new Date(Date.now() - maxAgeMs).toISOString()
    const loading = [this.#document, this.#firstFailedResource, this.#lastResource].filter((line) => line !== undefined)
    const kept = new Set(loading)
    const others = [...this.#recent, ...this.#foreground.values()]
      .filter((line) => !kept.has(line) && timeOf(line) >= oldest)
      .sort(byTime)
    return [...kept, ...others.slice(kept.size - MAX_LINES)].sort(byTime)
  }
}

function lineOf(text: string): string {
  return `${new Date().toISOString()} ${technicalText(text)}`
}

function timeOf(line: string): string {
  return line.slice(0, TIME_LENGTH)
}

function byTime(a: string, b: string): number {
  return timeOf(a) < timeOf(b) ? -1 : timeOf(a) > timeOf(b) ? 1 : 0
}
