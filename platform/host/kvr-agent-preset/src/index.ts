import type { AgentPreset } from '@kestrove-ai/kvr-agent-preset-registry'
import { entryListProblem } from '@kestrove-ai/kvr-agent-preset-registry'
import type { Context } from '@kestrove-ai/ravlin'

export const name = 'agent-preset'
export const inject = ['agentPresets']

/** One row of this plugin declares one preset. */
export function apply(ctx: Context, preset: AgentPreset): void {
  const problem = typeof preset.id === 'string' && preset.id ? entryListProblem(preset.plugins) : 'it has no id'
  if (problem) throw new Error(`agent preset ${JSON.stringify(preset.id)}: ${problem}`)
  ctx.effect(() => ctx.agentPresets.register(preset), 'agent preset')
}
