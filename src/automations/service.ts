import type { Context } from '@kestrove-ai/ravlin'
import type { AutomationPreview, DesktopAutomationService } from './automations.ts'
import type { AutomationDefinition, AutomationDraft } from './schedule.ts'

declare module '@kestrove-ai/ravlin' {
  interface Services {
    desktopAutomations: DesktopAutomations
    desktopAutomationTargets: AutomationTargets
  }
}

/** The service `desktopAutomations`: recurring tasks, for other plugins. */
export interface DesktopAutomations {
  list: DesktopAutomationService['remoteList']
  preview(draft: unknown): Promise<AutomationPreview>
  /** Refuses a task that is there already. */
  create(draft: unknown): Promise<AutomationDefinition>
  update(id: string, draft: Partial<AutomationDraft>, revision?: number): Promise<AutomationDefinition>
  setEnabled(id: string, enabled: boolean, revision?: number): Promise<AutomationDefinition>
  /** Settles when the run has ended. */
  run: DesktopAutomationService['runNow']
  /** Also well when the task is gone already. */
  archive(id: string): Promise<void>
}

export function registerDesktopAutomations(ctx: Context, automations: DesktopAutomations): () => Promise<void> {
  return ctx.provide('desktopAutomations', automations)
}

/** The agents of one plugin that can take on tasks. */
export interface AutomationTargetProvider {
  list(): Promise<{ id: string; title: string }[]>
  /** The conversation in which the agent works now; with `release` it is kept until that is called. */
  resolve(id: string): Promise<string | ResolvedTarget | undefined>
}

export interface ResolvedTarget {
  sessionId: string
  release?(): unknown
}

/** The service `desktopAutomationTargets`. */
export interface AutomationTargets {
  /** The tasks that this plugin's agents have. */
  tasks(provider: string): AutomationDefinition[]
  register(provider: string, implementation: AutomationTargetProvider): () => void
  list(): Promise<{ provider: string; id: string; title: string }[]>
  resolve(provider: string, id: string): Promise<string | ResolvedTarget>
}

export function createAutomationTargets(listTasks: () => AutomationDefinition[]): AutomationTargets {
  const providers = new Map<string, AutomationTargetProvider>()
  return {
    tasks: (provider) => listTasks().filter(({ target }) => target.mode === 'plugin' && target.provider === provider),
    register(provider, implementation) {
      if (!provider.trim() || providers.has(provider)) {
        throw new Error('automation target provider already registered or invalid')
      }
      providers.set(provider, implementation)
      return () => {
        if (providers.get(provider) === implementation) providers.delete(provider)
      }
    },
    async list() {
      const found = await Promise.all(
        [...providers].map(async ([provider, implementation]) => {
          const targets = await implementation.list()
          // It may have gone while it answered.
          if (providers.get(provider) !== implementation) return []
          return targets.map(({ id, title }) => ({ provider, id, title }))
        }),
      )
      return found.flat()
    },
    async resolve(provider, id) {
      const implementation = providers.get(provider)
      if (!implementation) throw new Error('任务的智能体插件未启用，请启用后重试。')
      const found = await implementation.resolve(id)
      const sessionId = typeof found === 'string' ? found : found?.sessionId
      if (found && sessionId?.trim() && providers.get(provider) === implementation) return found
      if (found && typeof found === 'object') await found.release?.()
      throw new Error('任务的智能体目标已不可用。')
    },
  }
}
