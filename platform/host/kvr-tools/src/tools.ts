import type { Agent } from '@kestrove-ai/kvr-agent'
import type { LlmTool } from '@kestrove-ai/kvr-llm'
import type { ToolResult } from '@kestrove-ai/kvr-session'
import type { z } from 'zod'

/** The service `tools`. */
export interface Tools {
  register(tool: Tool): () => void
  /** Nothing for a tool that the agent may not use. */
  get(name: string, agent?: Agent): Tool | undefined
  /** What a model is told of the tools that the agent may use. */
  describe(agent: Agent): LlmTool[]
  /** Runs one call through "tools/execute". A failure is a result too; only an abort is thrown. */
  execute(execution: ToolExecution): Promise<ToolResult>
}

export interface Tool<P extends z.ZodType = z.ZodType, O = any> {
  name: string
  description: string
  parameters: P
  execute(input: z.output<P>, call: ToolCall): Promise<O> | O
  /** What the model reads of the answer; without it a text as it is, anything else as JSON. */
  render?(output: O): string
  /** Whether this agent may use the tool; without it every agent may. */
  allows?(agent: Agent): boolean
  timeoutMs?: number
}

export interface ToolCall {
  agent: Agent | undefined
  signal: AbortSignal
}

/** One call on its way, as the handlers of "tools/execute" see it. */
export interface ToolExecution extends ToolCall {
  callId: string
  name: string
  input: unknown
}

/** Gives `execute` and `render` the types that `parameters` and the answer have. */
export function defineTool<P extends z.ZodType, O>(tool: Tool<P, O>): Tool<P, O> {
  return tool
}

declare module '@kestrove-ai/ravlin' {
  interface Services {
    tools: Tools
  }

  interface Events {
    /** Handlers answer what `next()` answers, or fail the call by throwing. */
    'tools/execute': (execution: ToolExecution, next: () => Promise<string>) => Promise<string>
  }
}
