import type { Page } from '../pages/page.ts'

export const sitesTexts = {
  zh: { title: '网站', empty: '还没有网站。' },
  en: { title: 'Sites', empty: 'There are no sites yet.' },
  ja: { title: 'サイト', empty: 'サイトはまだありません。' },
  es: { title: 'Sitios', empty: 'Todavía no hay sitios.' },
  fr: { title: 'Sites', empty: 'Il n’y a pas encore de site.' },
  de: { title: 'Websites', empty: 'Es gibt noch keine Websites.' },
  ru: { title: 'Сайты', empty: 'Сайтов пока нет.' },
  pt: { title: 'Sites', empty: 'Ainda não há sites.' },
} satisfies Page['texts']
