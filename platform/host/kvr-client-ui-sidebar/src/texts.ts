import type { Language } from '@kestrove-ai/kvr-client-locale'

const en = {
  label: 'Sidebar',
  show: 'Show sidebar',
  hide: 'Hide sidebar',
  new: 'New conversation',
  settings: 'Settings',
  waits: 'A conversation waits for you',
}

export type Texts = typeof en

export const dictionaries: Record<Language, Texts> = {
  zh: {
    label: '侧边栏',
    show: '展开侧边栏',
    hide: '收起侧边栏',
    new: '新会话',
    settings: '设置',
    waits: '有会话在等待你',
  },
  en,
  ja: {
    label: 'サイドバー',
    show: 'サイドバーを表示',
    hide: 'サイドバーを隠す',
    new: '新しい会話',
    settings: '設定',
    waits: '対応待ちの会話があります',
  },
  es: {
    label: 'Barra lateral',
    show: 'Mostrar la barra lateral',
    hide: 'Ocultar la barra lateral',
    new: 'Nueva conversación',
    settings: 'Ajustes',
    waits: 'Una conversación te espera',
  },
  fr: {
    label: 'Barre latérale',
    show: 'Afficher la barre latérale',
    hide: 'Masquer la barre latérale',
    new: 'Nouvelle conversation',
    settings: 'Paramètres',
    waits: 'Une conversation vous attend',
  },
  de: {
    label: 'Seitenleiste',
    show: 'Seitenleiste einblenden',
    hide: 'Seitenleiste ausblenden',
    new: 'Neue Unterhaltung',
    settings: 'Einstellungen',
    waits: 'Eine Unterhaltung wartet auf Sie',
  },
  ru: {
    label: 'Боковая панель',
    show: 'Показать боковую панель',
    hide: 'Скрыть боковую панель',
    new: 'Новый разговор',
    settings: 'Настройки',
    waits: 'Разговор ждёт вас',
  },
  pt: {
    label: 'Barra lateral',
    show: 'Mostrar barra lateral',
    hide: 'Ocultar barra lateral',
    new: 'Nova conversa',
    settings: 'Configurações',
    waits: 'Uma conversa espera por você',
  },
}
