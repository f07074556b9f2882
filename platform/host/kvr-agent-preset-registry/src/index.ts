import type { ConfigOf, Context } from '@kestrove-ai/ravlin'
import { defineConfig, live } from '@kestrove-ai/ravlin'
import { AgentPresets } from './agent-presets.ts'

export type { AgentPreset } from './agent-presets.ts'
export { entryListProblem } from './entry-list.ts'
export type { AgentPresets }

declare module '@kestrove-ai/ravlin' {
  interface Services {
    agentPresets: AgentPresets
  }
}

export const name = 'agent-preset-registry'
export const inject = ['loader']
export const Config = defineConfig({
  current: live({ parse: (id) => (typeof id === 'string' ? id : undefined) }),
})

export function apply(ctx: Context, { current }: ConfigOf<typeof Config>): void {
  ctx.provide('agentPresets', new AgentPresets(ctx, current))
}
