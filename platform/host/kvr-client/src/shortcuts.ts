import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'

type System = 'macos' | 'windows' | 'linux'
type Modifier = 'primary' | 'alt' | 'shift'

interface Keys {
  /** A physical key, named as in `KeyboardEvent.code`. */
  code: string
  /** `primary` is Command on macOS and Control elsewhere. */
  modifiers: readonly Modifier[]
}

export interface Shortcut {
  id: string
  /** What it does, and further names for it, for whoever lists the shortcuts. */
  label: string | (() => string)
  aliases?: readonly string[]
  /** In a browser the page leaves the browser's own keys alone, so it needs others. */
  defaults: Partial<Record<`${'desktop' | 'web'}:${System}`, Keys>>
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
  /** The keys as text, such as "Ctrl+K"; empty when this platform has none. */
  keys: string
  /** The value of `aria-keyshortcuts`. */
  aria: string
}

export interface Shortcuts {
  register(shortcut: Shortcut): () => void
  readonly catalog: ExternalStore<readonly ShortcutRow[]>
}

interface ShortcutPlatform {
  shell: 'desktop' | 'web'
  system: System
}

/** `blocked` is told why a shortcut could not be used. */
export function createShortcuts(
  platform: ShortcutPlatform,
  blocked: (reason: string) => void,
): Shortcuts & { press: (event: KeyboardEvent) => void } {
  let shortcuts: readonly Shortcut[] = []
  const catalog = createSnapshotStore<readonly ShortcutRow[]>([])
  const keysOf = ({ defaults }: Shortcut) => defaults[`${platform.shell}:${platform.system}`]

  function change(next: readonly Shortcut[]): void {
    shortcuts = next
    catalog.set(next.map((shortcut) => ({ id: shortcut.id, ...describe(keysOf(shortcut), platform.system) })))
  }

  return {
    catalog,
    register(shortcut) {
      change([...shortcuts, shortcut])
      return () => change(shortcuts.filter((other) => other !== shortcut))
    },
    press(event) {
      if (event.defaultPrevented || event.isComposing) return
      const modal = openModal()
      const region = isEditable(event.target) ? 'editable' : 'page'
      for (const shortcut of shortcuts) {
        const keys = keysOf(shortcut)
        if (!keys || !pressed(event, keys, platform.system) || !shortcut.regions.includes(region)) continue
        if (modal !== undefined && !shortcut.modals?.includes(modal)) continue
        const answer = shortcut.resolve({ modal })
        if (answer.status === 'pass') continue
        event.preventDefault()
        // A key held down asks once.
        if (event.repeat) return
        if (answer.status === 'handled') answer.run()
        else blocked(answer.reason)
        return
      }
    },
  }
}

export function currentPlatform(): ShortcutPlatform {
  const name = navigator.platform.toLowerCase()
  return {
    shell: '__KVR_DESKTOP_ENVIRONMENT__' in globalThis ? 'desktop' : 'web',
    system: name.startsWith('mac') ? 'macos' : name.startsWith('win') ? 'windows' : 'linux',
  }
}

function pressed(event: KeyboardEvent, { code, modifiers }: Keys, system: System): boolean {
  const [primary, other] = system === 'macos' ? [event.metaKey, event.ctrlKey] : [event.ctrlKey, event.metaKey]
  return (
    event.code === code &&
    primary === modifiers.includes('primary') &&
    event.altKey === modifiers.includes('alt') &&
    event.shiftKey === modifiers.includes('shift') &&
    !other &&
    // On many keyboards this key types characters, and reads as Control and Alt together.
    !event.getModifierState('AltGraph')
  )
}

/** The name of the topmost modal, empty when it has none. */
function openModal(): string | undefined {
  const modals = document.querySelectorAll<HTMLElement>('[aria-modal="true"], dialog:modal')
  return [...modals].at(-1)?.dataset.shortcutModal ?? (modals.length ? '' : undefined)
}

function isEditable(target: EventTarget | null): boolean {
  return target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea, select'))
}

const SIGNS: Record<Modifier, { macos: string; text: string; aria: [macos: string, other: string] }> = {
  primary: { macos: '⌘', text: 'Ctrl', aria: ['Meta', 'Control'] },
  alt: { macos: '⌥', text: 'Alt', aria: ['Alt', 'Alt'] },
  shift: { macos: '⇧', text: 'Shift', aria: ['Shift', 'Shift'] },
}

function describe(keys: Keys | undefined, system: System): Pick<ShortcutRow, 'keys' | 'aria'> {
  if (!keys) return { keys: '', aria: '' }
  const key = keys.code.replace(/^(Key|Digit)/, '')
  const signs = keys.modifiers.map((modifier) => SIGNS[modifier])
  return {
    keys:
      system === 'macos'
        ? signs.map((sign) => sign.macos).join('') + key
        : [...signs.map(({ text }) => text), key].join('+'),
    aria: [...signs.map(({ aria }) => aria[system === 'macos' ? 0 : 1]), key].join('+'),
  }
}
