import { stat } from 'node:fs/promises'
import type { Sentence } from '@kestrove-ai/kvr-api-remotes'
import type { Session } from '@kestrove-ai/kvr-session'

type Look = (directory: string) => Promise<{ isDirectory(): boolean }>

/** The service `workingDirectory`. */
export class WorkingDirectory {
  /**
   * A drive that is gone may never answer, and each look at it keeps one of the few threads that read all files of the
   * process.
   */
  readonly #looks = new Map<string, Promise<boolean>>()
  readonly #look: Look

  constructor(look: Look = stat) {
    this.#look = look
  }

  /** The folder that the agent works in, once it is known to exist; nothing for a session without one. */
  async ensure({ session }: { session: Session }, signal?: AbortSignal): Promise<string | undefined> {
    const directory = this.get(session)
    if (directory === undefined) return undefined
    signal?.throwIfAborted()
    const stopped = Promise.withResolvers<never>()
    const stop = () => stopped.reject(signal!.reason)
    signal?.addEventListener('abort', stop)
    const there = await Promise.race([this.#isThere(directory), stopped.promise]).finally(() =>
      signal?.removeEventListener('abort', stop),
    )
    signal?.throwIfAborted()
    // The page recognises this sentence and offers to choose another folder.
    if (!there)
      throw new Error(`working-directory: directory does not exist: ${JSON.stringify(directory)}` satisfies Sentence)
    return directory
  }

  get(session: Session): string | undefined {
    return session.header.cwd
  }

  #isThere(directory: string): Promise<boolean> {
    const known = this.#looks.get(directory)
    if (known) return known
    const look = this.#look(directory)
      .then(
        (info) => info.isDirectory(),
        () => false,
      )
      .finally(() => this.#looks.delete(directory))
    this.#looks.set(directory, look)
    return look
  }
}
