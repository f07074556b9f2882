import { UI_LOCALE_SETTINGS_NAMESPACE } from '@kestrove-ai/kvr-client-locale'
import { UI_THEME_SETTINGS_NAMESPACE } from '@kestrove-ai/kvr-client-ui-theme'
import type { Context } from '@kestrove-ai/ravlin'
import { app } from 'desktop-webview'
import type { DesktopClientEnvironment } from '../common/environment-contract.ts'
import { packageFile } from '../common/package-paths.ts'
import type { DesktopRuntime } from '../window/desktop-runtime.ts'
import type { DesktopShellSpec } from '../window/shell-spec.ts'
import type { DesktopShellConfig } from './shell-settings.ts'
import { DESKTOP_SETTINGS_NAMESPACE, desktopLocalePreference } from './shell-settings.ts'

const PRODUCT_NAME = 'Velquarin'

/** The only presentation that this build mounts, whatever the settings say. */
const SHELL_MODE = 'compatibility'

export function desktopShellSpec(ctx: Context, config: DesktopShellConfig, runtime: DesktopRuntime): DesktopShellSpec {
  const icon = runtime.platform === 'darwin' ? 'app-icon-mac.png' : 'app-icon.png'
  return {
    mode: SHELL_MODE,
    width: config.width,
    height: config.height,
    minWidth: config.minWidth,
    minHeight: config.minHeight,
    url: desktopRendererUrl(ctx.webServer.port, SHELL_MODE, runtime.platform, (url) =>
      ctx.connection.authenticatedUrl(url),
    ),
    productName: PRODUCT_NAME,
    windowTitle: PRODUCT_NAME,
    iconPath: packageFile('build', icon),
    trayIcons: {
      templatePath: packageFile('build', 'tray-iconTemplate.png'),
      bluePath: packageFile('build', 'tray-icon-blue.png'),
    },
    readLocalePreference: () => desktopLocalePreference(settingsValue(ctx, UI_LOCALE_SETTINGS_NAMESPACE)),
    readThemeSource: () => {
      const value = settingsValue(ctx, UI_THEME_SETTINGS_NAMESPACE)
      if (!value) throw new Error('kvr-plugin-desktop: advanced shell requires the ui-theme settings namespace')
      return value.preference
    },
    requestQuit: (code) => ctx.appExit(code),
    requestModeChange: async () => {
      await ctx.settings.update(DESKTOP_SETTINGS_NAMESPACE, { mode: SHELL_MODE })
    },
  }
}

export function desktopClientEnvironment(runtime: Pick<DesktopRuntime, 'platform'>): DesktopClientEnvironment {
  return { mode: SHELL_MODE, platform: runtime.platform }
}

/** The address of the main window, with the launch token that `authenticate` adds. */
export function desktopRendererUrl(
  port: number | undefined,
  mode: string,
  platform: string,
  authenticate = (url: string) => url,
): string {
  if (!port) throw new Error('desktop renderer requires a bound Web listener')
  const url = new URL(authenticate(`http://127.0.0.1:${port}/`))
  url.searchParams.set('kvr-desktop-mode', mode)
  url.searchParams.set('kvr-desktop-platform', platform)
  return url.href
}

export function settingsValue(ctx: Context, ns: string): Record<string, unknown> | undefined {
  return ctx.settings.describe().find((row) => row.ns === ns)?.value
}

/** The tag of the language that the page speaks, or would. */
export function userLanguage(ctx: Context): string {
  const preference = settingsValue(ctx, UI_LOCALE_SETTINGS_NAMESPACE)?.preference
  return typeof preference === 'string' ? preference : app.locale
}
