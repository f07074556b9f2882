import type { Agent } from '@kestrove-ai/kvr-agent'
import type { JobEvent } from '@kestrove-ai/kvr-jobs'
import { activityOf } from '@kestrove-ai/kvr-workspace'
import type { Context } from '@kestrove-ai/ravlin'
import { AnswerGrowth } from './answer-growth.ts'
import type { ConversationStatus, ConversationUpdate } from './contract.ts'
import { shortened } from './tool-outputs.ts'

/** Pages hear of a growing answer at most this often. */
const PAUSE_MS = 40

type Send = (update: ConversationUpdate) => void

/** Sends each page the conversations that it has open. */
export class ConversationStream {
  readonly #ctx: Context
  readonly #pages = new Map<string, Set<Send>>()
  /** What pages know of the answers under way. */
  readonly #growth = new Map<string, AnswerGrowth>()
  readonly #growing = new Set<Agent>()
  #timer: NodeJS.Timeout | undefined

  constructor(ctx: Context) {
    this.#ctx = ctx
    ctx.on('session/event', (session, event) => this.#tell(session.id, { type: 'event', event: shortened(event) }))
    ctx.on('agent/status', ({ agent }) => {
      this.#tellStatus(agent.id)
      // A subagent works for the conversation of its parent.
      if (agent.session.header.parentSession) this.#tellStatus(agent.session.header.parentSession)
    })
    ctx.inject(['jobs'], (scope) => {
      const tell = ({ job }: JobEvent) => {
        this.#tellStatus(job.owner)
        if (job.parent) this.#tellStatus(job.parent)
      }
      scope.effect(() => scope.jobs.events.subscribe({}, tell), 'conversations: jobs')
    })
    ctx.on('agent/delayed', ({ agent }) => this.#tellStatus(agent.id))
    ctx.on('agent/inbox/changed', ({ agent }) => this.#tellStatus(agent.id), { global: true })
    ctx.on('user-requests/changed', ({ sessionId }) => this.#tellStatus(sessionId))
    ctx.on('session/unsaved', ({ id }) => this.#tellStatus(id))
    ctx.on('agent/partial', ({ agent }) => this.#partial(agent))
    ctx.on('session/in-use', ({ id }) => this.#pages.has(id) || undefined)
    ctx.effect(() => () => clearTimeout(this.#timer))
  }

  watch(send: Send, id: string): () => void {
    let watched = true
    this.#ctx.agents
      .open(id)
      .then((agent) => {
        if (!watched) return
        const { header, events } = agent.session
        // From here on this page hears the same as the others.
        this.#tellPartial(agent)
        send({
          type: 'snapshot',
          header,
          events: events.map(shortened),
          partial: agent.partial,
          ...this.#statusOf(agent),
        })
        this.#pages.set(id, (this.#pages.get(id) ?? new Set()).add(send))
        this.#ctx.emit('conversation/opened', id)
      })
      // Also when it is too long to be sent.
      .catch((error) => send({ type: 'unavailable', message: error.message }))
    return () => {
      watched = false
      const pages = this.#pages.get(id)
      pages?.delete(send)
      if (pages?.size) return
      this.#pages.delete(id)
      this.#growth.delete(id)
    }
  }

  #tell(id: string, update: ConversationUpdate): void {
    for (const send of this.#pages.get(id) ?? []) send(update)
  }

  #tellStatus(id: string): void {
    const agent = this.#pages.has(id) && this.#ctx.agents.get(id)
    if (agent) this.#tell(id, { type: 'status', ...this.#statusOf(agent) })
  }

  #statusOf({ id, status, inbox, session, delay }: Agent): ConversationStatus {
    return {
      running: status === 'running',
      working: activityOf(this.#ctx, id).some(({ kind }) => kind !== 'turn') || undefined,
      queued: [...inbox.nextStep, ...inbox.nextTurn],
      requests: this.#ctx.get('userRequests')?.pending(id) ?? [],
      delay,
      unsaved: session.unsaved,
    }
  }

  #partial(agent: Agent): void {
    if (!this.#pages.has(agent.id)) return
    this.#growing.add(agent)
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined
      for (const one of this.#growing) this.#tellPartial(one)
      this.#growing.clear()
    }, PAUSE_MS)
  }

  #tellPartial(agent: Agent): void {
    // An answer that has ended meanwhile came as an event.
    if (!agent.partial) return
    const growth = this.#growth.get(agent.id) ?? new AnswerGrowth()
    this.#growth.set(agent.id, growth)
    const parts = growth.take(agent.partial)
    const { id, provider, model } = agent.partial
    if (parts.length) this.#tell(agent.id, { type: 'partial', message: { id, provider, model }, parts })
  }
}
