import type { AssistantMessage, ModelChoice, ToolResult, UserMessage } from '@kestrove-ai/kvr-session'
import type { Context } from '@kestrove-ai/ravlin'
import { streamChat } from './chat-completions.ts'
import type { Endpoints } from './endpoints.ts'

/** The service `llm`. */
export interface Llm {
  providers(): LlmProvider[]
  /** Asks a model. Ends with a "finish" chunk, or throws what a person can read. */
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
  /** The same, or an error that says how to set one. */
  require(): ModelChoice
}

declare module '@kestrove-ai/ravlin' {
  interface Services {
    llm: Llm
    agentDefaultModel: AgentDefaultModel
  }
}

export class EndpointLlm implements Llm {
  private readonly ctx: Context
  private readonly endpoints: Endpoints

  constructor(ctx: Context, endpoints: Endpoints) {
    this.ctx = ctx
    this.endpoints = endpoints
  }

  providers(): LlmProvider[] {
    return this.endpoints.list().map(({ id, name, models }) => ({ id, name, models: async () => models }))
  }

  async *stream(request: LlmRequest): AsyncIterable<LlmChunk> {
    const endpoint = this.endpoints.list().find(({ id }) => id === request.model.provider)
    if (!endpoint) throw new Error(`The model provider "${request.model.provider}" is not set up any more.`)
    const key = (await this.ctx.credentials.resolve(endpoint.keyReference))?.value
    yield* streamChat({ ...endpoint, key }, request)
  }
}
