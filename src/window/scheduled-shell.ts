import { messageOf } from '../common/message-of.ts'
import { Releases } from '../common/releases.ts'
import type { DesktopShellGeneration } from './shell-generation.ts'

export interface ScheduledShellOptions {
  /** Builds the window's generation; another one follows when the first could not be mounted. */
  build(): DesktopShellGeneration
  mounted(): void
  logError(text: string): void
}

/** The shell of one host generation, from its registration to its disposal. */
export class ScheduledShell {
  /** Everything that was opened for it; the main window goes last. */
  readonly releases = new Releases('shell')
  generation: DesktopShellGeneration | undefined

  readonly #options: ScheduledShellOptions
  #mountTask: Promise<void> | undefined
  #disposed = false

  constructor(options: ScheduledShellOptions) {
    this.#options = options
  }

  /** Every later call shares the first one's task. */
  mount(): Promise<void> {
    this.#mountTask ??= this.#mountGeneration()
    return this.#mountTask
  }

  /** Its caller doesn't wait: a failure is logged, and the next wish for the window brings another try. */
  mountUnwatched(): void {
    if (this.#disposed) return
    this.mount().catch((error) => {
      this.#options.logError(`kvr-plugin-desktop: the window could not be opened again: ${messageOf(error)}`)
      this.generation = undefined
      this.#mountTask = undefined
    })
  }

  /** Answers how the mount failed, if it did. What could not be released is tried again by the next call. */
  async dispose(): Promise<{ error: unknown } | undefined> {
    this.#disposed = true
    this.generation?.giveUpLoading()
    const mountFailure = await this.#mountTask?.then(
      () => undefined,
      (error: unknown) => ({ error }),
    )
    await this.#releaseAll()
    return mountFailure
  }

  async #mountGeneration(): Promise<void> {
    let generation: DesktopShellGeneration | undefined
    this.releases.add(() => generation?.release())
    generation = this.#options.build()
    this.generation = generation
    await generation.mount()
    this.#options.mounted()
  }

  async #releaseAll(): Promise<void> {
    try {
      await this.releases.all()
    } catch (cause) {
      const failures = (cause as AggregateError).errors
      for (const failure of failures)
        this.#options.logError(`kvr-plugin-desktop: shell disposal failed: ${messageOf(failure)}`)
      throw new AggregateError(failures, 'kvr-plugin-desktop: shell disposal failed')
    }
  }
}
