import type { ExternalStore } from '@kestrove-ai/kvr-client-store'

type Platform = `${'desktop' | 'web'}:${'macos' | 'windows' | 'linux'}`

export interface Shortcut {
  id: string
  label: string | (() => string)
  aliases?: readonly string[]
  /** `code` is a physical key; `primary` is Command on macOS and Control elsewhere. */
  defaults: Partial<Record<Platform, { code: string; modifiers: readonly ('primary' | 'alt' | 'shift')[] }>>
  /** Where the keys count: on the page, and in fields too with `editable`. */
  regions: readonly ('page' | 'editable')[]
  /** Modals over which the keys still count. */
  modals?: readonly string[]
  resolve(context: { modal?: string }): ShortcutAnswer
}

/** `pass` leaves the keys to others; a blocked reason is shown to the user. */
export type ShortcutAnswer =
  { status: 'handled'; run: () => void } | { status: 'blocked'; reason: string } | { status: 'pass' }

export interface ShortcutRow {
  id: string
  label: string
  aliases: readonly string[]
  /** The keys as text, such as "Ctrl+K"; empty when this platform has none. */
  keys: string
  /** The value of `aria-keyshortcuts`. */
  aria: string
}

export interface Shortcuts {
  register(shortcut: Shortcut): () => void
  readonly catalog: ExternalStore<readonly ShortcutRow[]>
}
