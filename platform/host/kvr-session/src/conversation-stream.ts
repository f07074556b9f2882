import type { Agent } from '@kestrove-ai/kvr-agent'
import type { Context } from '@kestrove-ai/ravlin'
import type { ConversationStatus, ConversationUpdate } from './contract.ts'

/** Pages hear of a growing answer at most this often; what they hear is always whole. */
const PAUSE_MS = 40

type Send = (update: ConversationUpdate) => void

/** Sends each page the conversations that it has open. */
export class ConversationStream {
  private readonly ctx: Context
  private readonly pages = new Map<string, Set<Send>>()
  /** The parts of the answers under way that the pages have not seen yet. */
  private readonly changedParts = new Map<Agent, Set<number>>()
  private timer: NodeJS.Timeout | undefined

  constructor(ctx: Context) {
    this.ctx = ctx
    ctx.on('session/event', (session, event) => this.tell(session.id, { type: 'event', event }))
    ctx.on('agent/status', ({ agent }) => this.tellStatus(agent.id))
    ctx.on('agent/delayed', ({ agent }) => this.tellStatus(agent.id))
    ctx.on('agent/inbox/changed', ({ agent }) => this.tellStatus(agent.id), { global: true })
    ctx.on('user-requests/changed', ({ sessionId }) => this.tellStatus(sessionId))
    ctx.on('session/unsaved', ({ id }) => this.tellStatus(id))
    ctx.on('agent/partial', ({ agent, parts }) => this.partial(agent, parts))
    ctx.effect(() => () => clearTimeout(this.timer))
  }

  watch(send: Send, id: string): () => void {
    let watched = true
    this.ctx.agents.open(id).then(
      (agent) => {
        if (!watched) return
        const { header, events } = agent.session
        send({ type: 'snapshot', header, events: [...events], partial: agent.partial, ...this.statusOf(agent) })
        this.pages.set(id, (this.pages.get(id) ?? new Set()).add(send))
      },
      (error) => send({ type: 'unavailable', message: error.message }),
    )
    return () => {
      watched = false
      const pages = this.pages.get(id)
      pages?.delete(send)
      if (!pages?.size) this.pages.delete(id)
    }
  }

  private tell(id: string, update: ConversationUpdate): void {
    for (const send of this.pages.get(id) ?? []) send(update)
  }

  private tellStatus(id: string): void {
    const agent = this.pages.has(id) && this.ctx.agents.get(id)
    if (agent) this.tell(id, { type: 'status', ...this.statusOf(agent) })
  }

  private statusOf({ id, status, inbox, session, delay }: Agent): ConversationStatus {
    return {
      running: status === 'running',
      queued: [...inbox.nextStep, ...inbox.nextTurn],
      requests: this.ctx.get('userRequests')?.pending(id) ?? [],
      delay,
      unsaved: session.unsaved,
    }
  }

  private partial(agent: Agent, parts: number[]): void {
    if (!this.pages.has(agent.id)) return
    const changed = this.changedParts.get(agent) ?? new Set()
    for (const part of parts) changed.add(part)
    this.changedParts.set(agent, changed)
    this.timer ??= setTimeout(() => this.tellPartials(), PAUSE_MS)
  }

  private tellPartials(): void {
    this.timer = undefined
    for (const [agent, changed] of this.changedParts) {
      // An answer that has ended meanwhile came as an event.
      if (!agent.partial) continue
      const { id, provider, model, content } = agent.partial
      const parts = [...changed].filter((index) => content[index]).map((index) => ({ index, part: content[index]! }))
      this.tell(agent.id, { type: 'partial', message: { id, provider, model }, parts })
    }
    this.changedParts.clear()
  }
}
