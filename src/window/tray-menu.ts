import type { MenuItem } from 'desktop-webview'
import { messageOf } from '../common/message-of.ts'
import type { DesktopLocale } from '../common/native-texts.ts'
import { desktopTrayLabel } from '../common/native-texts.ts'

/** A row that a plugin of the host adds to the native menus. */
export interface DesktopTrayItem {
  /** "status" rows stand in the tray menu, "tools" and "profiles" rows in the application's own. */
  group: 'status' | 'tools' | 'profiles'
  order: number
  /** Shows a "tools" row in the tray menu too. */
  showInTray?: boolean
  label(): string
  enabled?(): boolean
  submenu?(): DesktopTrayCommand[]
  invoke?(): void | Promise<void>
}

export interface DesktopTrayCommand {
  label(): string
  enabled?(): boolean
  type?: 'checkbox' | 'radio'
  checked?(): boolean
  invoke(): void | Promise<void>
}

const SEPARATOR: MenuItem = { type: 'separator' }

/** The rows of the native menus, built anew whenever something that they show has changed. */
export class DesktopMenus {
  private readonly items = new Set<DesktopTrayItem>()
  private readonly logError: (text: string) => void

  constructor(logError: (text: string) => void) {
    this.logError = logError
  }

  add(item: DesktopTrayItem): () => void {
    // The same item may be registered twice, so each registration gets an object of its own.
    const entry = Object.create(item) as DesktopTrayItem
    this.items.add(entry)
    return () => void this.items.delete(entry)
  }

  tray(locale: DesktopLocale, actions: { productName: string; show(): void; quit(): void }): MenuItem[] {
    const open = { label: desktopTrayLabel(locale, 'openDesktop', actions.productName), click: actions.show }
    const quit = { label: desktopTrayLabel(locale, 'quit'), click: actions.quit }
    const status = this.rows('status')
    const tools = this.rows('tools', true)
    return joined([[open], status, tools, [quit]])
  }

  application(): MenuItem[] {
    return joined([this.rows('tools'), this.rows('profiles')])
  }

  private rows(group: DesktopTrayItem['group'], trayOnly = false): MenuItem[] {
    return [...this.items]
      .filter((item) => item.group === group && (!trayOnly || item.showInTray === true))
      .sort((left, right) => left.order - right.order)
      .map((item) => {
        const row: MenuItem = { label: item.label(), enabled: item.enabled?.() ?? true }
        if (!item.submenu) return { ...row, click: this.command(() => item.invoke?.()) }
        return { ...row, submenu: item.submenu().map((command) => this.commandRow(command)) }
      })
  }

  private commandRow(command: DesktopTrayCommand): MenuItem {
    return {
      label: command.label(),
      enabled: command.enabled?.() ?? true,
      ...(command.type && { type: command.type }),
      ...(command.checked && { checked: command.checked() }),
      click: this.command(() => command.invoke()),
    }
  }

  /** Runs an action after the menu has closed; a failure never reaches the menu. */
  private command(invoke: () => void | Promise<void>): () => void {
    return () =>
      void setImmediate(async () => {
        try {
          await invoke()
        } catch (error) {
          this.logError(`kvr-plugin-desktop: tray command failed: ${messageOf(error)}`)
        }
      })
  }
}

function joined(groups: MenuItem[][]): MenuItem[] {
  return groups.filter((group) => group.length).flatMap((group, index) => (index ? [SEPARATOR, ...group] : group))
}
