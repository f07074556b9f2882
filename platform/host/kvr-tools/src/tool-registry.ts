/*
 * Keeps the tools that agents can call, and takes each call from a name and unchecked input to a
 * result. A call passes through `prepare`, `dispatch` and `complete`: the first checks the shape,
 * asks guards and user, and collects the signals that may end the call; the second runs the tool;
 * the third turns the outcome into what the conversation keeps. Errors on the way become failed
 * outcomes, except that an aborted request signal is thrown on. Registries form a chain through
 * `extend`, in which lookups, names and guards include those of the parents.
 */
import type { Agent } from '@kestrove-ai/kvr-agent'
import type {} from '@kestrove-ai/kvr-approval'
import type { LlmTool } from '@kestrove-ai/kvr-llm'
import type { ToolCard } from '@kestrove-ai/kvr-session'
import type { Context } from '@kestrove-ai/ravlin'
import { cardOf, resultOf } from './call-result.ts'
import { permissionToRead } from './folder.ts'
import { fittingArguments, schemaOf, schemaOfValue, shapeProblem } from './parameters.ts'
import { permissionOf } from './permission.ts'
import { runInTime } from './time-limit.ts'
import type { Permission, Tool, ToolCall } from './tool.ts'
import { Unanswered } from './tool.ts'
import type {
  CompletedCall,
  PreparedCall,
  ToolDispatch,
  ToolGuard,
  ToolOutcome,
  ToolRequest,
  Tools,
} from './tools-service.ts'

interface Entry {
  tool: Tool
  /** One of the application itself. */
  isFirst: boolean
  /** Another tool has taken the name: takes back that this one is refused. */
  allow?: () => void
}

export class ToolRegistry implements Tools {
  readonly #ctx: Context
  readonly #parent: ToolRegistry | undefined
  readonly #tools = new Map<string, Entry>()
  /**
   * Each guard is wrapped in an object of its own, so one function registered twice counts twice
   * and each release removes just its own registration.
   */
  readonly #guards = new Set<{ ask: ToolGuard }>()

  /** Names of tools that were refused, for the settings. */
  readonly refused: string[] = []

  constructor(ctx: Context, parent?: ToolRegistry) {
    this.#ctx = ctx
    this.#parent = parent
  }

  extend(): Tools {
    return new ToolRegistry(this.#ctx, this)
  }

  register(tool: Tool, { first = false }: { first?: boolean } = {}): () => void {
    const { name } = tool
    const before = this.#tools.get(name)
    // On this level only a `first` tool may take a name, and only from one that is not `first`. A
    // name held further up the chain is taken for both kinds. So a plugin's "read" gives way to a
    // `first` "read" here, but a second `first` "read" is refused.
    const isTaken = before ? !first || before.isFirst : this.#find(name) !== undefined
    if (isTaken) return this.#refuse(name)
    // The displaced tool's owner still holds its release function, which calls `allow` and so
    // withdraws the refusal.
    if (before) before.allow = this.#refuse(name)
    const entry: Entry = { tool, isFirst: first }
    this.#tools.set(name, entry)
    return () => {
      // The name may belong to a successor by now, which a late release must not remove.
      if (this.#tools.get(name) === entry) this.#tools.delete(name)
      entry.allow?.()
    }
  }

  /** The first of a name stays. A plugin that offers another one runs all the same. */
  #refuse(name: string): () => void {
    // Refusals of the whole chain gather at the root, so one list shows them all.
    const root = this.#root
    this.#ctx.logger.error(`a plugin's tool ${name} is refused: there is one of that name already`)
    root.refused.push(name)
    this.#ctx.emit('tools/refused')
    return () => {
      // Removes a single occurrence, because two refused tools may share a name and the other one
      // still counts.
      const at = root.refused.indexOf(name)
      if (at >= 0) root.refused.splice(at, 1)
      this.#ctx.emit('tools/refused')
    }
  }

  guard(ask: ToolGuard): () => void {
    const guard = { ask }
    this.#guards.add(guard)
    return () => void this.#guards.delete(guard)
  }

  get(name: string, agent?: Agent): Tool | undefined {
    const tool = this.#toolSetOf({ agent }).#find(name)
    // Only an explicit false hides the tool, and only when an agent is given.
    return tool && agent && tool.allows?.(agent) === false ? undefined : tool
  }

  describe(agent: Agent): LlmTool[] {
    // A name can stand on two levels when the parent got its tool later; the set keeps it from
    // being described twice.
    return [...new Set(this.#names())].flatMap((name) => {
      const tool = this.get(name, agent)
      if (!tool) return []
      return [{ name, description: tool.description, parameters: schemaOf(tool.parameters) }]
    })
  }

  present({ name, input, agent }: Pick<ToolRequest, 'name' | 'input' | 'agent'>): ToolCard | undefined {
    const tool = this.get(name, agent)
    if (!tool?.presentCall) return undefined
    const { parameters } = tool
    if (!shapeProblem(schemaOf(parameters), input)) return cardOf(this.#ctx, () => tool.presentCall?.(input as never))
    // The call fails, but its step has a name all the same.
    const card = cardOf(this.#ctx, () => tool.presentCall?.(fittingArguments(parameters, input) as never))
    // Input that doesn't fit yields title and kind at most, since the rest of the card could rest
    // on arguments that were left out.
    return card?.title ? { title: card.title, kind: card.kind } : undefined
  }

  async execute(request: ToolRequest): Promise<CompletedCall> {
    const { dispatch, outcome } = await this.prepare(request)
    return this.complete(request, dispatch ? await this.dispatch(dispatch) : outcome)
  }

  async prepare(request: ToolRequest): Promise<PreparedCall> {
    const { name, signal } = request
    try {
      // What the user is asked may depend on a drive that never answers.
      return await runInTime({ name }, signal, () => this.#check(request))
    } catch (error) {
      // Tells a stop of the turn from a failure of this call: an aborted lease leaves `signal`
      // alone and becomes a failed outcome below.
      signal.throwIfAborted()
      return { outcome: failure(error) }
    }
  }

  async dispatch(dispatch: ToolDispatch): Promise<ToolOutcome> {
    const ctx = dispatch.agent?.ctx ?? this.#ctx
    // Created outside `#run`, so that contexts deferred before a tool failed still reach the
    // model.
    const effects = { contexts: [] as string[], concludesTurn: false }
    try {
      const outcome = await ctx.waterfall('tools/execute', dispatch, () => this.#run(dispatch, effects))
      return { ...outcome, ...effects }
    } catch (error) {
      dispatch.signal.throwIfAborted()
      return { ...failure(error), ...effects }
    }
  }

  complete(request: ToolRequest, outcome: ToolOutcome): Promise<CompletedCall> {
    const tool = this.#toolSetOf(request).get(request.name, request.agent)
    return resultOf(this.#ctx, { tool, request, outcome })
  }

  async #check(request: ToolRequest): Promise<PreparedCall> {
    const { name, input, agent, callId, rootCallId = callId, parent } = request
    request.signal.throwIfAborted()
    const toolSet = this.#toolSetOf(request)
    const tool = toolSet.get(name, agent)
    if (!tool) throw new Error(`There is no tool named ${name}.`)
    // Must come before guards, permission and card, which take the input as already fitting.
    const problem = shapeProblem(schemaOf(tool.parameters), input)
    if (problem) throw new Error(`The arguments do not fit ${name}:\n${problem}`)

    // A call made by another tool ends with that one, because the parent's `over` is a lease like
    // those of the guards.
    const leases = parent ? [parent.over] : []
    for (const { ask } of toolSet.#allGuards()) {
      const answer = await ask(request)
      if (typeof answer === 'string') throw new Error(answer)
      if (answer) leases.push(answer.signal)
    }
    const signal = AbortSignal.any([request.signal, ...leases])
    // A lease may have ended while later guards were asked; the user should not be asked about a
    // call that is already over.
    signal.throwIfAborted()
    const call = { agent, signal }
    const permissions = tool.permission
      ? [await permissionOf(tool, input, call)]
      : await this.#permissionsToRead(tool, input, call)
    let allowed: Permission | undefined
    for (const permission of permissions) {
      if (!permission) continue
      const approvals = this.#ctx.get('approvals')
      if (!approvals) throw new Error(`Nobody can be asked here whether ${name} may do this.`)
      // Questions come one after the other, under the model's own call even when a nested one
      // needs the answer. The first rejection ends the loop, so of three files with the second
      // rejected, the third is never asked about.
      const decision = await approvals.decide({ agent, callId: rootCallId, toolName: name, ...permission, signal })
      if (decision === 'rejected') return { outcome: REJECTED }
      allowed = permission
    }
    return { dispatch: { ...request, tool, leases, allowed } }
  }

  /** Tools of others say only on their card which files they use. */
  async #permissionsToRead(tool: Tool, input: unknown, call: Pick<ToolCall, 'agent' | 'signal'>) {
    if (!this.#ctx.has('workingDirectory')) return []
    const files = cardOf(this.#ctx, () => tool.presentCall?.(input as never))?.locations ?? []
    return Promise.all(files.map(({ path }) => permissionToRead(this.#ctx, call, path)))
  }

  async #run(dispatch: ToolDispatch, effects: { contexts: string[]; concludesTurn: boolean }) {
    const { tool, input, agent, callId, rootCallId = callId, leases, allowed } = dispatch
    const limit = AbortSignal.any([dispatch.signal, ...leases])
    // Time passes between `prepare` and this point, so a stop or an ended lease is noticed before
    // the tool starts.
    limit.throwIfAborted()
    const ended = new AbortController()
    const call = {
      agent,
      callId,
      rootCallId,
      token: { over: ended.signal },
      toolSet: this.#toolSetOf(dispatch),
      allowed,
      deferContext: (text: string) => void effects.contexts.push(text),
      concludeTurn: () => {
        effects.concludesTurn = true
      },
    }
    try {
      // The tool gets the signal that also carries its time limit. With `timeoutMs` 5000 the wait
      // fails after 5 seconds even if the tool ignores the signal; after an abort of `limit` it
      // has 3 more seconds to end.
      const output = await runInTime(tool, limit, (signal) => tool.execute(input as never, { ...call, signal }))
      const { schema, render, record } = tool.output
      const problem = schema && shapeProblem(schemaOfValue(schema), output)
      if (problem) throw new Error(`${tool.name} gave an answer that it must not give:\n${problem}`)
      return { content: render(output), value: record?.(output), failed: false }
    } finally {
      // Runs on success, failure and timeout alike, and aborts the nested calls that hold this
      // call's token.
      ended.abort(new Error(`${tool.name} has ended, and its calls with it.`))
    }
  }

  /** An agent may have tools of its own, also when the common ones are asked for it. */
  #toolSetOf({ agent, toolSet }: Pick<ToolRequest, 'agent' | 'toolSet'>): ToolRegistry {
    // An explicit set wins, so nested calls stay among the tools of their parent. An extended
    // registry answers for itself; only the root turns to the agent's own service.
    return (toolSet ?? (this.#parent ? this : agent?.ctx.get('tools')) ?? this) as ToolRegistry
  }

  get #root(): ToolRegistry {
    return this.#parent ? this.#parent.#root : this
  }

  #find(name: string): Tool | undefined {
    const own = this.#tools.get(name)?.tool
    return own || !this.#parent ? own : this.#parent.#find(name)
  }

  #names(): string[] {
    return [...(this.#parent ? this.#parent.#names() : []), ...this.#tools.keys()]
  }

  #allGuards(): { ask: ToolGuard }[] {
    return [...(this.#parent ? this.#parent.#allGuards() : []), ...this.#guards]
  }
}

/** The user's word is no failure, but whoever made the call must not take it for done. */
const REJECTED: ToolOutcome = {
  content: [
    {
      type: 'text',
      text: 'The user has rejected this call, and nothing was done. Do not try the same in another way: go on without it, or ask the user what to do instead.',
    },
  ],
  value: { kind: 'rejected' },
  failed: true,
}

function failure(error: unknown): ToolOutcome {
  const text = error instanceof Error ? error.message : String(error)
  const value = error instanceof Unanswered ? { kind: 'unanswered' } : undefined
  return { content: [{ type: 'text', text }], value, failed: true }
}
