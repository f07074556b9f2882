import type { LlmModel } from '@kestrove-ai/kvr-llm'
import type { AgentOptions, AnsweringModel, ModelChoice, Session } from '@kestrove-ai/kvr-session'
import type { Context } from '@kestrove-ai/ravlin'

/** Which model answers in one session. */
export class AgentModel {
  readonly #ctx: Context
  readonly #session: Session
  /** The model of new conversations when the turn began. */
  #usual: ModelChoice | undefined
  /** The same for a turn that has failed. */
  #atFailure: ModelChoice | undefined

  constructor(ctx: Context, session: Session) {
    this.#ctx = ctx
    this.#session = session
  }

  /** What was chosen for this agent, by its user or by whoever created it; nothing when it follows the default. */
  current(): AgentOptions | undefined {
    const chosen = this.#session.events.findLast((event) => event.type === 'session/model')?.data.model
    return chosen ?? this.#session.header.agentOptions
  }

  /** Counts from the next request on, also after a restart; nothing takes the choice back. */
  choose(model: AgentOptions | null): void {
    this.#session.append({ type: 'session/model', data: { model } })
  }

  beginTurn(): void {
    this.#usual = this.#ctx.agentDefaultModel.current()
  }

  /** Whoever has set another model since the turn began, or does so now, and tries again, means that one. */
  failed(): void {
    this.#atFailure = this.#usual
  }

  /** Without a choice a conversation keeps the model that it began with. A model that is gone keeps nobody waiting. */
  async require(): Promise<AnsweringModel> {
    const { llm, agentDefaultModel } = this.#ctx
    const next = this.#atFailure && agentDefaultModel.current()
    if (next && (next.provider !== this.#atFailure?.provider || next.model !== this.#atFailure.model)) this.choose(next)
    this.#atFailure = undefined
    const { request } = this.#session
    const last = request && { provider: request.provider, model: request.model }
    for (const choice of [this.current(), last]) {
      const known = choice && (await llm.resolveModel(choice))
      if (known) return withEffort(choice, known)
    }
    const usual = agentDefaultModel.require()
    return withEffort(usual, await llm.resolveModel(usual))
  }
}

function withEffort(choice: AgentOptions, known: LlmModel | undefined): AnsweringModel {
  if (choice.reasoningEffort !== undefined || !known?.defaultEffort) return choice
  return { ...choice, reasoningEffort: known.defaultEffort, isDefaultEffort: true }
}
