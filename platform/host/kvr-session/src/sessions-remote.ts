import type { Agent } from '@kestrove-ai/kvr-agent'
import { IMAGE_LIMITS, RemoteError } from '@kestrove-ai/kvr-api-remotes'
import type {} from '@kestrove-ai/kvr-attachments'
import type {} from '@kestrove-ai/kvr-connection'
import { createUserMessage } from '@kestrove-ai/kvr-llm'
import type {} from '@kestrove-ai/kvr-workspace'
import type { Context } from '@kestrove-ai/ravlin'
import type { ContentPart, ConversationUpdate, SessionSummary } from './contract.ts'
import { forkSession } from './fork-session.ts'

/** The page hears of changes at most this often; what it hears is always whole. */
const PAUSE_MS = 40

type Send<T> = (data: T) => void
type Create = { workspaceId?: string; sessionId?: string; agentPreset?: string }
type Prompt = { text: string; attachmentIds?: string[] }

/** The remote `sessions`. */
export function offerSessions(ctx: Context): void {
  const { sessions, agents, remotes } = ctx
  const list = new SessionListStream(ctx)
  const conversations = new ConversationStream(ctx)
  ctx.effect(() =>
    remotes.register(
      'sessions',
      {
        create: (_call, input: Create) => createSession(ctx, input),
        rename: async (_call, id: string, title: string) => ctx.sessionTitle.rename(await sessions.open(id), title),
        prompt: async (_call, id: string, input: Prompt) => {
          const message = createUserMessage({ content: await contentOf(ctx, input), source: { kind: 'user' } })
          const agent = await agents.open(id)
          agent.followup(message)
          // Once the page lets go of the text, it must be safe here.
          await sessions.flush(agent.session)
          return { messageId: message.id }
        },
        stop: (_call, id: string) => agents.get(id)?.cancel({ kind: 'user' }),
        fork: async (_call, input: { sessionId: string; increaseTitle?: boolean }) =>
          (await forkSession(ctx, input)).id,
        search: ({ signal }, query: string) => ctx.sessionQuery.search(query, { signal }),
      },
      {
        list: (send) => list.watch(send),
        conversation: (send, id: string) => conversations.watch(send, id),
      },
    ),
  )
}

async function contentOf({ attachments }: Context, { text, attachmentIds = [] }: Prompt): Promise<ContentPart[]> {
  const images = await Promise.all(attachmentIds.map((id) => attachments.find(id)))
  const content = images.map((attachment): ContentPart => {
    if (!attachment)
      throw new RemoteError('session/attachments', 'An image is no longer there. Please attach it again.')
    return { type: 'image', attachment }
  })
  const bytes = images.reduce((sum, image) => sum + image!.bytes, 0)
  if (images.length > IMAGE_LIMITS.maxImagesPerMessage || bytes > IMAGE_LIMITS.maxMessageImageBytes) {
    throw new RemoteError('session/attachments', 'These are too many images for one message.')
  }
  if (text.trim()) content.push({ type: 'text', text })
  if (!content.length) throw new RemoteError('session/empty-message', 'The message is empty.')
  return content
}

/** Answers the blank session that the page names, when it can be used as it is. */
async function createSession(ctx: Context, { workspaceId, sessionId, agentPreset }: Create): Promise<string> {
  const workspace = workspaceId ? ctx.workspaceRegistry.list().find(({ id }) => id === workspaceId) : undefined
  if (workspaceId && !workspace) throw new RemoteError('workspace/not-found', 'This workspace no longer exists.')
  const named = (await ctx.sessions.list()).find(({ header }) => header.id === sessionId)
  const fits = named?.blank && named.header.cwd === workspace?.path
  if (fits && (!agentPreset || named.header.agentPreset === agentPreset)) {
    return (await ctx.agents.open(named.header.id)).id
  }
  const { id } = (await ctx.agents.create({ meta: { cwd: workspace?.path, agentPreset } })).agent
  await workspace?.attachSession(id)
  return id
}

class SessionListStream {
  private readonly ctx: Context
  private readonly pages = new Set<Send<SessionSummary[]>>()
  private timer: NodeJS.Timeout | undefined

  constructor(ctx: Context) {
    this.ctx = ctx
    for (const event of ['sessions/changed', 'agent/status', 'workspaces/changed']) ctx.on(event, () => this.changed())
    ctx.effect(() => () => clearTimeout(this.timer))
  }

  watch(send: Send<SessionSummary[]>): () => void {
    this.pages.add(send)
    void this.tell([send])
    return () => this.pages.delete(send)
  }

  private changed(): void {
    if (!this.pages.size) return
    this.timer ??= setTimeout(() => {
      this.timer = undefined
      void this.tell(this.pages)
    }, PAUSE_MS)
  }

  private async tell(pages: Iterable<Send<SessionSummary[]>>): Promise<void> {
    try {
      const rows = await this.rows()
      for (const send of pages) send(rows)
    } catch (error) {
      this.ctx.logger.error('the sessions could not be listed:', error)
    }
  }

  private async rows(): Promise<SessionSummary[]> {
    const { sessions, agents, workspaceRegistry } = this.ctx
    const workspaceOf = new Map(
      workspaceRegistry.list().flatMap(({ id, sessionIds }) => sessionIds.map((session) => [session, id])),
    )
    return (await sessions.list()).map(({ header, title, blank, updatedAt }) => ({
      id: header.id,
      title,
      displayTitle: title ?? 'New conversation',
      blank,
      cwd: header.cwd,
      workspaceId: workspaceOf.get(header.id),
      updatedAt,
      running: agents.get(header.id)?.status === 'running',
      origin: header.origin,
      parentSession: header.parentSession,
      projectionValues: { agentPreset: header.agentPreset },
    }))
  }
}

class ConversationStream {
  private readonly ctx: Context
  private readonly pages = new Map<string, Set<Send<ConversationUpdate>>>()
  /** The parts of the answers under way that the pages have not seen yet. */
  private readonly changedParts = new Map<Agent, Set<number>>()
  private timer: NodeJS.Timeout | undefined

  constructor(ctx: Context) {
    this.ctx = ctx
    const tellStatus = ({ agent }: { agent: Agent }) => this.tell(agent.id, { type: 'status', ...statusOf(agent) })
    ctx.on('session/event', (session, event) => this.tell(session.id, { type: 'event', event }))
    ctx.on('agent/status', tellStatus)
    ctx.on('agent/inbox/changed', tellStatus, { global: true })
    ctx.on('agent/partial', ({ agent, parts }) => this.partial(agent, parts))
    ctx.effect(() => () => clearTimeout(this.timer))
  }

  watch(send: Send<ConversationUpdate>, id: string): () => void {
    let watched = true
    this.ctx.agents.open(id).then(
      (agent) => {
        if (!watched) return
        const { header, events } = agent.session
        send({ type: 'snapshot', header, events: [...events], partial: agent.partial, ...statusOf(agent) })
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

function statusOf(agent: Agent) {
  return { running: agent.status === 'running', queued: [...agent.inbox.nextTurn] }
}
