import { IMAGE_LIMITS } from '@kestrove-ai/kvr-api-remotes'
import type {} from '@kestrove-ai/kvr-attachments'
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
    yield* streamChat({ ...endpoint, key }, request, await this.imagesOf(request.messages))
  }

  /** The latest images. A long conversation cannot send all of its own again with every request. */
  private async imagesOf(messages: readonly LlmMessage[]): Promise<Map<string, string>> {
    const images = new Map<string, string>()
    const shown = messages.flatMap((message) => (message.role === 'user' ? message.content : []))
    let room: number = IMAGE_LIMITS.maxMessageImageBytes
    for (const part of shown.toReversed()) {
      if (part.type !== 'image' || images.has(part.attachment.attachmentId)) continue
      const { attachmentId, mediaType, bytes } = part.attachment
      room -= bytes
      if (room < 0) break
      const data = await this.ctx.get('attachments')?.read(attachmentId)
      if (data) images.set(attachmentId, `data:${mediaType};base64,${data.toString('base64')}`)
    }
    return images
  }
}
