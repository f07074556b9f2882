import type { Language } from '@kestrove-ai/kvr-client-locale'

const en = { tasks: 'These tasks work in it, and fail once it is deleted:' }

export const workspaceTasksTexts: Record<Language, typeof en> = {
  zh: { tasks: '以下任务在此工作区中运行，删除后将无法执行：' },
  en,
  ja: { tasks: '次のタスクはこのワークスペースで実行されるため、削除すると失敗します：' },
  es: { tasks: 'Estas tareas trabajan en él y fallarán cuando se elimine:' },
  fr: { tasks: 'Ces tâches s’y exécutent et échoueront une fois qu’il sera supprimé\u00a0:' },
  de: { tasks: 'Diese Aufgaben laufen darin und schlagen fehl, sobald er gelöscht ist:' },
  ru: { tasks: 'Эти задачи выполняются в ней и после удаления будут завершаться ошибкой:' },
  pt: { tasks: 'Estas tarefas são executadas nele e falharão depois que for excluído:' },
}
