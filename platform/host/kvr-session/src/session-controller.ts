import type {} from '@kestrove-ai/kvr-agent'
import type {} from '@kestrove-ai/kvr-workspace'
import type { Context } from '@kestrove-ai/ravlin'

/** The service `sessionController`. */
export class SessionController {
  readonly #ctx: Context
  readonly #deleting = new Set<string>()

  constructor(ctx: Context) {
    this.#ctx = ctx
  }

  /**
   * Stops the session's agent and runs `remove` while nobody can open it; the sessions that it started go
   * too. Refuses one that is being deleted already, that another process has open, or whose work another
   * conversation waits for. `_owner` names who may hold the session besides its user; here nobody can.
   */
  async deleteSession(id: string, remove: () => Promise<void>, _owner?: unknown): Promise<void> {
    const { sessions, sessionPersistence } = this.#ctx
    if (this.#deleting.has(id)) throw new Error('会话正在删除，请稍后重试。')
    if (this.#isAwaited(id)) throw new Error('会话被其他任务占用，请结束该任务后重试。')
    this.#deleting.add(id)
    try {
      await sessions.without(id, remove)
      for (const child of await this.#childrenOf(id)) {
        await this.deleteSession(child, async () => {
          // Once its log is gone, nobody who finishes an interrupted deletion finds the way to the rest.
          await this.#ctx.get('workspaceRegistry')?.forgetSession(child)
          await sessionPersistence.deleteSession(child)
          this.#ctx.emit('api-session/removed', child)
        })
      }
    } finally {
      this.#deleting.delete(id)
      this.#ctx.emit('sessions/changed', id)
    }
  }

  #isAwaited(id: string): boolean {
    const agents = this.#ctx.get('agents')
    const agent = agents?.get(id)
    const parent = agent?.session.header.parentSession
    return agent?.status === 'running' && parent !== undefined && agents?.get(parent) !== undefined
  }

  async #childrenOf(id: string): Promise<string[]> {
    const all = await this.#ctx.sessions.list()
    return all.filter(({ header }) => header.parentSession === id).map(({ header }) => header.id)
  }
}
