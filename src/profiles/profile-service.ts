import { type Context, Service } from '@kestrove-ai/ravlin'
import type { DesktopProfileSummary } from './profile-manager.ts'

declare module '@kestrove-ai/ravlin' {
  interface Services {
    desktopProfiles: DesktopProfileService
  }
}

/** What the launcher lets the host do with profiles. */
export interface DesktopProfileBootstrap {
  current: { name: string; dir: string }
  create?(name: string): DesktopProfileSummary
  list(): DesktopProfileSummary[]
  canDelete?(name: string): boolean
  delete?(name: string): Promise<void>
  /** Records the choice for the next start, or refuses it. */
  persistSelection(name: string): void | Promise<void>
  /** Answers whether the user lets what runs end. */
  mayRestart?(): Promise<boolean>
  requestRestart(): Promise<void>
}

/** The profiles, seen from the one that runs. A switch is recorded first and restarts the application then. */
export class DesktopProfileService extends Service {
  readonly #bootstrap: DesktopProfileBootstrap
  readonly #running: Readonly<{ name: string; dir: string }>
  #disposed = false
  #operation: { name: string; done: Promise<void> } | undefined
  /** The recorded choice: no other can follow before the restart. */
  #committed: string | undefined
  #restarted = false

  constructor(ctx: Context, bootstrap: DesktopProfileBootstrap) {
    super(ctx, 'desktopProfiles')
    this.#bootstrap = bootstrap
    this.#running = Object.freeze({ ...bootstrap.current })
  }

  get current(): Readonly<{ name: string; dir: string }> {
    this.#assertLive()
    return this.#running
  }

  create(name: string): DesktopProfileSummary {
    this.#assertLive()
    if (!this.#bootstrap.create) throw new Error('kvr-plugin-desktop: profile creation is unavailable')
    return this.#bootstrap.create(name)
  }

  list(): DesktopProfileSummary[] {
    this.#assertLive()
    return this.#bootstrap.list()
  }

  /** Callers that want the same profile share one answer. Nothing happens when the user would rather stay. */
  select(name: string): Promise<void> {
    if (this.#disposed) return Promise.reject(disposedError())
    if (name === this.#running.name) return Promise.resolve()
    if (this.#operation) {
      const { name: other, done } = this.#operation
      const again = () => this.select(name)
      return name === other ? done : done.then(again, again)
    }
    const done = this.#switchTo(name).finally(() => {
      this.#operation = undefined
    })
    this.#operation = { name, done }
    return done
  }

  canDelete(name: string): boolean {
    this.#assertLive()
    return this.#bootstrap.canDelete?.(name) ?? false
  }

  async delete(name: string): Promise<void> {
    this.#assertLive()
    if (!this.#bootstrap.delete) throw new Error('kvr-plugin-desktop: profile deletion is unavailable')
    await this.#bootstrap.delete(name)
    this.#assertLive()
  }

  override [Service.stop](): void {
    this.#disposed = true
  }

  async #switchTo(name: string): Promise<void> {
    if (this.#committed === undefined) {
      if (this.#bootstrap.mayRestart && !(await this.#bootstrap.mayRestart())) return
      await this.#bootstrap.persistSelection(name)
      this.#committed = name
    } else if (this.#committed !== name) {
      const [committed, refused] = [this.#committed, name].map((text) => JSON.stringify(text))
      throw new Error(
        `kvr-plugin-desktop: profile ${committed} is already pending; cannot select ${refused} before restart`,
      )
    }
    if (this.#restarted) return
    this.#assertLive()
    await this.#bootstrap.requestRestart()
    this.#restarted = true
  }

  #assertLive(): void {
    if (this.#disposed) throw disposedError()
  }
}

function disposedError(): Error {
  return new Error('kvr-plugin-desktop: desktopProfiles service disposed')
}
