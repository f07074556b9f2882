import type { Language } from '@kestrove-ai/kvr-client-locale'
import Bot from 'lucide-react/icons/bot'
import Clock from 'lucide-react/icons/clock'
import PanelsTopLeft from 'lucide-react/icons/panels-top-left'
import type { ComponentType } from 'react'
import type { PageId } from './offered-pages.ts'

/** What of a page stands in the sidebar. */
export interface PageEntry {
  id: PageId
  icon: ComponentType<{ size: number; 'aria-hidden': true }>
  titles: Record<Language, { title: string }>
}

/** In the order of the sidebar. */
export const PAGE_ENTRIES: readonly PageEntry[] = [
  {
    id: 'sites',
    icon: PanelsTopLeft,
    titles: {
      zh: { title: '网站' },
      en: { title: 'Sites' },
      ja: { title: 'サイト' },
      es: { title: 'Sitios' },
      fr: { title: 'Sites' },
      de: { title: 'Websites' },
      ru: { title: 'Сайты' },
      pt: { title: 'Sites' },
    },
  },
  {
    id: 'tasks',
    icon: Clock,
    titles: {
      zh: { title: '任务' },
      en: { title: 'Tasks' },
      ja: { title: 'タスク' },
      es: { title: 'Tareas' },
      fr: { title: 'Tâches' },
      de: { title: 'Aufgaben' },
      ru: { title: 'Задачи' },
      pt: { title: 'Tarefas' },
    },
  },
  {
    id: 'bots',
    icon: Bot,
    titles: {
      zh: { title: '机器人' },
      en: { title: 'Bots' },
      ja: { title: 'ボット' },
      es: { title: 'Bots' },
      fr: { title: 'Bots' },
      de: { title: 'Bots' },
      ru: { title: 'Боты' },
      pt: { title: 'Bots' },
    },
  },
]
