import { type Context, Service } from '@kestrove-ai/ravlin'

declare module '@kestrove-ai/ravlin' {
  interface Services {
    desktopActions: DesktopActionsService
  }
}

export interface DesktopActionsBootstrap {
  openTerminal(): void
  /** Answers whether the user lets what runs end. */
  mayInterrupt(by: 'restart'): Promise<boolean>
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

  /** Callers share one attempt; after one that failed, or that the user didn't want, the next call tries again. */
  async requestRestart(): Promise<void> {
    this.#assertActive()
    this.#restart ??= this.#askAndRestart().catch((error) => {
      this.#restart = undefined
      throw error
    })
    await this.#restart
  }

  async #askAndRestart(): Promise<void> {
    if (await this.#bootstrap.mayInterrupt('restart')) await this.#bootstrap.requestRestart()
    else this.#restart = undefined
  }

  override [Service.stop](): void {
    this.#disposed = true
  }

  #assertActive(): void {
    if (this.#disposed) throw new Error('kvr-plugin-desktop: desktopActions service disposed')
  }
}
