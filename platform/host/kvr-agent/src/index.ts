export type { Agent, AgentStatus, AgentStep, Agents, Inbox, StepAnswer, StopReason } from './agents.ts'
export type { Subagents } from './subagents.ts'
export type { PromptSection, SystemPrompt } from './system-prompt.ts'
