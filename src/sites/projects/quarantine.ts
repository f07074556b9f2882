import { LocalSiteGitProcessActiveError } from '../errors.ts'
import { rootKeyOf } from '../paths.ts'

/** Roots in which Git may still be at work. They stay closed until it has ended. */
export class GitQuarantine {
  /** By the key of a root, or of a clone. */
  readonly #closed = new Map<string, LocalSiteGitProcessActiveError>()

  /** Refuses a root that is closed, unless Git has ended there meanwhile. */
  async assertEnded(...places: string[]): Promise<void> {
    for (const place of places) {
      const failure = this.#closed.get(rootKeyOf(place))
      if (await failure?.recovered()) this.#open(failure)
    }
    this.assertOpen(...places)
  }

  /** The same, but as it was last known. */
  assertOpen(...places: string[]): void {
    for (const place of places) {
      const failure = this.#closed.get(rootKeyOf(place))
      if (failure) throw failure
    }
  }

  isClosed(root: string): boolean {
    return this.#closed.has(rootKeyOf(root))
  }

  close(place: string, failure: LocalSiteGitProcessActiveError): void {
    this.#closed.set(rootKeyOf(place), failure)
  }

  /** Closes the root when the operation leaves a Git process behind. */
  async during<Result>(root: string, operation: () => Promise<Result>): Promise<Result> {
    try {
      return await operation()
    } catch (failure) {
      if (failure instanceof LocalSiteGitProcessActiveError) this.close(root, failure)
      throw failure
    }
  }

  /** One process may have closed several places. */
  #open(failure: LocalSiteGitProcessActiveError | undefined): void {
    for (const [place, reason] of this.#closed) if (reason === failure) this.#closed.delete(place)
  }
}
