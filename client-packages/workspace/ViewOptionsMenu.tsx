/*
 * Offers grouping, order and archive filter in a single menu behind a button. The three groups are
 * flattened into one list whose items each carry their own `pick`. The menu reports just an id,
 * and the handler finds the item and calls the callback that belongs to its group. The selection
 * comes from `view`, so the only state held here is where the menu is anchored.
 */
import type { Translate } from '@kestrove-ai/kvr-client'
import { Menu, Tooltip } from '@kestrove-ai/kvr-client-ui-primitives'
import Archive from 'lucide-react/icons/archive'
import ArchiveX from 'lucide-react/icons/archive-x'
import ChevronsUpDown from 'lucide-react/icons/chevrons-up-down'
import Clock from 'lucide-react/icons/clock'
import Folder from 'lucide-react/icons/folder'
import FolderTree from 'lucide-react/icons/folder-tree'
import List from 'lucide-react/icons/list'
import MessagesSquare from 'lucide-react/icons/messages-square'
import SlidersHorizontal from 'lucide-react/icons/sliders-horizontal'
import { type ReactNode, useState } from 'react'
import { browserStyles as styles } from './kit/style-modules.ts'
import type { WorkspaceView } from './model/view-store.ts'
import type { Texts } from './texts/en.ts'

type View = Pick<WorkspaceView, 'groupBy' | 'orderBy' | 'archivedFilter'>

interface ViewOptionsProps {
  /**
   * A choice is only reported through the callbacks. The mark moves once the owner passes a
   * changed view.
   */
  view: View
  onGroupBy: (groupBy: View['groupBy']) => void
  onOrderBy: (orderBy: View['orderBy']) => void
  onArchivedFilter: (filter: View['archivedFilter']) => void
  t: Translate<Texts>
}

/** How the conversations are grouped and ordered, and which of them show. */
export function ViewOptionsMenu({ view, onGroupBy, onOrderBy, onArchivedFilter, t }: ViewOptionsProps) {
  // The button's element while the menu is open and null while it is closed, so one state tells
  // both whether and where to show it.
  const [anchor, setAnchor] = useState<HTMLElement | null>(null)
  const label = t('viewOptions.label')
  // Builds one group. Its first entry, at index 0, carries the heading and the separator for all
  // of it. `Value` ties the selection, the callback and the entries together, so a value of
  // another group does not compile.
  const choices = <Value extends string>(
    heading: string,
    selected: Value,
    pick: (value: Value) => void,
    entries: [id: string, value: Value, text: string, icon: ReactNode][],
  ) =>
    entries.map(([id, value, text, icon], index) => ({
      id,
      heading: index ? undefined : t(heading),
      separatorBefore: !index,
      label: t(text),
      icon,
      selected: value === selected,
      pick: () => pick(value),
    }))
  // Ids must be unique across all three groups, because the handler takes the first match.
  // Choosing 'only-archived', for example, finds the last item and calls `onArchivedFilter` with
  // 'only'.
  const items = [
    ...choices('groupBy.label', view.groupBy, onGroupBy, [
      ['workspace', 'workspace', 'groupBy.workspace', <Folder key="" size={16} aria-hidden />],
      ['workspace-tree', 'workspace-tree', 'groupBy.workspaceTree', <FolderTree key="" size={16} aria-hidden />],
      ['flat', 'flat', 'groupBy.flat', <List key="" size={16} aria-hidden />],
    ]),
    ...choices('orderBy.label', view.orderBy, onOrderBy, [
      ['manual', 'manual', 'orderBy.manual', <ChevronsUpDown key="" size={16} aria-hidden />],
      ['updated', 'updated', 'orderBy.updated', <Clock key="" size={16} aria-hidden />],
    ]),
    ...choices('filterBy.label', view.archivedFilter, onArchivedFilter, [
      ['hide-archived', 'default', 'viewOptions.hideArchived', <ArchiveX key="" size={16} aria-hidden />],
      ['show-archived', 'show', 'viewOptions.showArchived', <MessagesSquare key="" size={16} aria-hidden />],
      ['only-archived', 'only', 'viewOptions.onlyArchived', <Archive key="" size={16} aria-hidden />],
    ]),
  ]
  // A second press on the button closes the menu, since a set anchor is replaced by null. Choosing
  // an item does not clear the anchor by itself; that is left to the menu's `onClose`. The tooltip
  // is off while the menu is open.
  return (
    <>
      <Tooltip label={label} disabled={anchor !== null}>
        <button
          type="button"
          className={styles.iconButton}
          aria-label={label}
          aria-haspopup="menu"
          aria-expanded={anchor !== null}
          onClick={({ currentTarget }) => setAnchor(anchor ? null : currentTarget)}
        >
          <SlidersHorizontal size={14} aria-hidden />
        </button>
      </Tooltip>
      {anchor && (
        <Menu
          label={label}
          className={styles.viewOptionsMenu}
          anchor={anchor}
          align="end"
          items={items}
          onSelect={(chosen) => items.find(({ id }) => id === chosen)?.pick()}
          onClose={() => setAnchor(null)}
        />
      )}
    </>
  )
}
