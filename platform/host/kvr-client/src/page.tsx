/*
 * Starts the client page: it builds the plugin context with its slots, shortcuts and menus, draws
 * `Page` into the root element and then loads the plugins that the host listed. The services are
 * provided before `start` runs, so plugins find them from the beginning. The boot page goes when
 * `Page` reports a frame; if loading brings none, `start` has the boot page show the failures.
 * Both paths share the timer in `waiting`.
 */
import * as store from '@kestrove-ai/kvr-client-store'
import * as primitives from '@kestrove-ai/kvr-client-ui-primitives'
import * as ravlin from '@kestrove-ai/ravlin'
import * as react from 'react'
import * as jsxRuntime from 'react/jsx-runtime'
import * as reactDom from 'react-dom'
import * as reactDomClient from 'react-dom/client'
import { closeBootPage, rememberTheme, reportOnBootPage } from './boot-page.ts'
import type { ClientGraph } from './client-plugins.ts'
import { createClientPlugins } from './client-plugins.ts'
import { CONTENT_SLOT, createContextMenus } from './context-menus.tsx'
import type { PageContext } from './index.ts'
import { createModuleScripts } from './module-scripts.ts'
import { tellFaults } from './page-faults.ts'
import { followInputModality, hideLaunchToken, keepFromBrowser } from './page-manners.ts'
import { copyStorage } from './page-storage.ts'
import type { Notice } from './page-view.tsx'
import { hasFrame, Page } from './page-view.tsx'
import { createShortcuts, currentPlatform } from './shortcuts.ts'
import { createSlotRegistry } from './slot-registry.ts'
import type { Translate } from './slots.ts'
import { TEXT, textItems } from './text-menu.ts'

declare global {
  var __KVR_CLIENT_GRAPH__: ClientGraph | undefined
}

/** How long a page without a failure may wait for a frame before it says what is missing. */
const PATIENCE_MS = 5000

/**
 * Plugins that require one of these names get the page's own copy. Hooks need this, since they
 * fail with a second React.
 */
const importModule = createModuleScripts({
  react,
  'react/jsx-runtime': jsxRuntime,
  'react-dom': reactDom,
  'react-dom/client': reactDomClient,
  '@kestrove-ai/ravlin': ravlin,
  '@kestrove-ai/kvr-client-store': store,
  '@kestrove-ai/kvr-client-ui-primitives': primitives,
})

const root = new ravlin.Context('page')
/**
 * The same object under a second type: the services that `PageContext` names are only added by the
 * `provide` calls below.
 */
const ctx = root as unknown as PageContext
const notice = store.createSnapshotStore<Notice | null>(null)
const slots = createSlotRegistry({
  root: { kind: 'single', scope: 'root' },
  'contextMenu.icon': { kind: 'keyed', scope: 'root', inline: true },
  [CONTENT_SLOT]: { kind: 'keyed', scope: 'root' },
})
/**
 * The serial is the toast's key, so the same text told again while it shows makes a new toast: 1,
 * then 2. Once a notice is done the store holds null, and counting starts at 1 again.
 */
const tell = (text: string) => notice.set({ serial: (notice.getSnapshot()?.serial ?? 0) + 1, text })
const platform = currentPlatform()
const shortcuts = createShortcuts(platform, tell)
const { contextMenus, open: openMenu, View: ContextMenu, MenuButton } = createContextMenus(slots, shortcuts.catalog)
const { loader, modules } = createClientPlugins(root, importModule)

ctx.provide('slots', slots)
ctx.provide('shortcuts', shortcuts)
ctx.provide('contextMenus', contextMenus)
ctx.provide('loader', loader)
ctx.provide('modules', modules)
slots.provideRoot('contextMenu', store.createSnapshotStore(contextMenus))
slots.provideRoot('contextMenuTarget', contextMenus.active)
// Declares its slot itself, so the name is not among those given to `createSlotRegistry`.
slots.registerFactory('contextMenu.button', {}, MenuButton)
contextMenus.register({
  id: 'text',
  target: TEXT,
  order: 0,
  resolve({ value }) {
    // Asked for each time, because the locale may be absent; the keys themselves then serve as
    // text.
    const t: Translate = ctx.get('locale')?.bind('common') ?? ((key) => key)
    return textItems(t, value, () => tell(t('paste.refused', { keys: platform.system === 'macos' ? '⌘V' : 'Ctrl+V' })))
  },
})
// In the bubbling phase, so elements on the page handle a key first, and `press` leaves alone what
// they prevented.
window.addEventListener('keydown', shortcuts.press)
followInputModality()
hideLaunchToken()
if (platform.shell === 'desktop') keepFromBrowser(platform.system, openMenu)
rememberTheme()
copyStorage(ctx)

let waiting: ReturnType<typeof setTimeout> | undefined
reactDomClient.createRoot(document.getElementById('root')!, { onCaughtError: tellFaults(ctx) }).render(
  <Page
    registry={slots}
    notice={notice}
    ContextMenu={ContextMenu}
    onFrame={() => {
      // Does nothing when no timer was set, as when the frame came before `start` got that far.
      clearTimeout(waiting)
      closeBootPage()
    }}
  />,
)
void start()

async function start(): Promise<void> {
  await modules.entries.sync(globalThis.__KVR_CLIENT_GRAPH__ ?? { modules: [] })
  // `onFrame` closes the boot page in this case. No await follows, so no frame can slip in between
  // this check and the timer.
  if (hasFrame(slots)) return
  const failures = () => modules.entries.state().failures
  // Reads the failures when it runs, so the delayed report also has those that came during the
  // wait.
  const report = () => reportOnBootPage(failures().map(({ id, message }) => `${id}: ${message}`))
  // One failure that isn't waiting is enough to report at once. If there are none, or all are
  // still waiting, a frame may yet come.
  if (failures().some(({ isWaiting }) => !isWaiting)) report()
  else waiting = setTimeout(report, PATIENCE_MS)
}
