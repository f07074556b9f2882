import type { SessionReference } from '@kestrove-ai/kvr-api-remotes/client'
import type { PageContext } from '@kestrove-ai/kvr-client'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'

/** Decides which conversation the main view shows: the one that it retains. */
export class MainView {
  private readonly ctx: PageContext
  private readonly failed: (error: Error) => void
  private readonly last = createSnapshotStore<{ sessionId?: string }>({}, { persist: 'kvr.sessions.current' })
  private shown: string | undefined
  private reference: SessionReference | undefined
  private replacing = false

  constructor(ctx: PageContext, failed: (error: Error) => void) {
    this.ctx = ctx
    this.failed = failed
  }

  openSession(sessionId: string): void {
    this.show(sessionId)
    this.ctx.layout.selectPanel(null)
    // Where it was on the page already, nothing else brings the user back to writing.
    document.querySelector<HTMLElement>('[data-composer-card] textarea')?.focus()
  }

  /** A new conversation in the given workspace, else in that of the present one. */
  async startSession(workspaceId = this.row(this.shown)?.workspaceId): Promise<void> {
    const navigation = this.ctx.layout.beginNavigation()
    try {
      const sessionId = await this.create(workspaceId)
      if (!navigation.aborted) this.openSession(sessionId)
    } catch (error) {
      if (!navigation.aborted) this.failed(error as Error)
    }
  }

  /** Never leaves the view empty: after a reload the last conversation returns, after its end a new one begins. */
  follow(): () => void {
    const sessions = this.ctx.sessions.list
    const workspaces = this.ctx.workspaces.list
    const check = () => {
      if (sessions.getSnapshot().phase !== 'ready' || workspaces.getSnapshot().phase !== 'ready') return
      const sessionId = this.shown ?? this.last.getSnapshot().sessionId
      if (!this.row(sessionId)) void this.replace(workspaces.getSnapshot().items[0]?.workspaceId)
      else if (!this.shown) this.show(sessionId!)
    }
    check()
    const releases = [sessions.subscribe(check), workspaces.subscribe(check)]
    return () => {
      for (const release of releases) release()
      this.reference?.release()
    }
  }

  private async replace(workspaceId: string | undefined): Promise<void> {
    if (this.replacing) return
    this.replacing = true
    const before = this.shown
    try {
      const sessionId = await this.create(workspaceId)
      // Somebody may have chosen a conversation in the meantime.
      if (this.shown === before) this.show(sessionId)
    } catch (error) {
      this.failed(error as Error)
    } finally {
      this.replacing = false
    }
  }

  private async create(workspaceId: string | undefined): Promise<string> {
    const { list, create } = this.ctx.sessions
    const { ids, byId } = list.getSnapshot()
    const blank = ids.find((id) => byId[id]?.blank && byId[id].workspaceId === workspaceId)
    const sessionId = await create({ workspaceId, sessionId: blank })
    // The list tells of it a moment later, and whoever looks for the current conversation looks there.
    await new Promise<void>((resolve) => {
      const check = () => {
        if (!this.row(sessionId)) return
        off()
        resolve()
      }
      const off = list.subscribe(check)
      check()
    })
    return sessionId
  }

  private show(sessionId: string): void {
    const before = this.reference
    // Known first: retaining changes the list, which asks at once what is shown.
    this.shown = sessionId
    this.reference = this.ctx.sessions.retain(sessionId, { source: 'mainView' })
    this.last.set({ sessionId })
    before?.release()
  }

  private row(sessionId: string | undefined) {
    return sessionId === undefined ? undefined : this.ctx.sessions.list.getSnapshot().byId[sessionId]
  }
}
