/*
 * Passes on a starting page's error messages, masked and cut, until a byte budget or a deadline
 * set at construction runs out, or stop() empties the budget.
 */
import { maskSecrets } from '../common/mask-secrets.ts'

const BUDGET_BYTES = 16 * 1024
const LONGEST_BYTES = 2048
const LONGEST_READ = 8192
const LINE_COST_BYTES = 48
const DURATION_MS = 60_000

/** Copies what goes wrong while the main page starts; of what it writes later, conversations among it, nothing. */
export class RendererStartupLog {
  readonly #write: (text: string) => void
  readonly #now: () => number
  readonly #deadline: number
  #budget = BUDGET_BYTES

  constructor(write: (text: string) => void, now: () => number = Date.now) {
    this.#write = write
    this.#now = now
    this.#deadline = now() + DURATION_MS
  }

  append(level: string, message: string): void {
    if (level !== 'error' || this.#budget <= 0 || this.#now() >= this.#deadline) return
    const masked = Buffer.from(maskSecrets(message.slice(0, LONGEST_READ)))
    const kept = masked.subarray(0, Math.min(LONGEST_BYTES, this.#budget))
    // The fixed cost per line makes many tiny messages use up the budget too. The last line can
    // take it below zero, which append treats as spent.
    this.#budget -= kept.length + LINE_COST_BYTES
    this.#write(`renderer startup error (diagnostic only): ${kept}`)
  }

  stop(): void {
    this.#budget = 0
  }
}
