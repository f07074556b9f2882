import type { AssistantMessage, UserMessage } from '@kestrove-ai/kvr-session'
import type { Agent, AgentStatus, AgentStep, Agents, StepAnswer } from './agents.ts'
import type { Subagents } from './subagents.ts'
import type { SystemPrompt } from './system-prompt.ts'

declare module '@kestrove-ai/ravlin' {
  interface Services {
    agents: Agents
    subagents: Subagents
    systemPrompt: SystemPrompt
  }

  interface Events {
    'agent/created': (event: { agent: Agent }) => void
    'agent/disposed': (event: { agent: Agent }) => void
    'agent/status': (event: { agent: Agent; status: AgentStatus }) => void
    'agent/error': (event: { agent: Agent; error: unknown }) => void
    /** The answer under way grew; `parts` are the places of the parts that changed. */
    'agent/partial': (event: { agent: Agent; message: AssistantMessage; parts: number[] }) => void
    'agent/delayed': (event: { agent: Agent }) => void
    'subagent/start': (event: { id: string; parentSessionId: string }) => void
    'subagent/end': (event: { id: string; parentSessionId: string }) => void

    // These are raised on the agent's own context. Listen there, or everywhere with `global`.

    /** A waterfall before every step of a turn; answering "reject" instead of calling `next` ends the turn. */
    'agent/pre-step': (step: AgentStep, next: () => Promise<StepAnswer>) => Promise<StepAnswer>
    'agent/inbox/inserted': (event: { agent: Agent; message: UserMessage }) => void
    /** A message came to the inbox or left it. */
    'agent/inbox/changed': (event: { agent: Agent }) => void
    /** A turn has taken the message for good. */
    'agent/inbox/claimed': (event: { agent: Agent; message: UserMessage; turn: string }) => void
  }
}
