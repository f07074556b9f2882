import type { MenuItem } from 'desktop-webview'
import { messageOf } from '../common/message-of.ts'
import type { DesktopLocale, DesktopTrayLabelKey } from '../common/native-texts.ts'
import { desktopTrayLabel } from '../common/native-texts.ts'
import { partitionDesktopTrayConversations } from '../conversations/tray-conversations.ts'
import type {
  DesktopTrayConversation,
  DesktopTrayConversationAction,
} from '../conversations/tray-conversations-contract.ts'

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

/** What the tray menu's own rows do. */
export interface DesktopTrayActions {
  productName: string
  show(): void
  quit(): void
  /** Something that the page does, once its window is in front. */
  dispatch(action: DesktopTrayConversationAction): void
}

const SEPARATOR: MenuItem = { type: 'separator' }

/** The rows of the native menus, built anew whenever something that they show has changed. */
export class DesktopMenus {
  readonly #items = new Map<symbol, DesktopTrayItem>()
  readonly #rebuild: () => void
  readonly #logError: (text: string) => void

  constructor(rebuild: () => void, logError: (text: string) => void) {
    this.#rebuild = rebuild
    this.#logError = logError
  }

  register(item: DesktopTrayItem): { refresh(): void; dispose(): void } {
    // The same item may be registered twice.
    const key = Symbol()
    this.#items.set(key, item)
    this.#rebuild()
    return {
      refresh: () => {
        if (this.#items.has(key)) this.#rebuild()
      },
      dispose: () => {
        if (this.#items.delete(key)) this.#rebuild()
      },
    }
  }

  tray(
    locale: DesktopLocale,
    conversations: readonly DesktopTrayConversation[],
    { productName, show, quit, dispatch }: DesktopTrayActions,
  ): MenuItem[] {
    const label = (key: DesktopTrayLabelKey, value?: string) => desktopTrayLabel(locale, key, value)
    const conversationRow = ({ sessionId, title, workspaceTitle }: DesktopTrayConversation): MenuItem => ({
      label: `${title} — ${workspaceTitle}`,
      click: () => dispatch({ type: 'open-session', sessionId }),
    })
    const { featured, more } = partitionDesktopTrayConversations(conversations)
    const recent: MenuItem[] = featured.length
      ? featured.map(conversationRow)
      : [{ label: label('noRecentConversations'), enabled: false }]
    if (more.length) recent.push({ label: label('more'), submenu: more.map(conversationRow) })
    return joined([
      [{ type: 'header', label: label('recent') }, ...recent],
      [
        { label: label('newChat'), click: () => dispatch({ type: 'new-chat' }) },
        { label: label('openDesktop', productName), click: show },
      ],
      this.#rows('status'),
      this.#rows('tools', true),
      [{ label: label('quit'), click: quit }],
    ])
  }

  /** For the application's own menu, where the system has one. */
  application(): MenuItem[] {
    return joined([this.#rows('tools'), this.#rows('profiles')])
  }

  #rows(group: DesktopTrayItem['group'], trayOnly = false): MenuItem[] {
    return [...this.#items.values()]
      .filter((item) => item.group === group && (!trayOnly || item.showInTray === true))
      .sort((left, right) => left.order - right.order)
      .flatMap((item) => {
        try {
          return [this.#row(item)]
        } catch (error) {
          // A plugin that can't say what its row shows takes no other row with it.
          this.#logError(`kvr-plugin-desktop: a menu row could not be built: ${messageOf(error)}`)
          return []
        }
      })
  }

  #row(item: DesktopTrayItem): MenuItem {
    const row: MenuItem = { label: item.label(), enabled: item.enabled?.() ?? true }
    if (!item.submenu) return { ...row, click: this.#command(() => item.invoke?.()) }
    return { ...row, submenu: item.submenu().map((command) => this.#commandRow(command)) }
  }

  #commandRow(command: DesktopTrayCommand): MenuItem {
    return {
      label: command.label(),
      enabled: command.enabled?.() ?? true,
      ...(command.type && { type: command.type }),
      ...(command.checked && { checked: command.checked() }),
      click: this.#command(() => command.invoke()),
    }
  }

  /** Runs an action after the menu has closed; a failure never reaches the menu. */
  #command(invoke: () => void | Promise<void>): () => void {
    return () =>
      void setImmediate(async () => {
        try {
          await invoke()
        } catch (error) {
          this.#logError(`kvr-plugin-desktop: tray command failed: ${messageOf(error)}`)
        }
      })
  }
}

function joined(groups: MenuItem[][]): MenuItem[] {
  return groups.filter((group) => group.length).flatMap((group, index) => (index ? [SEPARATOR, ...group] : group))
}
