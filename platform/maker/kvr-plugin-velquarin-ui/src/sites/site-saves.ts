import type { SessionReference } from '@kestrove-ai/kvr-api-remotes/client'
import type { PageContext } from '@kestrove-ai/kvr-client'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import type {} from '@kestrove-ai/kvr-client-ui-workspace/client'
import { oneByOne } from './one-by-one.ts'
import { tellElsewhere } from './save-notice.tsx'
import { isDone, isUnderWay, type MergeTask, type SaveTask, type SiteSave } from './save-state.ts'
import { conversationAbout } from './site-conversation.ts'
import { askRepository } from './sites-api.ts'

/** What the user agrees to before an agent merges. */
export interface MergePlan {
  plan: string
  fingerprint: string
  token?: string
}

const STATUS = { merge: 'integration-status', save: 'save-status' } as const
const LOOK_MS = 700

/** Saves sites, each in a conversation about it. What is under way is followed to its end, whatever the user looks at. */
export class SiteSaves {
  /** By root. */
  readonly known = createSnapshotStore<Readonly<Record<string, SiteSave>>>({})
  readonly #ctx: PageContext
  readonly #remembered = new Set<string>()

  constructor(ctx: PageContext) {
    this.#ctx = ctx
  }

  /** Finds out how the last save of a site went, if that was before this page was loaded. */
  async remember(root: string): Promise<void> {
    if (this.#remembered.has(root)) return
    this.#remembered.add(root)
    const found = await oneByOne(() => Promise.all([look('merge', root), look('save', root)])).catch(() => [])
    const last = found.find((save) => save && isUnderWay(save)) ?? found.find((save) => save && !isDone(save))
    if (!last || this.known.getSnapshot()[root]) return
    this.#keep(root, last)
    if (isUnderWay(last)) await this.#follow(root)
  }

  /** Or follows what is under way already. */
  async start(root: string): Promise<void> {
    const known = this.known.getSnapshot()[root]
    if (known && isUnderWay(known)) return
    this.#keep(root, undefined)
    const found = await Promise.all([look('merge', root), look('save', root)])
    const running = found.find((save) => save && isUnderWay(save))
    await this.#begin(root, await conversationAbout(this.#ctx, root), async (sessionId) => {
      return (
        running ?? { kind: 'save', ...(await askRepository<{ task: SaveTask }>({ action: 'save', root, sessionId })) }
      )
    })
  }

  async stop(root: string, { kind, task }: SiteSave): Promise<void> {
    await askRepository({ action: kind === 'save' ? 'save-cancel' : 'integration-cancel', root, taskId: task.id })
  }

  async planMerge(root: string, { integration }: SaveTask): Promise<MergePlan> {
    type Answer = { plan: string; repo: { workState: { fingerprint: string } } }
    const token = integration?.token
    const { plan, repo } = await askRepository<Answer>({ action: 'integration-prepare', root, token })
    return { plan, token, fingerprint: repo.workState.fingerprint }
  }

  /** In the conversation of the save, which the user gets to see: the agent has to ask before it changes anything. */
  async merge(root: string, { integration }: SaveTask, { fingerprint, token }: MergePlan): Promise<void> {
    const conversation = integration?.sessionId ?? (await conversationAbout(this.#ctx, root))
    await this.#begin(root, conversation, async (sessionId) => {
      const wish = { action: 'integrate', root, sessionId, fingerprint, token }
      return { kind: 'merge', ...(await askRepository<{ task: MergeTask }>(wish)) }
    })
    this.show(conversation)
  }

  /** Lets an agent look into what went wrong. */
  async askForHelp(root: string, { kind, task }: SiteSave): Promise<void> {
    const sessionId = await conversationAbout(this.#ctx, root)
    const context = { operation: 'save', message: task.message }
    const wish = { root, sessionId, context, requestId: crypto.randomUUID() }
    const hadTooMuch = kind === 'save' && task.diagnosticAvailable
    const conversation = await this.#open(sessionId)
    try {
      await askRepository({
        ...wish,
        ...(hadTooMuch ? { action: 'diagnose-output-limit', operation: 'save' } : { action: 'repair' }),
      })
    } finally {
      conversation.release()
    }
    this.show(sessionId)
  }

  show(sessionId: string): void {
    this.#ctx.uiWorkspace.openSession(sessionId)
  }

  /** The host may close a conversation that nobody holds, and a save ends with it. */
  async #open(sessionId: string): Promise<SessionReference> {
    const conversation = this.#ctx.sessions.retain(sessionId, { source: 'site-save' })
    try {
      await conversation.ready
      return conversation
    } catch (error) {
      conversation.release()
      throw error
    }
  }

  async #begin(root: string, id: string, work: (sessionId: string) => Promise<SiteSave>): Promise<void> {
    const conversation = await this.#open(id)
    try {
      this.#keep(root, await work(id))
    } catch (error) {
      conversation.release()
      throw error
    }
    void this.#follow(root).finally(() => conversation.release())
  }

  async #follow(root: string): Promise<void> {
    for (;;) {
      const save = this.known.getSnapshot()[root]
      if (!save) return
      if (!isUnderWay(save)) return tellElsewhere(this.#ctx, root, save)
      await new Promise((resolve) => setTimeout(resolve, LOOK_MS))
      const next = await look(save.kind, root).catch(() => save)
      // The host tells nobody of it who is signed out. Whoever comes back hears how it has ended.
      if (!next) this.#remembered.delete(root)
      this.#keep(root, next)
    }
  }

  #keep(root: string, save: SiteSave | undefined): void {
    const { [root]: _former, ...others } = this.known.getSnapshot()
    this.known.set(save ? { ...others, [root]: save } : others)
  }
}

async function look(kind: SiteSave['kind'], root: string): Promise<SiteSave | undefined> {
  const { task } = await askRepository<{ task: SiteSave['task'] | null }>({ action: STATUS[kind], root })
  return task ? ({ kind, task } as SiteSave) : undefined
}
