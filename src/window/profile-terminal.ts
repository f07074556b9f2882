/*
 * Opens the system's terminal for one profile, which has to be configured first and can't be
 * replaced afterwards. Opening gathers the paths and versions of the running application and hands
 * them to the launcher. Failures thrown at once and those the launcher reports later take the same
 * way: into the log, then into an error box.
 */
import { spawn } from 'node:child_process'
import { app, showErrorBox } from 'desktop-webview'
import { messageOf } from '../common/message-of.ts'
import { builtModule } from '../common/package-paths.ts'
import { PRODUCT_VERSION } from '../common/product-version.ts'
import { packagedDependencyPath } from '../profiles/packages/archive-paths.ts'
import { desktopTerminalStateDirectory, openDesktopTerminal } from '../runtimes/terminal/desktop-terminal.ts'
import type { DesktopPlatform } from './platform-strategy.ts'

export interface DesktopTerminalProfile {
  profileName: string
  profileDir: string
  homeDir: string
}

/** The system's terminal, for the profile that runs. */
export class ProfileTerminal {
  readonly #platform: DesktopPlatform
  readonly #logError: (text: string) => void
  #profile: DesktopTerminalProfile | undefined

  constructor(platform: DesktopPlatform, logError: (text: string) => void) {
    this.#platform = platform
    this.#logError = logError
  }

  /** Whether there is a profile to open it for, on a system that has one. */
  get available(): boolean {
    // Configured or not, Linux answers false; open() doesn't check this itself.
    return this.#profile !== undefined && this.#platform !== 'linux'
  }

  configure(profile: DesktopTerminalProfile): void {
    if (this.#profile) throw new Error('kvr-plugin-desktop: terminal profile is already configured')
    // A shallow copy, so later changes to the caller's object don't reach the terminal.
    this.#profile = { ...profile }
  }

  /** A failure is shown, never thrown. */
  open(): void {
    try {
      // Thrown inside the try, so a call before configure() ends in the error box and not at the
      // caller.
      if (!this.#profile) throw new Error('kvr-plugin-desktop: terminal profile is not configured')
      const userData = app.path('userData')
      openDesktopTerminal({
        ...this.#profile,
        platform: this.#platform,
        appExecutable: app.executable,
        kvrBootstrapPath: builtModule('desktop-cli'),
        pnpmBinPath: packagedDependencyPath(import.meta.url, 'pnpm/bin/pnpm.mjs'),
        runtimeVersion: app.version,
        productVersion: PRODUCT_VERSION,
        userData,
        stateDir: desktopTerminalStateDirectory(userData, this.#profile.profileName),
        spawn,
        onLaunchError: (error) => this.#reportLaunchError(error),
      })
    } catch (error) {
      this.#reportLaunchError(error)
    }
  }

  /**
   * Logs first, so the cause is kept even when the box can't be shown; that second failure is only
   * logged.
   */
  #reportLaunchError(cause: unknown): void {
    this.#logError(`kvr-plugin-desktop: failed to open terminal: ${messageOf(cause)}`)
    showErrorBox('Unable to Open KVR Terminal', messageOf(cause)).catch((error) =>
      this.#logError(`kvr-plugin-desktop: failed to show terminal error: ${messageOf(error)}`),
    )
  }
}
