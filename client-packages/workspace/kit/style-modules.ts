/*
 * Puts three style sheets on the page and gives components the class names to use with them. The
 * sheets come in as text through the inline imports, and styleModule hands each one over and
 * builds a table from short keys to prefixed names. This happens as soon as the module is
 * imported, so the sheets are handed over before a component can read a name from a table.
 */
import { addStylesOnce } from '../../styles.ts'
import rowsCss from './Rows.css?inline'
import browserCss from './WorkspaceBrowser.css?inline'
import pickerCss from './WorkspacePicker.css?inline'

/** The sidebar's section: its header, its lists and the fields of its dialogs. */
export const browserStyles = styleModule({
  name: 'WorkspaceBrowser',
  css: browserCss,
  prefix: 'kvrBrowser',
  keys: [
    'root',
    'rail',
    'wide',
    'sectionHeader',
    'sectionLabel',
    'sectionLabelHidden',
    'headerActions',
    'headerActionsHidden',
    'iconButton',
    'viewOptionsMenu',
    'searchSlot',
    'searchSlotExpanded',
    'search',
    'searchExpanded',
    'searchButton',
    'searchInput',
    'clearButton',
    'searchSpacingMotion',
    'listArea',
    'treeBody',
    'list',
    'flatList',
    'groupSection',
    'sessionOverflowButton',
    'listTopDropIndicator',
    'listTopDropActive',
    'workspaceDropBefore',
    'workspaceDropAfter',
    'searchTree',
    'searchStatus',
    'empty',
    'skeletonRow',
    'skeletonDot',
    'skeletonBars',
    'skeletonBar',
    'skeletonBarWide',
    'emptyState',
    'emptyAction',
    'renameInput',
    'renameError',
    'deleteAction',
    'deleteStatus',
    'archiveActivity',
    'wide-in',
    'search-skeleton',
  ],
})

/**
 * Keys may repeat between the sheets, because the prefix keeps the classes apart: iconButton is
 * kvrRows_iconButton here and kvrBrowser_iconButton in the sidebar's section.
 */
export const rowStyles = styleModule({
  name: 'Rows',
  css: rowsCss,
  prefix: 'kvrRows',
  keys: [
    'projectRow',
    'projectText',
    'folder',
    'folderActive',
    'chevron',
    'arrow',
    'arrowOpen',
    'sessionRow',
    'title',
    'time',
    'timestamp',
    'rowResting',
    'earlierRuns',
    'pinIndicator',
    'rowQuickActions',
    'dropBefore',
    'dropAfter',
    'slot',
    'rowActions',
    'iconButton',
    'selected',
    'menuOpen',
    'archived',
    'dragPreview',
    'visuallyHidden',
    'pinnedAction',
    'searchResultRow',
    'searchResultHeading',
    'searchResultTitle',
    'searchResultMeta',
    'searchResultWorkspace',
    'searchResultSnippet',
    'hoverContent',
    'hoverTitle',
    'hoverPath',
    'hoverTime',
    'hoverStatus',
    'hoverArchived',
  ],
})

export const pickerStyles = styleModule({
  name: 'WorkspacePicker',
  css: pickerCss,
  prefix: 'kvrPicker',
  keys: ['disambiguated', 'title', 'pathSuffix', 'menuStatus', 'modalError', 'modalAction'],
})

/** What the picture of a dragged row must keep of the sidebar around it. */
export const DRAG_PREVIEW_PROPERTIES = [
  '--kvr-sidebar-row-padding',
  '--kvr-sidebar-label-gap',
  '--kvr-sidebar-paint-inset',
] as const

/**
 * Key is inferred from the strings in `keys`, so reading a name that is not listed fails to
 * compile.
 */
interface StyleModule<Key extends string> {
  name: string
  css: string
  prefix: string
  /**
   * The names are built from this list and not read from the sheet, so a class that is renamed in
   * the CSS has to be renamed here as well.
   */
  keys: readonly Key[]
}

/** Puts the sheet on the page, and answers the names that its classes have there. */
function styleModule<Key extends string>({ name, css, prefix, keys }: StyleModule<Key>): Readonly<Record<Key, string>> {
  addStylesOnce('@kestrove-ai/kvr-client-ui-workspace', name, css)
  // With the prefix kvrPicker the key title gives kvrPicker_title. Object.fromEntries forgets
  // which keys it was given; the cast brings them back, and holds because every key gets an entry.
  return Object.fromEntries(keys.map((key) => [key, `${prefix}_${key}`])) as Record<Key, string>
}
