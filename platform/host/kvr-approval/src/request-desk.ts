import { randomUUID } from 'node:crypto'
import type { Agent } from '@kestrove-ai/kvr-agent'
import type {} from '@kestrove-ai/kvr-connection'
import type { ApprovalDecision, UserAnswer, UserRequest, UserRequests } from '@kestrove-ai/kvr-session'
import type { Context } from '@kestrove-ai/ravlin'
import { covers } from './allowances.ts'

type NewRequest = UserRequest extends infer R ? (R extends UserRequest ? Omit<R, 'id'> : never) : never

interface OpenRequest {
  sessionId: string
  request: UserRequest
  resolve(answer: UserAnswer): void
}

/** The service `userRequests`: holds what turns wait for until a page answers or the turn ends. */
export class RequestDesk implements UserRequests {
  readonly #ctx: Context
  readonly #open = new Map<string, OpenRequest>()
  readonly #elsewhere = new Set<{ agent: Agent; sessionId: string; kind: UserRequest['kind'] }>()

  constructor(ctx: Context) {
    this.#ctx = ctx
  }

  pending(sessionId: string): UserRequest[] {
    return [...this.#open.values()].filter((entry) => entry.sessionId === sessionId).map(({ request }) => request)
  }

  waitsFor(sessionId: string): UserRequest['kind'] | undefined {
    const elsewhere = [...this.#elsewhere].find((one) => one.sessionId === sessionId && one.agent.status === 'running')
    return (this.pending(sessionId)[0] ?? elsewhere)?.kind
  }

  waitElsewhere(agent: Agent | undefined, kind: UserRequest['kind'], answer: Promise<unknown>): void {
    if (!agent) return
    const sessionId = conversationOf(this.#ctx, agent)
    const waiting = { agent, sessionId, kind }
    const tell = () => this.#ctx.emit('user-requests/changed', { sessionId })
    const end = () => {
      this.#elsewhere.delete(waiting)
      tell()
    }
    this.#elsewhere.add(waiting)
    tell()
    answer.then(end, end)
  }

  answer(sessionId: string, requestId: string, answer: UserAnswer): void {
    const entry = this.#open.get(requestId)
    if (entry?.sessionId !== sessionId || entry.request.kind !== answer.kind) return
    entry.resolve(answer)
    if (answer.kind !== 'approval') return
    // What waits beside it was asked before the user said so.
    for (const other of this.#open.values()) {
      if (other.sessionId === sessionId && isAnswered(other.request, entry.request, answer.decision))
        other.resolve(answer)
    }
  }

  /**
   * Shows a request in the conversation that the user sees. It may wait there for days, as the turn
   * does; but a host that no page can ever reach must not wait for an answer at all.
   */
  async ask(agent: Agent | undefined, signal: AbortSignal, request: NewRequest): Promise<UserAnswer> {
    signal.throwIfAborted()
    if (!agent || !this.#ctx.has('remotes'))
      throw new Error('This needs an answer of the user, and nobody can be asked here.')
    const id = randomUUID()
    const sessionId = conversationOf(this.#ctx, agent)
    const answered = Promise.withResolvers<UserAnswer>()
    const giveUp = () => answered.reject(signal.reason)
    signal.addEventListener('abort', giveUp)
    this.#open.set(id, { sessionId, request: { id, ...request }, resolve: answered.resolve })
    this.#ctx.emit('user-requests/changed', { sessionId })
    try {
      return await answered.promise
    } finally {
      signal.removeEventListener('abort', giveUp)
      this.#open.delete(id)
      this.#ctx.emit('user-requests/changed', { sessionId })
    }
  }
}

/** The conversation that the user sees: a subagent works in that of its parent. */
export function conversationOf(ctx: Context, { session }: Pick<Agent, 'session'>): string {
  let { header } = session
  while (header.origin === 'subagent' && header.parentSession) {
    const parent = ctx.get('agents')?.get(header.parentSession)
    if (!parent) return header.parentSession
    header = parent.session.header
  }
  return header.id
}

/** Whether what the user has decided about one request says enough about the other. */
function isAnswered(other: UserRequest, decided: UserRequest, decision: ApprovalDecision): boolean {
  if (other.kind !== 'approval' || decided.kind !== 'approval' || decision === 'rejected') return false
  if (decision !== 'allowed-for-conversation' || !other.covers || !decided.covers) return false
  return covers(decided.covers, other.covers)
}
