import { readdirSync, rmSync } from 'node:fs'
import path from 'node:path'
import { takeLock } from 'durable-files'
import { Releases } from '../common/releases.ts'

/** Older runs may have any name, also one that leads out of the folder. */
const RUN_ID = /^run_[\da-f-]+$/

/**
 * Tells whether anybody works on a run, as several applications may share one history. Whoever does so holds a file,
 * which the system frees when the application dies.
 */
export class RunLocks {
  readonly #historyFile: string
  readonly #held = new Releases('locks of runs')

  constructor(historyFile: string) {
    this.#historyFile = historyFile
  }

  /** Until the answer is called, or `releaseAll`. */
  hold(runId: string): () => unknown {
    const release = this.#take(runId)
    return this.#held.add(() => release?.())
  }

  isHeld(runId: string): boolean {
    if (!RUN_ID.test(runId)) return false
    const release = this.#take(runId)
    release?.()
    return !release
  }

  /** A crash may leave files behind, also of runs that no history knows. A look at one that nobody holds removes it. */
  removeAbandoned(): void {
    const { dir, base } = path.parse(this.#historyFile)
    for (const name of readdirSync(dir)) if (name.startsWith(`${base}.`)) this.isHeld(name.slice(base.length + 1))
  }

  releaseAll(): Promise<void> {
    return this.#held.all()
  }

  /** Nothing while somebody has it. */
  #take(runId: string): (() => void) | undefined {
    const file = `${this.#historyFile}.${runId}`
    try {
      const release = takeLock(file)
      return release && (() => remove(file, release))
    } catch {
      // This file system can't tell.
      return () => undefined
    }
  }
}

function remove(file: string, release: () => void): void {
  release()
  try {
    rmSync(file, { force: true })
  } catch {
    // On Windows somebody may be looking at it. It says nothing.
  }
}
