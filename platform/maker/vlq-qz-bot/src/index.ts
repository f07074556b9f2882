import type {} from '@kestrove-ai/kvr-connection'
import type { Context } from '@kestrove-ai/ravlin'
import { botSection, rememberTool } from './agent-parts.ts'
import { offerBots } from './bots-remote.ts'
import { type BotRuntime, createRuntime, TARGET_PROVIDER } from './runtime.ts'

export type { Bot } from './bots-file.ts'
export { type BotRuntime, createRuntime }

export const name = 'qz-bot'

/** Every profile loads the bots, also one without agents, where nobody could talk to them. */
export function apply(ctx: Context): void {
  ctx.inject(['agents', 'sessions', 'sessionTitle', 'workspaceRegistry', 'systemPrompt', 'tools'], (scope) => {
    const bots = createRuntime(scope)
    scope.effect(() => scope.systemPrompt.section(botSection(bots)), 'bots: instructions')
    scope.effect(() => scope.tools.register(rememberTool(bots), { first: true }), 'bots: memory')
    scope.inject(['desktopAutomationTargets'], (desktop) => {
      const targets = {
        list: async () => bots.list().map(({ id, name }) => ({ id, title: name })),
        resolve: (id: string) => bots.converse(id),
      }
      const registry = desktop.get('desktopAutomationTargets')!
      desktop.effect(() => registry.register(TARGET_PROVIDER, targets), 'bots: targets of scheduled tasks')
    })
    scope.inject(['remotes'], (host) => offerBots(host, bots))
  })
}
