/*
 * Puts two sources of pages, those of agents and the user's own, into two places of the layout: a
 * column in the right bar and a button in the sidebar. Unless the desktop has set both of its
 * objects on the global, nothing is registered. Each source is followed once, and column and
 * button get the same stores through `hooks`, so what the button switches is what the column
 * draws. Subscriptions, styles, texts and slots all go through `ctx.effect`, which ties their
 * undoing to the context.
 */
import type {} from '@kestrove-ai/kvr-api-remotes/client'
import type { PageContext } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-locale/client'
import type {} from '@kestrove-ai/kvr-client-ui-layout/client'
import { installStyles } from '@kestrove-ai/kvr-client-ui-primitives'
import { type AgentPages, followAgentPages } from './agent-pages.ts'
import css from './browser.css?inline'
import { BrowserButton, BrowserColumn, type BrowserHooks, type SwitchOwnPage } from './browser-column.tsx'
import { followOwnPage, type OwnBrowser } from './own-page.ts'
import { COLUMN_TEXTS } from './texts.ts'

export const inject = ['slots', 'locale', 'layout']

interface DesktopWindow {
  kvrDesktopAgentBrowser?: AgentPages
  kvrDesktopBrowser?: OwnBrowser
}

/** Shows pages beside the conversation: those that its agent has open, and the user's own. Only the desktop has them. */
export function apply(ctx: PageContext): void {
  const { kvrDesktopAgentBrowser: pages, kvrDesktopBrowser: browser } = globalThis as DesktopWindow
  if (!pages || !browser) return
  const { slots, layout } = ctx
  const agents = followAgentPages(pages)
  const own = followOwnPage(browser)
  ctx.effect(() => agents.release, 'browser: pages of agents')
  ctx.effect(() => own.release, 'browser: own page')
  ctx.effect(() => installStyles('kvr-plugin-browser', 'column', css), 'browser: styles')
  ctx.effect(() => ctx.locale.register('browser', COLUMN_TEXTS), 'browser: texts')
  const { dismiss, reveal } = own.downloads
  const hooks: BrowserHooks = { agentPages: agents.open, ownPage: own.page, downloads: own.downloads }
  // A snapshot means that the page is in view, and then a press only empties the store: the
  // desktop's page is not closed, and the next press finds it as it was.
  const switchOwnPage: SwitchOwnPage['switchOwnPage'] = () => {
    if (own.page.getSnapshot()) return own.putAway()
    layout.selectPanel(null)
    void own.open()
  }
  ctx.effect(
    () =>
      slots.inject('rightbar', () =>
        slots.register(
          { name: 'rightbar', locale: 'browser', inject: () => ({ layout, dismiss, reveal, hooks: { ...hooks } }) },
          BrowserColumn,
        ),
      ),
    'browser: column',
  )
  // The slot's name is both waited for and registered under, so it stands here once.
  const button = { name: 'sidebar.account.indicator', id: 'browser', locale: 'browser' }
  ctx.effect(
    () =>
      slots.inject(button.name, () =>
        slots.register({ ...button, inject: () => ({ switchOwnPage, hooks: { ...hooks } }) }, BrowserButton),
      ),
    'browser: button',
  )
}
