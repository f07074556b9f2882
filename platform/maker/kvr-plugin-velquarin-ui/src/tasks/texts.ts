import type { Page } from '../pages/page.ts'

export const tasksTexts = {
  zh: { title: '任务', empty: '还没有任务。' },
  en: { title: 'Tasks', empty: 'There are no tasks yet.' },
  ja: { title: 'タスク', empty: 'タスクはまだありません。' },
  es: { title: 'Tareas', empty: 'Todavía no hay tareas.' },
  fr: { title: 'Tâches', empty: 'Il n’y a pas encore de tâche.' },
  de: { title: 'Aufgaben', empty: 'Es gibt noch keine Aufgaben.' },
  ru: { title: 'Задачи', empty: 'Задач пока нет.' },
  pt: { title: 'Tarefas', empty: 'Ainda não há tarefas.' },
} satisfies Page['texts']
