/*
 * Hands the menu of a session over to a slot, with the fields of the session and a hook through
 * which an added item can close the menu.
 */
import type { ContextMenuTarget, HooksOf, ShortcutRow, SlotProps } from '@kestrove-ai/kvr-client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { useMemo } from 'react'
import type { Texts } from '../texts/en.ts'

/** Where other packages add to the menu of a session. */
export const SESSION_MENU_ITEM = 'sidebar.workspaces.session.menu.item'

type Props = SlotProps<Texts> &
  HooksOf<{ shortcuts: ExternalStore<readonly ShortcutRow[]> }> & { target: ContextMenuTarget; dismiss: () => void }

export function SessionMenu({ target, dismiss, renderSlot, useShortcuts }: Props) {
  const useMenuOpenState = useMemo(() => {
    // The state is fixed at true: setting true does nothing, setting false calls `dismiss`.
    const state = [true, (open: boolean) => open || dismiss()] as const
    return () => state
  }, [dismiss])
  // Must stay below `useMemo`, as hooks have to run in the same order for any kind of target.
  if (target.kind !== 'session') return null
  return renderSlot(SESSION_MENU_ITEM, { ...(target.value as object), useMenuOpenState, useShortcuts })
}
