import type { Agent } from '@kestrove-ai/kvr-agent'
import type { Allowance, ContentPart, LocalText, ToolCard, ToolResult } from '@kestrove-ai/kvr-session'
import type { Awaitable } from '@kestrove-ai/ravlin'
import type { ArgumentsOf, Parameter, Parameters } from './parameters.ts'
import type { Tools } from './tools-service.ts'

export interface Tool<P extends Parameters = any, O = any> {
  name: string
  description: string
  parameters: P
  output: {
    /** What the answer looks like as data. One that looks different is a failure of the tool. */
    schema?: Parameter
    /** What the model reads of the answer. */
    render(output: O): ToolPart[]
    /** What the conversation keeps of the answer as data, beside these parts: `value` of the result. */
    record?(output: O): unknown
  }
  execute(input: ArgumentsOf<P>, call: ToolCall): Awaitable<O>
  /**
   * What the user has to allow before this call runs; nothing when it can do no harm. Without it the user is asked
   * about the files of its card that lie outside the conversation's folder.
   */
  permission?(input: ArgumentsOf<P>, call: Pick<ToolCall, 'agent' | 'signal'>): Awaitable<Permission | undefined>
  /** How the conversation shows a call, and what came of it. */
  presentCall?(input: ArgumentsOf<P>): ToolCard | undefined
  presentResult?(input: ArgumentsOf<P>, result: ToolResult): ToolCard | undefined
  /** Whether this agent may use the tool; without it every agent may. */
  allows?(agent: Agent): boolean
  timeoutMs?: number
  /** It asks the user and does nothing else: where the host ended meanwhile, the next one runs the call again. */
  onlyAsks?: boolean
}

/** An image may come as bytes: it is kept as an attachment then, which the result names. */
export type ToolPart = ContentPart | { type: 'image'; data: Uint8Array; mediaType?: string; name?: string }

/**
 * Fails a call to which nobody has answered anything, such as one to a page that is not there. The result's `value` says
 * so, and its words must be the tool's own.
 */
export class Unanswered extends Error {}

export interface Permission {
  /** Must tell by itself what is about to happen: it is also shown where `detail` is not. */
  displayReason: LocalText
  /** The command, the path or the text in full. */
  detail: string
  /** What is enough for this call, where that is less than `covers`. */
  needs?: Allowance
  /** What the user may allow for the whole conversation; without it he is asked each time. */
  covers?: Allowance
  /** The tool keeps a yes, and doesn't ask again. */
  isForGood?: boolean
}

/** What a running call knows of itself. */
export interface ToolCall {
  agent: Agent | undefined
  signal: AbortSignal
  callId: string
  /** The call of the model that this one belongs to; its own id unless another call has made it. */
  rootCallId: string
  /** Names this call as the parent of those that it makes. They end with it. */
  token: CallToken
  /** The tools among which this one was found. */
  toolSet: Tools
  /** What the user has allowed. */
  allowed?: Permission
  /** Tells the model something beside the result, before its next step. */
  deferContext(text: string): void
  /** The turn ends after this step, without another answer of the model. */
  concludeTurn(): void
}

export interface CallToken {
  readonly over: AbortSignal
}

/** Gives `execute` and `render` the types that `parameters` and the answer have. */
export function defineTool<const P extends Parameters, O>(tool: Tool<P, O>): Tool<P, O> {
  return tool
}

/** For tools that answer with a text. */
export const textOutput: Tool<Parameters, string>['output'] = { render: (text) => [{ type: 'text', text }] }
