import type { Page } from '../pages/page.ts'

export const botsTexts = {
  zh: { title: '机器人', empty: '还没有机器人模板。' },
  en: { title: 'Bots', empty: 'There are no bots to add yet.' },
  ja: { title: 'ボット', empty: '追加できるボットはまだありません。' },
  es: { title: 'Bots', empty: 'Todavía no hay bots para añadir.' },
  fr: { title: 'Bots', empty: 'Il n’y a pas encore de bot à ajouter.' },
  de: { title: 'Bots', empty: 'Es gibt noch keine Bots zum Hinzufügen.' },
  ru: { title: 'Боты', empty: 'Добавлять пока нечего: ботов нет.' },
  pt: { title: 'Bots', empty: 'Ainda não há bots para adicionar.' },
} satisfies Page['texts']
