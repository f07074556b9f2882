import type { AssistantMessage, ModelChoice, ToolResult, UserMessage } from '@kestrove-ai/kvr-session'

/** The service `llm`. */
export interface Llm {
  providers(): LlmProvider[]
  /** Asks a model. Ends with a "finish" chunk, or throws one readable sentence. */
  stream(request: LlmRequest): AsyncIterable<LlmChunk>
}

export interface LlmProvider {
  id: string
  name: string
  models(): Promise<{ id: string; name: string }[]>
}

export interface LlmRequest {
  model: ModelChoice
  system: string
  messages: readonly LlmMessage[]
  tools: readonly LlmTool[]
  signal: AbortSignal
}

export type LlmMessage = UserMessage | AssistantMessage | ({ role: 'tool' } & ToolResult)

export interface LlmTool {
  name: string
  description: string
  /** JSON schema of the arguments. */
  parameters: Record<string, unknown>
}

/** An answer comes in blocks, each of one kind; `index` is the block's place in the answer. */
export type LlmChunk =
  | { type: 'block-start'; index: number; kind: 'text' | 'reasoning' }
  | { type: 'block-start'; index: number; kind: 'tool-call'; id: string; name: string }
  /** A piece of the text, or of the JSON text of a tool call's arguments. */
  | { type: 'delta'; index: number; text: string }
  | { type: 'finish'; kind: 'stop' | 'tool-calls' | 'max-tokens' }

/** The service `agentDefaultModel`. */
export interface AgentDefaultModel {
  current(): ModelChoice | undefined
}

declare module '@kestrove-ai/ravlin' {
  interface Services {
    llm: Llm
    agentDefaultModel: AgentDefaultModel
  }
}
