/*
 * Puts the frame into the root slot and drives it from one store that `LayoutController` shares
 * with `AppFrame`: a call on the service runs a store action, and the component renders from the
 * same state. `apply` registers the command labels, installs the frame and then mirrors the theme
 * into the document. What must be undone later is set up through `ctx.effect`, whose callback
 * returns the undo step.
 */
import type { PageContext } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-locale/client'
import type {} from '@kestrove-ai/kvr-client-ui-layout/client'
import type {} from '@kestrove-ai/kvr-client-ui-theme/client'
import { addStylesOnce } from '../styles.ts'
import { AppFrame } from './app-frame.tsx'
import { foldedLandscape } from './folded-landscape.ts'
import css from './frame.css?inline'
import { LayoutController } from './layout-controller.ts'
import { layoutStore } from './layout-store.ts'
import { ThemePresenter } from './theme-presenter.ts'
import { commandLabels, toggleShortcut } from './toggle-shortcut.ts'

export type { FrameProps } from './app-frame.tsx'
export type { LayoutState } from './layout-store.ts'
export { LayoutController }

export const inject = ['slots', 'theme', 'locale', 'shortcuts']

addStylesOnce('@kestrove-ai/kvr-client-ui-layout', 'frame', css)

/** Puts the frame on the page and offers it to everybody as the service `layout`. */
export function apply(ctx: PageContext): void {
  ctx.effect(() => ctx.locale.register('shortcuts.layout', commandLabels), 'layout: command labels')
  installFrame(ctx)
  ctx.effect(() => {
    const presenter = new ThemePresenter()
    const present = (theme: Parameters<ThemePresenter['apply']>[0]) => presenter.apply(theme)
    // The current theme is written by hand first, because the listener below is told only of
    // changes.
    present(ctx.theme.getTheme())
    const off = ctx.on('theme/change', present)
    return () => {
      // Listening ends before the clean-up, so that no theme change can write to the document
      // after it was cleared.
      off()
      presenter.dispose()
    }
  }, 'ui-layout: theme presenter')
}

function installFrame(ctx: PageContext): void {
  const { slots } = ctx
  const store = layoutStore.create()
  // Read anew on each call, so that the controller's check and `retain` both go by the panels
  // registered at that moment.
  const mainPanels = () => slots.entries('main').map(({ options }) => options.key)
  const controller = new LayoutController(store, (key) => mainPanels().includes(key))
  const retain = () => store.actions.retainMainPanels(mainPanels())
  const own = (setup: () => () => void) => ctx.effect(setup, 'ui-layout: service + root registration')

  ctx.reflect.provide('layout', controller)
  own(() => slots.provideRoot('panelInfo', controller.panelInfo))
  // `create` hands out the store made above. With a store of its own the frame would not notice
  // what the controller does.
  own(() =>
    slots.register(
      {
        name: 'root',
        locale: 'common',
        store: { create: () => store },
        inject: () => ({ hooks: { foldedLandscape } }),
        children: {
          sidebar: { kind: 'single', scope: 'root' },
          main: { kind: 'keyed', scope: 'root' },
          rightbar: { kind: 'single', scope: 'root' },
          'shell.bottom': { kind: 'single', scope: 'root' },
          'shell.overlay': { kind: 'list', scope: 'root' },
          'shell.leading': { kind: 'single', scope: 'root' },
        },
      },
      AppFrame,
    ),
  )
  // If the active panel is no longer among the entries of `main`, the store goes back to null, the
  // conversation.
  own(() => slots.subscribe('main', retain))
  own(() => () => controller.dispose())
  own(() => ctx.shortcuts.register(toggleShortcut(ctx.locale.bind('shortcuts.layout'), controller)))
  retain()
}
