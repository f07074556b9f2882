import type { Page, Release, Session } from 'desktop-webview'
import { askForSystemAccess, openExternal, readSystemAccess, showNotification } from 'desktop-webview'
import type { SystemPermission, SystemPermissionState, SystemPermissionsAnswer } from './system-permissions-contract.ts'
import { PERMISSION_IDS } from './system-permissions-contract.ts'

/** A plugin that steers the computer may also lead the user to the page above all the others. */
export type PermissionPage = SystemPermission | 'privacy'

const MAC_PRIVACY = 'x-apple.systempreferences:com.apple.preference.security?Privacy_'

const SETTINGS_PAGES: { [platform: string]: { [page in PermissionPage]?: string } | undefined } = {
  darwin: {
    microphone: `${MAC_PRIVACY}Microphone`,
    accessibility: `${MAC_PRIVACY}Accessibility`,
    'screen-recording': `${MAC_PRIVACY}ScreenCapture`,
    notifications: 'x-apple.systempreferences:com.apple.Notifications-Settings.extension',
  },
  win32: {
    microphone: 'ms-settings:privacy-microphone',
    'screen-recording': 'ms-settings:privacy-graphicscaptureprogrammatic',
    notifications: 'ms-settings:notifications',
    privacy: 'ms-settings:privacy',
  },
}

const TEST_NOTICE = { title: 'Velquarin', body: '系统通知测试 / Test notification' }

const webview = { askForSystemAccess, openExternal, readSystemAccess, showNotification }

/** How the operating system is asked. */
export type PermissionSystem = typeof webview

/** What the operating system lets the application use. Nothing of it is stored: each answer is the system's own. */
export class SystemPermissions {
  readonly #platform: NodeJS.Platform
  readonly #system: PermissionSystem
  /** Two clicks bring up one question. */
  readonly #pending = new Map<string, Promise<SystemPermissionsAnswer>>()

  constructor(platform = process.platform, system: PermissionSystem = webview) {
    this.#platform = platform
    this.#system = system
  }

  async read(): Promise<SystemPermissionsAnswer> {
    const isMac = this.#platform === 'darwin'
    const access: { [id in SystemPermission]?: SystemPermissionState['status'] } = isMac
      ? await this.#system.readSystemAccess().catch(() => ({}))
      : { accessibility: 'not-applicable' }
    const pages = SETTINGS_PAGES[this.#platform] ?? {}
    return {
      permissions: PERMISSION_IDS.map((id) => ({
        id,
        status: access[id] ?? 'unknown',
        canRequest: isMac || (id === 'notifications' && this.#platform === 'win32'),
        canOpenSettings: pages[id] !== undefined,
      })),
    }
  }

  /** Has the system ask the user, because the user has just wished for it. */
  request(id: SystemPermission): Promise<SystemPermissionsAnswer> {
    const isComputerUse = id === 'accessibility' || id === 'screen-recording'
    const key = isComputerUse ? 'computer-use' : id
    const asked = this.#pending.get(key) ?? this.#ask(id, isComputerUse).finally(() => this.#pending.delete(key))
    this.#pending.set(key, asked)
    return asked
  }

  /** Opens the system's own page for it. That grants nothing yet. */
  async openSettings(id: SystemPermission): Promise<void> {
    await openPermissionSettings(id, this.#system.openExternal, this.#platform)
  }

  /** The page may record sound, and no picture; whatever else the browser asks about is left to it. */
  bind(session: Session, primaryPage: Page, trustedOrigin: string): Release {
    const isGranted = ({ permissions }: SystemPermissionsAnswer) =>
      this.#platform !== 'darwin' || permissions.some(({ id, status }) => id === 'microphone' && status === 'granted')
    return session.decidePermissions(async ({ kind, permission, mediaTypes, origin, page }) => {
      if (permission !== 'media') return true
      if (page !== primaryPage || origin !== trustedOrigin || mediaTypes.join() !== 'audio') return false
      const isUse = kind === 'use' && this.#platform === 'darwin'
      return isGranted(await (isUse ? this.request('microphone') : this.read())) && !page.destroyed
    })
  }

  async #ask(id: SystemPermission, isComputerUse: boolean): Promise<SystemPermissionsAnswer> {
    // The first notification of an application is what makes the system ask about them.
    if (id === 'notifications') this.#system.showNotification(TEST_NOTICE)
    else if (this.#platform !== 'darwin')
      throw new Error('请在系统设置中管理权限 / Manage permission in system settings')
    else await this.#system.askForSystemAccess(isComputerUse ? ['accessibility', 'screen-recording'] : ['microphone'])
    return await this.read()
  }
}

/** The one of this process. */
export const systemPermissions = new SystemPermissions()

export async function openPermissionSettings(
  page: PermissionPage,
  open = openExternal,
  platform: NodeJS.Platform = process.platform,
): Promise<void> {
  const pages = SETTINGS_PAGES[platform] ?? {}
  const address = Object.hasOwn(pages, page) ? pages[page] : undefined
  if (!address) throw new Error('当前系统不支持此权限设置入口 / Settings unavailable on this platform')
  await open(address).catch((cause) => {
    throw new Error('无法打开权限设置，请手动前往系统设置 / Open system privacy settings manually', { cause })
  })
}
