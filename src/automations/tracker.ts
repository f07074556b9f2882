import type { Agent } from '@kestrove-ai/kvr-agent'
import type { SessionEvent, TurnEndReason, UserMessage } from '@kestrove-ai/kvr-session'
import type { Context } from '@kestrove-ai/ravlin'
import { messageOf } from '../common/message-of.ts'
import { Releases } from '../common/releases.ts'
import { RUN_INTERRUPTED } from './history.ts'

declare module '@kestrove-ai/ravlin' {
  interface Events {
    /** The account gate has taken the message out of the agent's queue. */
    'desktop/automation-rejected': (event: { agent: Agent; messageId: string; reason: string }) => void
  }
}

export interface AutomationRunOutcome {
  status: 'completed' | 'cancelled' | 'failed'
  error: string | null
}

/** The run can't be stopped without touching other work of its conversation. */
export class AutomationCancellationConflict extends Error {}

const EVERYWHERE = { global: true }

/**
 * Follows one message of a task through a conversation that others may use too. Made before the message is queued, so
 * that nothing of it is missed.
 */
export class AutomationExecution {
  readonly #ctx: Context
  readonly #agent: Agent
  readonly #message: UserMessage
  readonly #following = new Releases('the following of a task')
  /** The turn that took the message. */
  #turn: string | undefined
  #openTurn: string | undefined
  /** Turns that took other messages. */
  readonly #foreignTurns = new Set<string>()
  readonly #ended = Promise.withResolvers<AutomationRunOutcome>()
  #outcome: AutomationRunOutcome | undefined
  /** Somebody is about to know the outcome, whatever the agent does meanwhile. */
  #isSettling = false
  #waiting: Promise<void> | undefined
  #cancellation: Promise<void> | undefined

  constructor(ctx: Context, agent: Agent, message: UserMessage) {
    this.#ctx = ctx
    this.#agent = agent
    this.#message = message
    this.#following.add(
      ctx.on(
        'agent/inbox/claimed',
        ({ agent: other, message: { id }, turn }) => {
          if (other !== agent) return
          if (id === message.id) this.#turn = turn
          else this.#foreignTurns.add(turn)
        },
        EVERYWHERE,
      ),
    )
    this.#following.add(
      ctx.on(
        'desktop/automation-rejected',
        ({ agent: other, messageId, reason }) => {
          if (other === agent && messageId === message.id) void this.#complete({ status: 'cancelled', error: reason })
        },
        EVERYWHERE,
      ),
    )
    this.#following.add(
      ctx.on('session/event', ({ id }, event) => void (id === agent.session.id && this.#follow(event)), EVERYWHERE),
    )
  }

  /** The first outcome is the one that counts. */
  wait(): Promise<AutomationRunOutcome> {
    this.#waiting ??= this.#followIdleness()
    return this.#ended.promise
  }

  /** Whether the agent works on this message now, and not on another one of the conversation. */
  isActiveTurn(): boolean {
    return !this.#outcome && this.#turn !== undefined && this.#turn === this.#openTurn
  }

  /** Fails with a conflict, and stops nothing, when other work would be stopped too. */
  cancel(): Promise<void> {
    if (this.#cancellation) return this.#cancellation
    const agent = this.#agent
    const message = this.#message
    const { inbox } = agent
    if (this.#outcome) return conflict('无法确认该次任务仍在执行，请刷新运行历史。')
    if (this.#isWaiting()) {
      if (!inbox.remove(message.id)) return conflict('任务已离开队列，请刷新后重试。')
      this.#isSettling = true
      this.#cancellation = this.#confirmWithdrawal()
      return this.#cancellation
    }
    if (!this.isActiveTurn() || this.#foreignTurns.has(this.#turn!) || inbox.nextTurn.length + inbox.nextStep.length) {
      return conflict('该会话包含其他输入或排队工作，无法安全停止单个任务。请等待其他工作结束后重试。')
    }
    agent.cancel({ kind: 'user' }, { keepInbox: true })
    this.#cancellation = Promise.resolve()
    return this.#cancellation
  }

  dispose(): void {
    void this.#following.all()
  }

  #follow({ type, data }: SessionEvent): void {
    if (type === 'turn/start') this.#openTurn = data.turn
    if (type !== 'turn/end') return
    this.#openTurn = undefined
    if (data.turn === this.#turn) void this.#complete(outcomeOf(data.reason))
  }

  /** Nothing is told before the conversation that shows it is on the disk. */
  async #complete(outcome: AutomationRunOutcome): Promise<void> {
    if (this.#outcome || this.#isSettling) return
    this.#isSettling = true
    try {
      this.#end((await this.#flush()) ? outcome : failed('任务已结束，但会话持久化未确认。'))
    } catch (cause) {
      this.#end(failed(`任务已结束，但会话持久化失败：${messageOf(cause)}`))
    }
  }

  async #confirmWithdrawal(): Promise<void> {
    try {
      if (!(await this.#flush())) throw new Error('任务已从内存队列撤回，但持久化未确认，请检查连接后重试。')
      this.#end({ status: 'cancelled', error: null })
    } catch (cause) {
      this.#end(failed(String(cause)))
      throw cause
    }
  }

  /** An agent without work has either done this or will never do it. */
  async #followIdleness(): Promise<void> {
    let outcome = failed('任务消息未获得执行结果，可能已从队列移除。')
    try {
      await this.#agent.whenIdle()
      // The user's stop holds all that waited then, and a task doesn't wait for the user.
      while (!this.#isSettling && this.#isWaiting()) {
        this.#agent.followup(this.#message)
        await this.#agent.whenIdle()
      }
    } catch (cause) {
      outcome = failed(messageOf(cause))
    }
    if (!this.#isSettling) this.#end(outcome)
  }

  #isWaiting(): boolean {
    const { nextTurn, nextStep } = this.#agent.inbox
    return [...nextTurn, ...nextStep].some(({ id }) => id === this.#message.id)
  }

  async #flush(): Promise<boolean> {
    return this.#ctx.sessions.flush(this.#agent.session)
  }

  #end(outcome: AutomationRunOutcome): void {
    this.#outcome ??= outcome
    this.#ended.resolve(this.#outcome)
  }
}

function outcomeOf(reason: TurnEndReason): AutomationRunOutcome {
  switch (reason.kind) {
    case 'completed':
      return { status: 'completed', error: null }
    case 'aborted':
      return reason.interrupted ? failed(RUN_INTERRUPTED) : { status: 'cancelled', error: null }
    case 'error':
      return failed(reason.error.message)
    default:
      return failed(`任务未完成：${reason.kind}`)
  }
}

function failed(error: string): AutomationRunOutcome {
  return { status: 'failed', error }
}

function conflict(message: string): Promise<never> {
  return Promise.reject(new AutomationCancellationConflict(message))
}
