import type {} from '@kestrove-ai/kvr-agent'
import type { Context } from '@kestrove-ai/ravlin'

/** The service `sessionController`. */
export class SessionController {
  private readonly ctx: Context
  private readonly deleting = new Set<string>()

  constructor(ctx: Context) {
    this.ctx = ctx
  }

  /**
   * Closes the session and runs `remove` while nobody can open it. Refuses a session that works, that
   * is being deleted already, or that another process has open. `_owner` names who may hold the session
   * besides its user; here nobody can.
   */
  async deleteSession(id: string, remove: () => Promise<void>, _owner?: unknown): Promise<void> {
    if (this.deleting.has(id)) throw new Error('会话正在删除，请稍后重试。')
    if (this.ctx.get('agents')?.get(id)?.status === 'running') {
      throw new Error('会话被其他任务占用，请结束该任务后重试。')
    }
    this.deleting.add(id)
    try {
      await this.ctx.sessions.close(id)
      const release = await this.ctx.sessionPersistence.claim(id)
      try {
        await remove()
      } finally {
        release()
      }
    } finally {
      this.deleting.delete(id)
      this.ctx.emit('sessions/changed')
    }
  }
}
