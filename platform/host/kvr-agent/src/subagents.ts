import type { Agent } from './agents.ts'

/** The service `subagents`: child sessions that work for an agent beside its own turn. */
export interface Subagents {
  /** Starts a child; when it is done it sends its parent a message of the kind "subagent-settled". */
  start(parent: Agent, task: { title: string; prompt: string }): Promise<Agent>
  /** Stops the child's turn on behalf of an agent above it. */
  interrupt(id: string, reason: { kind: 'ancestor'; agent: Agent }): void
}

declare module '@kestrove-ai/ravlin' {
  interface Services {
    subagents: Subagents
  }

  interface Events {
    'subagent/start': (event: { id: string; parentSessionId: string }) => void
    'subagent/end': (event: { id: string; parentSessionId: string }) => void
  }
}
