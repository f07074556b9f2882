import { messageOf } from './message-of.ts'

export type Release = () => unknown

/**
 * What an owner has registered, opened or started, each with its way back. They are released backwards;
 * one that fails does not stop the others, and is tried again by the next release.
 */
export class Releases {
  readonly #owner: string
  readonly #kept = new Set<Release>()
  #releasing: Promise<void> | undefined

  constructor(owner: string) {
    this.#owner = owner
  }

  /** The answer releases this one earlier; it is safe to call twice. */
  add(release: Release): Release {
    let underWay: Promise<unknown> | undefined
    const once = () => {
      if (underWay || !this.#kept.has(once)) return underWay
      const outcome = release()
      if (!(outcome instanceof Promise)) {
        this.#kept.delete(once)
        return undefined
      }
      underWay = outcome
        .then(() => void this.#kept.delete(once))
        .finally(() => {
          underWay = undefined
        })
      return underWay
    }
    this.#kept.add(once)
    return once
  }

  /** Settles when everything has had its turn; failures are thrown together. */
  all(): Promise<void> {
    this.#releasing ??= this.#releaseAll().finally(() => {
      this.#releasing = undefined
    })
    return this.#releasing
  }

  async #releaseAll(): Promise<void> {
    const failures: unknown[] = []
    for (const release of [...this.#kept].reverse()) {
      try {
        await release()
      } catch (error) {
        failures.push(error)
      }
    }
    if (failures.length) {
      const causes = failures.map(messageOf).join('; ')
      throw new AggregateError(failures, `kvr-plugin-desktop: ${this.#owner} could not be released: ${causes}`)
    }
  }
}
