/*
 * Chooses by platform how the icon, the name and the application menu are set. Windows and Linux
 * share a plain object that writes to `app`, while macOS gets a class that remembers the product
 * name, because its menu is built again on each refresh. There, configureApplication() has to come
 * before a refresh can have any effect.
 */
import type { Image, MacApplication, MenuItem } from 'desktop-webview'
import { app } from 'desktop-webview'
import { macApplicationMenuTemplate, nativeMenuLocale } from './mac-application-menu.ts'

export type DesktopPlatform = 'win32' | 'darwin' | 'linux'

/** What differs between the systems around the application as a whole. */
export interface DesktopPlatformStrategy {
  readonly platform: DesktopPlatform
  readonly canPickDirectory: boolean
  /** `rows` are what plugins add to the application's own menu, where there is one. */
  configureApplication(icon: Image, productName: string, rows: () => MenuItem[]): void
  refreshApplicationMenu(rows: () => MenuItem[]): void
}

/**
 * The defaults are the running system; tests pass their own.
 */
export function desktopPlatformStrategy(
  platform: string = process.platform,
  mac: MacApplication | undefined = app.mac,
): DesktopPlatformStrategy {
  if (platform === 'darwin') return new MacPlatformStrategy(mac)
  if (platform !== 'win32' && platform !== 'linux')
    throw new Error(`kvr-plugin-desktop: the desktop does not run on ${platform}`)
  return {
    platform,
    canPickDirectory: platform === 'win32',
    // `rows` is left out on purpose: there is no application menu here, so plugins aren't asked
    // for any.
    configureApplication: (icon, productName) => {
      app.icon = icon
      app.title = productName
    },
    refreshApplicationMenu: () => undefined,
  }
}

class MacPlatformStrategy implements DesktopPlatformStrategy {
  readonly platform = 'darwin'
  readonly canPickDirectory = true
  readonly #mac: MacApplication | undefined
  /**
   * Undefined until configureApplication() has run, which is how a refresh knows that it is too
   * early.
   */
  #productName: string | undefined

  constructor(mac: MacApplication | undefined) {
    this.#mac = mac
  }

  configureApplication(icon: Image, productName: string, rows: () => MenuItem[]): void {
    this.#mac?.setDockIcon(icon)
    this.#productName = productName
    // The name must be set before this call, or the refresh would return without a menu.
    this.refreshApplicationMenu(rows)
  }

  refreshApplicationMenu(rows: () => MenuItem[]): void {
    if (this.#productName === undefined) return
    // Language and rows are read anew each time, so a refresh picks up what has changed since the
    // last one.
    const locale = nativeMenuLocale(app.preferredLanguages)
    this.#mac?.setMenu(macApplicationMenuTemplate(this.#productName, locale, rows()))
  }
}
