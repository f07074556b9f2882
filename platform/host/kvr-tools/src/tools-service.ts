import type { Agent } from '@kestrove-ai/kvr-agent'
import type { LlmTool } from '@kestrove-ai/kvr-llm'
import type { ToolCard, ToolResult } from '@kestrove-ai/kvr-session'
import type { Awaitable } from '@kestrove-ai/ravlin'
import type { CallToken, Permission, Tool, ToolPart } from './tool.ts'

/**
 * The service `tools`. Every call takes the same way: it is prepared (checked, and allowed by the user
 * where that is needed), dispatched and completed. `execute` goes all of it.
 */
export interface Tools {
  /**
   * A tool whose name is taken is refused, which the log and the settings tell. One of the application itself is `first`:
   * it takes the name, and the plugin's tool that had it is refused.
   */
  register(tool: Tool, options?: { first?: boolean }): () => void
  /** Nothing for a tool that the agent may not use. */
  get(name: string, agent?: Agent): Tool | undefined
  /** What a model is told of the tools that the agent may use. */
  describe(agent: Agent): LlmTool[]
  /** How the conversation shows a call; nothing when the tool has no card of its own or cannot take the input. */
  present(call: Pick<ToolRequest, 'name' | 'input' | 'agent'>): ToolCard | undefined
  /** Asks about every call of these tools before it runs, until released. */
  guard(guard: ToolGuard): () => void
  /** Answers what is to be dispatched, or the outcome of a call that must not run. */
  prepare(request: ToolRequest): Promise<PreparedCall>
  dispatch(dispatch: ToolDispatch): Promise<ToolOutcome>
  complete(request: ToolRequest, outcome: ToolOutcome): Promise<CompletedCall>
  /** A failure is a result too; only an abort of the request's signal is thrown. */
  execute(request: ToolRequest): Promise<CompletedCall>
  /** The same tools, and more that are registered for one agent only. */
  extend(): Tools
}

export interface ToolRequest {
  callId: string
  name: string
  input: unknown
  agent?: Agent
  signal: AbortSignal
  /** A call that a tool makes names the model's call, its own call and the tools that it was found in. */
  rootCallId?: string
  parent?: CallToken
  toolSet?: Tools
}

/** A text refuses the call with that reason, and so does a failure; a lease ends the call when its signal aborts. */
export type ToolGuard = (call: ToolRequest) => Awaitable<string | { signal: AbortSignal } | undefined>

export type PreparedCall =
  { dispatch: ToolDispatch; outcome?: undefined } | { dispatch?: undefined; outcome: ToolOutcome }

/** One call on its way, as the handlers of "tools/execute" see it. */
export interface ToolDispatch extends ToolRequest {
  tool: Tool
  /** Signals that end this call alone; `signal` ends the whole turn. */
  leases: AbortSignal[]
  /** What the user has allowed. */
  allowed?: Permission
}

export interface ToolOutcome {
  content: ToolPart[]
  value?: unknown
  failed: boolean
  /** What the model is told beside the result, before its next step. */
  contexts?: string[]
  /** The turn ends after this step. */
  concludesTurn?: boolean
}

export interface CompletedCall {
  /** For the conversation's log. */
  result: ToolResult
  contexts: string[]
  concludesTurn: boolean
}

/** What a change of a file needs, for reasons that the tools can't know. */
export interface ChangePermission {
  /** Nothing where the user has allowed it before, wherever the file lies. */
  permission?: Permission
  /** Called once the user has allowed it, right before the file changes. */
  keep?(): Promise<void>
}

declare module '@kestrove-ai/ravlin' {
  interface Services {
    tools: Tools
  }

  interface Events {
    /** An agent wants to change a file. Handlers answer what the user has to allow, or leave that to `next()`. */
    'files/change': (
      target: string,
      next: () => Promise<ChangePermission | undefined>,
    ) => Promise<ChangePermission | undefined>
    /** Another tool was refused for its name, or such a tool has gone. */
    'tools/refused': () => void
    /** Handlers answer what `next()` answers, or fail the call by throwing. */
    'tools/execute': (execution: ToolDispatch, next: () => Promise<ToolOutcome>) => Promise<ToolOutcome>
  }
}
