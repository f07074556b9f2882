import type { Window } from 'desktop-webview'
import { app } from 'desktop-webview'
import type { DesktopPlatform } from './platform-strategy.ts'

/** Tells the user, on the taskbar or the dock, that the window wants to be looked at. */
export class AttentionMark {
  readonly #window: Window
  readonly #platform: DesktopPlatform
  #count = 0

  constructor(window: Window, platform: DesktopPlatform) {
    this.#window = window
    this.#platform = platform
  }

  raise(): void {
    this.#count += 1
    if (this.#platform === 'win32') this.#window.flash(true)
    else app.setBadgeCount(this.#count)
  }

  clear(): void {
    if (this.#count === 0) return
    this.#count = 0
    if (this.#platform !== 'win32') app.setBadgeCount(0)
    else if (!this.#window.destroyed) this.#window.flash(false)
  }
}
