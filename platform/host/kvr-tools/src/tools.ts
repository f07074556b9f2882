import type { Agent } from '@kestrove-ai/kvr-agent'
import type { LlmTool } from '@kestrove-ai/kvr-llm'
import type { ToolResult } from '@kestrove-ai/kvr-session'
import type { Context } from '@kestrove-ai/ravlin'
import type { ArgumentsOf, Parameters } from './parameters.ts'
import { argumentProblem, schemaOf } from './parameters.ts'

/** How long a tool may take to end after a stop. */
const STOP_GRACE_MS = 3_000

/** The service `tools`. */
export interface Tools {
  register(tool: Tool): () => void
  /** Nothing for a tool that the agent may not use. */
  get(name: string, agent?: Agent): Tool | undefined
  /** What a model is told of the tools that the agent may use. */
  describe(agent: Agent): LlmTool[]
  /** Runs one call through "tools/execute". A failure is a result too; only an abort is thrown. */
  execute(execution: ToolExecution): Promise<ToolResult>
  /** The same tools, and more that are registered for one agent only. */
  extend(): Tools
}

export interface Tool<P extends Parameters = any, O = any> {
  name: string
  description: string
  parameters: P
  output: {
    /** What the model reads of the answer. */
    render(output: O): { type: 'text'; text: string }[]
  }
  execute(input: ArgumentsOf<P>, call: ToolCall): Promise<O> | O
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
export function defineTool<const P extends Parameters, O>(tool: Tool<P, O>): Tool<P, O> {
  return tool
}

/** For tools that answer with a text. */
export const textOutput: Tool<Parameters, string>['output'] = { render: (text) => [{ type: 'text', text }] }

declare module '@kestrove-ai/ravlin' {
  interface Services {
    tools: Tools
  }

  interface Events {
    /** Handlers answer what `next()` answers, or fail the call by throwing. */
    'tools/execute': (execution: ToolExecution, next: () => Promise<string>) => Promise<string>
  }
}

export class ToolRegistry implements Tools {
  private readonly ctx: Context
  private readonly parent: ToolRegistry | undefined
  private readonly tools = new Map<string, Tool>()

  constructor(ctx: Context, parent?: ToolRegistry) {
    this.ctx = ctx
    this.parent = parent
  }

  extend(): Tools {
    return new ToolRegistry(this.ctx, this)
  }

  register(tool: Tool): () => void {
    if (this.tools.has(tool.name)) throw new Error(`tool ${tool.name} is already registered`)
    this.tools.set(tool.name, tool)
    return () => {
      if (this.tools.get(tool.name) === tool) this.tools.delete(tool.name)
    }
  }

  get(name: string, agent?: Agent): Tool | undefined {
    const tool = this.tools.get(name) ?? this.parent?.get(name)
    return tool && agent && tool.allows?.(agent) === false ? undefined : tool
  }

  describe(agent: Agent): LlmTool[] {
    return [...new Set(this.names())].flatMap((name) => {
      const tool = this.get(name, agent)
      if (!tool) return []
      return [{ name, description: tool.description, parameters: schemaOf(tool.parameters) }]
    })
  }

  async execute(execution: ToolExecution): Promise<ToolResult> {
    const { callId, name, agent, signal } = execution
    try {
      const text = await (agent?.ctx ?? this.ctx).waterfall('tools/execute', execution, () => this.run(execution))
      return { callId, name, text, failed: false }
    } catch (error) {
      signal.throwIfAborted()
      return { callId, name, text: error instanceof Error ? error.message : String(error), failed: true }
    }
  }

  private names(): string[] {
    return [...(this.parent?.names() ?? []), ...this.tools.keys()]
  }

  private async run({ name, input, agent, signal }: ToolExecution): Promise<string> {
    signal.throwIfAborted()
    const tool = this.get(name, agent)
    if (!tool) throw new Error(`There is no tool named ${name}.`)
    const problem = argumentProblem(tool.parameters, input)
    if (problem) throw new Error(`The arguments do not fit ${name}:\n${problem}`)
    const output = await this.inTime(tool, signal, (limited) =>
      tool.execute(input as ArgumentsOf<Parameters>, { agent, signal: limited }),
    )
    return tool.output
      .render(output)
      .map(({ text }) => text)
      .join('\n')
  }

  /** A tool that does not listen to its signal is left behind: at once when its time is over, later after a stop. */
  private async inTime<T>(tool: Tool, signal: AbortSignal, work: (signal: AbortSignal) => T): Promise<Awaited<T>> {
    const timeout = tool.timeoutMs === undefined ? undefined : AbortSignal.timeout(tool.timeoutMs)
    const limit = AbortSignal.any(timeout ? [signal, timeout] : [signal])
    const over = Promise.withResolvers<never>()
    const leave = () => {
      if (signal.aborted) setTimeout(over.reject, STOP_GRACE_MS, signal.reason).unref()
      else over.reject(new Error(`${tool.name} took longer than ${tool.timeoutMs} ms and was stopped.`))
    }
    limit.addEventListener('abort', leave)
    try {
      return await Promise.race([over.promise, work(limit)])
    } finally {
      limit.removeEventListener('abort', leave)
    }
  }
}
