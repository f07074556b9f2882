import type {} from '@kestrove-ai/kvr-api-remotes/client'
import type { PageContext } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-locale/client'
import type {} from '@kestrove-ai/kvr-client-ui-layout/client'
import { installStyles } from '@kestrove-ai/kvr-client-ui-primitives'
import { type AgentPages, followAgentPages } from './agent-pages.ts'
import css from './browser.css?inline'
import { BrowserButton, BrowserColumn, type BrowserHooks, type OpenOwnPage } from './browser-column.tsx'
import { followOwnPage, type OwnBrowser } from './own-page.ts'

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
  ctx.effect(() => ctx.locale.register('browser', TEXTS), 'browser: texts')
  const hooks: BrowserHooks = { agentPages: agents.open, ownPage: own.page }
  const openOwnPage: OpenOwnPage['openOwnPage'] = () => {
    layout.selectPanel(null)
    void own.open()
  }
  ctx.effect(
    () =>
      slots.inject('rightbar', () =>
        slots.register(
          { name: 'rightbar', locale: 'browser', inject: () => ({ layout, hooks: { ...hooks } }) },
          BrowserColumn,
        ),
      ),
    'browser: column',
  )
  const button = { name: 'sidebar.account.indicator', id: 'browser', locale: 'browser' }
  ctx.effect(
    () =>
      slots.inject(button.name, () =>
        slots.register({ ...button, inject: () => ({ openOwnPage, hooks: { ...hooks } }) }, BrowserButton),
      ),
    'browser: button',
  )
}

const TEXTS = {
  en: {
    label: 'Browser',
    pages: 'Open pages',
    new: 'New page',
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
    new: '新网页',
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
  ja: {
    label: 'ブラウザー',
    pages: '開いているページ',
    new: '新しいページ',
    back: '戻る',
    forward: '進む',
    reload: '再読み込み',
    address: 'アドレス',
    external: 'システムのブラウザーで開く',
    close: 'ページを閉じる',
    'owner.agent': 'エージェントが操作中',
    'owner.human': 'あなたが操作中',
    takeOver: '操作を引き継ぐ',
    handBack: '操作を戻す',
  },
  es: {
    label: 'Navegador',
    pages: 'Páginas abiertas',
    new: 'Página nueva',
    back: 'Atrás',
    forward: 'Adelante',
    reload: 'Recargar',
    address: 'Dirección',
    external: 'Abrir en el navegador del sistema',
    close: 'Cerrar la página',
    'owner.agent': 'El agente trabaja aquí',
    'owner.human': 'Tú tienes el control',
    takeOver: 'Tomar el control',
    handBack: 'Devolver el control',
  },
  fr: {
    label: 'Navigateur',
    pages: 'Pages ouvertes',
    new: 'Nouvelle page',
    back: 'Précédent',
    forward: 'Suivant',
    reload: 'Recharger',
    address: 'Adresse',
    external: 'Ouvrir dans le navigateur du système',
    close: 'Fermer la page',
    'owner.agent': 'L’agent travaille ici',
    'owner.human': 'Vous avez le contrôle',
    takeOver: 'Prendre le contrôle',
    handBack: 'Rendre le contrôle',
  },
  de: {
    label: 'Browser',
    pages: 'Offene Seiten',
    new: 'Neue Seite',
    back: 'Zurück',
    forward: 'Vorwärts',
    reload: 'Neu laden',
    address: 'Adresse',
    external: 'Im Browser des Systems öffnen',
    close: 'Seite schließen',
    'owner.agent': 'Der Agent arbeitet hier',
    'owner.human': 'Sie haben die Kontrolle',
    takeOver: 'Übernehmen',
    handBack: 'Zurückgeben',
  },
  ru: {
    label: 'Браузер',
    pages: 'Открытые страницы',
    new: 'Новая страница',
    back: 'Назад',
    forward: 'Вперёд',
    reload: 'Обновить',
    address: 'Адрес',
    external: 'Открыть в системном браузере',
    close: 'Закрыть страницу',
    'owner.agent': 'Здесь работает агент',
    'owner.human': 'Управляете вы',
    takeOver: 'Взять управление',
    handBack: 'Вернуть управление',
  },
  pt: {
    label: 'Navegador',
    pages: 'Páginas abertas',
    new: 'Nova página',
    back: 'Voltar',
    forward: 'Avançar',
    reload: 'Recarregar',
    address: 'Endereço',
    external: 'Abrir no navegador do sistema',
    close: 'Fechar a página',
    'owner.agent': 'O agente trabalha aqui',
    'owner.human': 'Você está no controle',
    takeOver: 'Assumir o controle',
    handBack: 'Devolver o controle',
  },
}
