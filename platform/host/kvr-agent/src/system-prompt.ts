import type { Agent } from './agents.ts'

/** The service `systemPrompt`: what every agent is told before the conversation. */
export interface SystemPrompt {
  /** Adds a section. Lower orders come first; a text function runs for every request. */
  section(section: PromptSection): () => void
  assemble(agent: Agent): string
}

export interface PromptSection {
  name: string
  order: number
  text: string | ((agent: Agent) => string)
}

declare module '@kestrove-ai/ravlin' {
  interface Services {
    systemPrompt: SystemPrompt
  }
}
