import type { Context } from '@kestrove-ai/ravlin'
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

export function apply(ctx: Context): void {
  ctx.provide('agentPresets', new AgentPresets(ctx))
}
