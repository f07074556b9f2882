import { randomUUID } from 'node:crypto'
import type { LlmMessage } from '@kestrove-ai/kvr-llm'
import { Answer } from '@kestrove-ai/kvr-llm'
import type {
  AssistantMessage,
  ModelChoice,
  Session,
  SessionEvent,
  Sessions,
  TurnEndReason,
  UserMessage,
} from '@kestrove-ai/kvr-session'
import type { Context } from '@kestrove-ai/ravlin'
import type { Agent, AgentStatus, StepAnswer, StopReason } from './agents.ts'
import { Inbox } from './inbox.ts'

/** Takes the messages of one session, one turn each, and lets a model and the tools work on them. */
export class TurnAgent implements Agent {
  readonly ctx: Context
  readonly session: Session
  readonly inbox: Inbox
  status: AgentStatus = 'idle'
  partial: AssistantMessage | undefined
  private readonly host: Context
  private readonly sessions: Sessions
  private stop = new AbortController()
  private work: Promise<void> | undefined
  private disposed = false

  constructor(host: Context, ctx: Context, session: Session) {
    this.host = host
    this.sessions = host.sessions
    this.ctx = ctx
    this.session = session
    this.inbox = new Inbox(session, () => this.ctx.emit('agent/inbox/changed', { agent: this }))
  }

  get id(): string {
    return this.session.id
  }

  followup(message: UserMessage): void {
    if (this.disposed) throw new Error('This conversation has been closed.')
    this.inbox.insert(message)
    this.ctx.emit('agent/inbox/inserted', { agent: this, message })
    this.wake()
  }

  /** Goes to work when something waits. A listener may have taken out what had come. */
  wake(): void {
    if (this.disposed || this.status === 'running' || !this.inbox.nextTurn.length) return
    this.stop = new AbortController()
    this.work = this.takeTurns()
    // Who cares for a failure asks with `whenIdle`.
    this.work.catch(() => undefined)
    this.setStatus('running')
  }

  cancel(reason: StopReason): void {
    this.stop.abort(reason)
  }

  async whenIdle(): Promise<void> {
    while (this.work) await this.work
  }

  async dispose(): Promise<void> {
    this.disposed = true
    this.cancel({ kind: 'shutdown' })
    await this.whenIdle().catch(() => undefined)
    await this.ctx.fiber.dispose()
  }

  private async takeTurns(): Promise<void> {
    let failure: unknown
    // Whoever queued the message goes on first.
    await null
    while (!this.disposed) {
      const message = this.inbox.take()
      if (!message) break
      failure = await this.runTurn(message, this.stop.signal)
      this.stop = new AbortController()
    }
    this.work = undefined
    this.setStatus('idle')
    if (failure) throw failure
  }

  /** Answers the failure of the turn, if it failed. */
  private async runTurn(message: UserMessage, signal: AbortSignal): Promise<unknown> {
    const turn = randomUUID()
    let reason: TurnEndReason
    let failure: unknown
    this.session.append({ type: 'turn/start', data: { turn } })
    try {
      reason = await this.takeSteps(turn, message, signal)
    } catch (error) {
      reason = { kind: 'aborted' }
      if (!signal.aborted) {
        failure = error
        reason = { kind: 'error', error: { message: error instanceof Error ? error.message : String(error) } }
        this.host.logger.warn(`a turn of session ${this.id} failed:`, error)
        this.host.emit('agent/error', { agent: this, error })
      }
    }
    this.session.append({ type: 'turn/end', data: { turn, reason } })
    await this.sessions.flush(this.session)
    return failure
  }

  private async takeSteps(turn: string, message: UserMessage, signal: AbortSignal): Promise<TurnEndReason> {
    for (let messages = [message]; ; messages = []) {
      if (!(await this.prepareStep(turn, messages, signal))) return { kind: 'aborted' }
      signal.throwIfAborted()
      await this.host.workingDirectory.ensure(this, signal)
      const answer = await this.askModel(turn, signal)
      if (answer.finish === 'max-tokens') return { kind: 'max-tokens' }
      const content = answer.content()
      // Silence can follow a tool or another agent's message, but nobody takes it for an answer.
      if (!content.length && messages.some(({ source }) => source.kind === 'user')) {
        throw new Error('The model gave an empty answer.')
      }
      const calls = content.filter((part) => part.type === 'tool-call')
      if (!calls.length) return { kind: 'completed' }
      for (const { id: callId, name, input } of calls) {
        const { result } = await this.ctx.tools.execute({ callId, name, input, agent: this, signal })
        this.session.append({ type: 'tool/result', data: { turn, result } })
      }
    }
  }

  /** Asks the handlers what becomes of the messages, and takes those that stay. Answers whether the turn goes on. */
  private async prepareStep(turn: string, messages: UserMessage[], signal: AbortSignal): Promise<boolean> {
    const given = [...messages]
    const proceed = async (): Promise<StepAnswer> => ({ kind: 'continue' })
    try {
      const { kind } = await this.ctx.waterfall('agent/pre-step', { agent: this, messages, signal }, proceed)
      if (kind === 'reject') messages.length = 0
      return kind !== 'reject' && (messages.length > 0 || !given.length)
    } finally {
      // What the user wrote stays in the conversation, also when a handler failed.
      for (const message of messages) {
        this.ctx.emit('agent/inbox/claimed', { agent: this, message, turn })
        this.session.append({ type: 'user/message', data: { turn, ...message } })
      }
      for (const message of given) if (!messages.includes(message)) this.inbox.giveUp(message)
    }
  }

  private async askModel(turn: string, signal: AbortSignal): Promise<Answer> {
    const { llm, systemPrompt, tools } = this.ctx
    const model = await this.chooseModel()
    const answer = new Answer()
    const message: AssistantMessage = { id: randomUUID(), role: 'assistant', ...model, content: answer.parts }
    const request = {
      model,
      system: systemPrompt.assemble(this),
      messages: this.session.events.flatMap(messageOf),
      tools: tools.describe(this),
      signal,
    }
    this.partial = message
    try {
      for await (const chunk of llm.stream(request)) {
        const part = answer.take(chunk)
        if (part !== undefined) this.host.emit('agent/partial', { agent: this, message, parts: [part] })
      }
      return answer
    } finally {
      // What was said before a stop or a failure stays part of the conversation.
      this.partial = undefined
      const content = answer.content()
      if (content.length) {
        this.session.append({ type: 'assistant/message', data: { turn, message: { ...message, content } } })
      }
    }
  }

  /** A conversation keeps the model that it began with, while that is still offered. */
  private async chooseModel(): Promise<ModelChoice> {
    const { llm, agentDefaultModel } = this.ctx
    const { request } = this.session
    const models = await llm
      .providers()
      .find(({ id }) => id === request?.provider)
      ?.models()
    return request && models?.some(({ id }) => id === request.model) ? request : agentDefaultModel.require()
  }

  private setStatus(status: AgentStatus): void {
    this.status = status
    this.host.emit('agent/status', { agent: this, status })
  }
}

function messageOf(event: SessionEvent): LlmMessage[] {
  switch (event.type) {
    case 'user/message':
      return [event.data]
    case 'assistant/message':
      return [event.data.message]
    case 'tool/result':
      return [{ role: 'tool', ...event.data.result }]
    default:
      return []
  }
}
