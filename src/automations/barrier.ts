import type { Agent, AgentStep, StepAnswer } from '@kestrove-ai/kvr-agent'
import type {} from '@kestrove-ai/kvr-jobs'
import type { Session, UserMessage } from '@kestrove-ai/kvr-session'
import type { Context } from '@kestrove-ai/ravlin'
import { messageOf } from '../common/message-of.ts'
import type { AutomationGate, AutomationGateLease } from './gate.ts'
import { isHostEnding } from './host-end.ts'
import type { TurnOwner } from './messages.ts'
import { DELIVERY_KEY, isAutomatic, ownerBy, stampOf, turnOwner } from './messages.ts'
import { runToolGuard } from './policy.ts'
import type {} from './tracker.ts'

export type BarrierGate = Pick<AutomationGate, 'isOpen' | 'subscribe' | 'capture'>

const refusePlanning = runToolGuard(() => false)

const OUTDATED = '账号状态变化，本次排队任务已撤回；当前登录上下文就绪后将按原计划继续。'
const INTERRUPTED = '上次 Desktop 执行已中断，恢复时撤回旧排队输入；不会重新执行。'
const MIXED = '该轮包含手动输入，本次自动任务已撤回，手动输入将继续执行。'

/** Makes every agent of the host obey the gate, for as long as the context lives. */
export function mountAutomationBarrier(ctx: Context, gate: BarrierGate): void {
  const { agents, llm, tools, sessionProjections, logger } = ctx
  const owners = sessionProjections.register(turnOwner)
  ctx.effect(() => owners, 'automations: whose turn it is')
  const barrier = new AutomationBarrier(ctx, gate, owners.read)
  const sweepAll = (occasion: string, isRestore: boolean) => {
    const failed = (error: unknown) => logger.warn(`automation ${occasion}: ${messageOf(error)}`)
    for (const agent of agents.list()) barrier.sweep(agent, isRestore).catch(failed)
  }

  const obey = () => {
    // What still waits then is withdrawn by the next start, which knows the true reason.
    if (!gate.isOpen() && !isHostEnding(ctx)) sweepAll('gate', false)
  }
  ctx.effect(() => gate.subscribe(obey), 'automations: changes of the gate')
  ctx.on('agent/created', ({ agent }) => barrier.sweep(agent, true), { global: true })
  sweepAll('restore', true)
  ctx.on(
    'session/event',
    (session, { type }) => {
      if (type === 'turn/start' || type === 'turn/end') barrier.forgetTurn(session)
    },
    { global: true },
  )
  // The others see only what the step will really take.
  ctx.on('agent/pre-step', (step, next) => barrier.filterStep(step, next), { global: true, prepend: true })
  const guardModel = () =>
    llm.guard(({ purpose, sessionId }) => {
      const agent = sessionId !== undefined && ['agent', 'compaction'].includes(purpose!) && agents.get(sessionId)
      return agent ? barrier.leaseOf(agent) : undefined
    })
  ctx.effect(guardModel, 'automations: questions to models')
  const guardTools = () =>
    tools.guard(({ agent, name }) => {
      const lease = agent && barrier.leaseOf(agent)
      // What a task has started has nobody to confirm another one either.
      return lease && (refusePlanning({ name }) ?? lease)
    })
  ctx.effect(guardTools, 'automations: calls of tools')
  for (const name of ['subagents', 'jobs'] as const) {
    ctx.inject([name], (scope) => {
      const deliver = () => scope[name].deliverWith(DELIVERY_KEY, (agent) => barrier.deliveryOf(agent))
      scope.effect(deliver, `automations: reports of ${name}`)
    })
  }
}

/** What is known of a turn before its conversation shows the first message. */
interface Turn {
  owner?: Omit<TurnOwner, 'inherited'>
  lease?: AutomationGateLease
}

/** Keeps tasks and their users apart in conversations that both use, and stops whatever has lost its approval. */
class AutomationBarrier {
  readonly #ctx: Context
  readonly #gate: BarrierGate
  readonly #ownerIn: (session: Session) => TurnOwner
  readonly #turns = new WeakMap<Session, Turn>()

  constructor(ctx: Context, gate: BarrierGate, ownerIn: (session: Session) => TurnOwner) {
    this.#ctx = ctx
    this.#gate = gate
    this.#ownerIn = ownerIn
  }

  /** Under what the agent's turn runs; nothing for a turn of the user. Fails when the approval is gone. */
  leaseOf({ session }: Agent): AutomationGateLease | undefined {
    const turn = this.#turnOf(session)
    const { active, stamp } = turn.owner ?? this.#ownerIn(session)
    if (!active) return undefined
    turn.lease ??= this.#gate.capture(stamp ?? '')
    turn.lease.check()
    return turn.lease
  }

  deliveryOf(agent: Agent): object | undefined {
    const lease = this.leaseOf(agent)
    return lease && { executionApproval: lease.stamp }
  }

  forgetTurn(session: Session): void {
    this.#turns.delete(session)
  }

  /** Takes out of the queue what may not run. Runs of a former process never go on. */
  async sweep(agent: Agent, isRestore: boolean): Promise<void> {
    const { inbox, session } = agent
    let isChanged = false
    // Until the first wait nothing of the queue can begin.
    for (const message of [...inbox.nextTurn, ...inbox.nextStep]) {
      const { kind, runId } = message.source
      const isInterrupted = isRestore && kind === 'desktop-automations' && typeof runId === 'string'
      if ((!isInterrupted && this.#isPermitted(message)) || !inbox.remove(message.id)) continue
      isChanged = true
      this.#reject(agent, message, isInterrupted ? INTERRUPTED : OUTDATED)
    }
    if (isChanged && !(await this.#ctx.sessions.flush(session))) throw new Error('暂停任务队列后未获得持久化确认。')
  }

  async filterStep({ agent, messages }: AgentStep, next: () => Promise<StepAnswer>): Promise<StepAnswer> {
    const turn = this.#turnOf(agent.session)
    const owner = turn.owner ?? this.#ownerIn(agent.session)
    const takeOut = (isOut: (message: UserMessage) => boolean) => {
      const out = messages.filter(isOut)
      messages.splice(0, messages.length, ...messages.filter((message) => !out.includes(message)))
      return out
    }
    const outdated = takeOut((message) => !this.#isPermitted(message))
    for (const message of outdated) this.#reject(agent, message, OUTDATED)
    let mixed: UserMessage[] = []
    if (owner.manual || owner.active) {
      for (const message of takeOut((one) => isAutomatic(one) !== owner.active)) agent.followup(message)
    } else if (!messages.every(isAutomatic)) {
      mixed = takeOut(isAutomatic)
      for (const message of mixed) this.#reject(agent, message, MIXED)
    }
    // A turn under way has other work than what was taken out.
    const isFirst = !owner.manual && !owner.active
    if (isFirst && outdated.length + mixed.length && !messages.length) return { kind: 'reject' }

    const [first] = messages
    if (first) turn.owner = ownerBy(first)
    if (first && isAutomatic(first)) this.leaseOf(agent)
    return next()
  }

  #turnOf(session: Session): Turn {
    const turn = this.#turns.get(session) ?? {}
    this.#turns.set(session, turn)
    return turn
  }

  #isPermitted(message: UserMessage): boolean {
    if (!isAutomatic(message)) return true
    try {
      this.#gate.capture(stampOf(message) ?? '').check()
      return true
    } catch {
      return false
    }
  }

  #reject(agent: Agent, { id: messageId }: UserMessage, reason: string): void {
    this.#ctx.emit('desktop/automation-rejected', { agent, messageId, reason })
  }
}
