/*
 * Sets up the agents on a context: a system prompt that starts with two sections, the registry of
 * agents, the subagents that work through this registry, and the tool that makes them available to
 * a model.
 */
import type {} from '@kestrove-ai/kvr-workspace'
import type { Context } from '@kestrove-ai/ravlin'
import { AgentRegistry } from './agents.ts'
import { Subagents, subagentTool } from './subagents.ts'
import { GENERAL, SURROUNDINGS, SystemPrompt } from './system-prompt.ts'
import './services.ts'

export type { Agent, AgentStatus, AgentStep, Agents, StepAnswer, StopReason } from './agents.ts'
export type { Subagents } from './subagents.ts'
export type { PromptSection, SystemPrompt } from './system-prompt.ts'

export const name = 'agents'
export const inject = ['sessions', 'llm', 'agentDefaultModel', 'tools', 'workingDirectory', 'agentPresets']

export function apply(ctx: Context): void {
  const systemPrompt = new SystemPrompt()
  systemPrompt.section(GENERAL)
  systemPrompt.section(SURROUNDINGS)
  ctx.provide('systemPrompt', systemPrompt)
  const agents = new AgentRegistry(ctx)
  // The outer function runs at once and only returns the cleanup, so the agents are disposed
  // together with the context.
  ctx.effect(() => () => agents.disposeAll(), 'agents')
  ctx.provide('agents', agents)
  const subagents = new Subagents(ctx, agents)
  ctx.provide('subagents', subagents)
  ctx.effect(() => ctx.tools.register(subagentTool(subagents), { first: true }), 'tool subagent')
}
