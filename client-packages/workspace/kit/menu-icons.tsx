/*
 * Makes the icon elements once, when the module loads, and hands them to the slot
 * contextMenu.icon, where an entry's key tells it from the others. Every registration is an effect
 * of the page context with the key in its label.
 */
import type { PageContext } from '@kestrove-ai/kvr-client'
import Archive from 'lucide-react/icons/archive'
import ArchiveRestore from 'lucide-react/icons/archive-restore'
import Copy from 'lucide-react/icons/copy'
import FolderOpen from 'lucide-react/icons/folder-open'
import GitBranch from 'lucide-react/icons/git-branch'
import Pencil from 'lucide-react/icons/pencil'
import Pin from 'lucide-react/icons/pin'
import Trash from 'lucide-react/icons/trash-2'

/** The icons of our menus, by the keys that their items name. */
const icons = {
  'workspace.openFolder': <FolderOpen size={14} aria-hidden />,
  'workspace.rename': <Pencil size={14} aria-hidden />,
  'workspace.delete': <Trash size={14} aria-hidden />,
  'workspace.pin': <Pin size={14} aria-hidden />,
  'workspace.unpin': <Pin size={14} fill="currentColor" aria-hidden />,
  'workspace.archive': <Archive size={14} aria-hidden />,
  'workspace.unarchive': <ArchiveRestore size={14} aria-hidden />,
  'workspace.fork': <GitBranch size={14} aria-hidden />,
  'workspace.copy': <Copy size={14} aria-hidden />,
}

export function registerMenuIcons(ctx: PageContext): void {
  // An icon added to the table is registered by this loop too. The callback answers the element
  // made at load, not a new one per call.
  for (const [key, icon] of Object.entries(icons))
    ctx.effect(() => ctx.slots.register({ name: 'contextMenu.icon', key }, () => icon), `ui-workspace: icon ${key}`)
}
