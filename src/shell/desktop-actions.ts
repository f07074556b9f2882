import { type Context, Service } from '@kestrove-ai/ravlin'

declare module '@kestrove-ai/ravlin' {
  interface Services {
    desktopActions: DesktopActionsService
  }
}

export interface DesktopActionsBootstrap {
  openTerminal(): void
  requestRestart(): Promise<void>
}

/** What any plugin of the host may ask of the desktop. */
export class DesktopActionsService extends Service {
  readonly #bootstrap: DesktopActionsBootstrap
  #disposed = false
  /** Kept when it has succeeded: the application restarts once. */
  #restart: Promise<void> | undefined

  constructor(ctx: Context, bootstrap: DesktopActionsBootstrap) {
    super(ctx, 'desktopActions')
    this.#bootstrap = bootstrap
  }

  openTerminal(): void {
    this.#assertActive()
    this.#bootstrap.openTerminal()
  }

  /** Callers share one attempt; after a failed one the next call tries again. */
  async requestRestart(): Promise<void> {
    this.#assertActive()
    this.#restart ??= Promise.resolve().then(() => this.#bootstrap.requestRestart())
    const attempt = this.#restart
    try {
      await attempt
    } catch (error) {
      if (this.#restart === attempt) this.#restart = undefined
      throw error
    }
  }

  override [Service.stop](): void {
    this.#disposed = true
  }

  #assertActive(): void {
    if (this.#disposed) throw new Error('kvr-plugin-desktop: desktopActions service disposed')
  }
}
