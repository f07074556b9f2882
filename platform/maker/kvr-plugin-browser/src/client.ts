import type {} from '@kestrove-ai/kvr-api-remotes/client'
import type { PageContext } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-locale/client'
import type {} from '@kestrove-ai/kvr-client-ui-layout/client'
import { installStyles } from '@kestrove-ai/kvr-client-ui-primitives'
import { type AgentPages, followAgentPages } from './agent-pages.ts'
import css from './browser.css?inline'
import { BrowserColumn } from './browser-column.tsx'

export const inject = ['slots', 'locale', 'layout']

/** Shows the pages that a conversation's agent has open beside the conversation. Only the desktop has such pages. */
export function apply(ctx: PageContext): void {
  const pages = (globalThis as { kvrDesktopAgentBrowser?: AgentPages }).kvrDesktopAgentBrowser
  if (!pages) return
  const { slots, layout } = ctx
  const { open, release } = followAgentPages(pages)
  ctx.effect(() => release, 'browser: open pages')
  ctx.effect(() => installStyles('kvr-plugin-browser', 'column', css), 'browser: styles')
  ctx.effect(() => ctx.locale.register('browser', TEXTS), 'browser: texts')
  const column = { pages, layout, hooks: { openPages: open } }
  ctx.effect(
    () =>
      slots.inject('rightbar', () =>
        slots.register({ name: 'rightbar', locale: 'browser', inject: () => column }, BrowserColumn),
      ),
    'browser: column',
  )
}

const TEXTS = {
  en: {
    label: 'Browser',
    pages: 'Open pages',
    back: 'Back',
    forward: 'Forward',
    reload: 'Reload',
    address: 'Address',
    external: 'Open in the system’s browser',
    close: 'Close page',
    'owner.agent': 'The agent works here',
    'owner.human': 'You have control',
    takeOver: 'Take over',
    handBack: 'Hand back',
  },
  zh: {
    label: '浏览器',
    pages: '打开的网页',
    back: '后退',
    forward: '前进',
    reload: '重新加载',
    address: '网址',
    external: '在系统浏览器中打开',
    close: '关闭网页',
    'owner.agent': 'Agent 正在操作',
    'owner.human': '由你操作',
    takeOver: '接管',
    handBack: '交还',
  },
}
