import { app, openExternal, openPath } from 'desktop-webview'
import type { DesktopAgentBrowserRuntime } from '../browser/agent-browser.ts'
import { openChromeExtensions } from '../browser/tabwright/browser-bootstrap-desktop.ts'
import type { TabwrightRuntime } from '../browser/tabwright/tabwright.ts'
import type { PermissionPage } from '../system/system-permissions.ts'
import { openPermissionSettings, systemPermissions } from '../system/system-permissions.ts'

declare module '@kestrove-ai/ravlin' {
  interface Services {
    desktopBrowser: DesktopBrowserService
  }
}

/** Starts the user's own browser, so that agents reach it. */
interface BrowserBootstrap {
  recover(): Promise<unknown>
  recoverForProvider?(provider: string): Promise<unknown>
}

/** The browsers themselves, for the packages that show and steer them. */
export interface DesktopBrowsers {
  agentBrowser: DesktopAgentBrowserRuntime
  tabwright?: TabwrightRuntime
  tabwrightBootstrap?: BrowserBootstrap
}

type DesktopBrowserService = ReturnType<typeof createDesktopBrowserService>

/** What the host's browser packages ask of the desktop. */
export function createDesktopBrowserService(
  { agentBrowser, tabwright, tabwrightBootstrap }: DesktopBrowsers,
  system: { openExternal(url: string): Promise<void>; openPath(folder: string): Promise<string> } = {
    openExternal,
    openPath,
  },
) {
  return {
    agentBrowser,
    ...(tabwright && { tabwright }),
    ...(tabwrightBootstrap && { tabwrightBootstrap }),
    async launchBrowser(provider: string): Promise<void> {
      if (!tabwrightBootstrap) throw new Error('BROWSER_LAUNCH_UNAVAILABLE')
      if (tabwrightBootstrap.recoverForProvider) await tabwrightBootstrap.recoverForProvider(provider)
      else await tabwrightBootstrap.recover()
    },
    openChromeExtensions,
    /** What steers other programs needs both. */
    async requestComputerUsePermissions(): Promise<{ accessibility: boolean; screenRecording: boolean }> {
      await app.whenReady()
      const { permissions } = await systemPermissions.request('accessibility')
      const isGranted = (wanted: PermissionPage) =>
        permissions.some(({ id, status }) => id === wanted && status === 'granted')
      return { accessibility: isGranted('accessibility'), screenRecording: isGranted('screen-recording') }
    },
    async openComputerUseSettings(page: PermissionPage): Promise<void> {
      await openPermissionSettings(page, system.openExternal)
    },
    async openBrowserExternal(url: string): Promise<void> {
      const { protocol, href } = new URL(url)
      if (protocol !== 'https:') throw new Error('BROWSER_INVALID_URL')
      await system.openExternal(href)
    },
    async openBrowserFolder(folder: string): Promise<void> {
      if (await system.openPath(folder)) throw new Error('BROWSER_EXTENSION_FOLDER_UNAVAILABLE')
    },
  }
}
