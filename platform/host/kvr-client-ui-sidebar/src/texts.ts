import type { Dictionaries } from '@kestrove-ai/kvr-client-locale'

export const dictionaries = {
  zh: { label: '侧边栏', show: '展开侧边栏', hide: '收起侧边栏', new: '新会话', settings: '设置' },
  en: {
    label: 'Sidebar',
    show: 'Show sidebar',
    hide: 'Hide sidebar',
    new: 'New conversation',
    settings: 'Settings',
  },
  ja: {
    label: 'サイドバー',
    show: 'サイドバーを表示',
    hide: 'サイドバーを隠す',
    new: '新しい会話',
    settings: '設定',
  },
  es: {
    label: 'Barra lateral',
    show: 'Mostrar la barra lateral',
    hide: 'Ocultar la barra lateral',
    new: 'Nueva conversación',
    settings: 'Ajustes',
  },
  fr: {
    label: 'Barre latérale',
    show: 'Afficher la barre latérale',
    hide: 'Masquer la barre latérale',
    new: 'Nouvelle conversation',
    settings: 'Paramètres',
  },
  de: {
    label: 'Seitenleiste',
    show: 'Seitenleiste einblenden',
    hide: 'Seitenleiste ausblenden',
    new: 'Neue Unterhaltung',
    settings: 'Einstellungen',
  },
  ru: {
    label: 'Боковая панель',
    show: 'Показать боковую панель',
    hide: 'Скрыть боковую панель',
    new: 'Новый разговор',
    settings: 'Настройки',
  },
  pt: {
    label: 'Barra lateral',
    show: 'Mostrar barra lateral',
    hide: 'Ocultar barra lateral',
    new: 'Nova conversa',
    settings: 'Configurações',
  },
} satisfies Dictionaries
