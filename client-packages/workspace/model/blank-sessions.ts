import type { Sessions, Workspaces } from '@kestrove-ai/kvr-api-remotes/client'
import { refusalOf } from './host-errors.ts'
import type { WorkspaceListItem } from './session-model.ts'
import type {} from './workspace-folders-contract.ts'

export interface Preset {
  /** The kind of agent that answers; the host's own choice without one. */
  agentPreset?: string
}

/** Conversations without a message. A workspace needs one of them at a time. */
export class BlankSessions {
  readonly #sessions: Sessions
  readonly #workspaces: Workspaces
  readonly #connecting = new Map<string, Preset & { attempt: Promise<string> }>()

  constructor(sessions: Sessions, workspaces: Workspaces) {
    this.#sessions = sessions
    this.#workspaces = workspaces
  }

  /** Answers the one that is there, else a new one. A caller who asks while it is being made gets the same. */
  async connect(workspaceId: string, { agentPreset }: Preset): Promise<string> {
    const workspace = this.#workspaces.list.getSnapshot().items.find((item) => item.workspaceId === workspaceId)
    if (!workspace) throw new Error(`uiWorkspace.connectWorkspace: unknown workspace ${workspaceId}`)
    const known = this.#connecting.get(workspaceId)
    if (known && known.agentPreset === agentPreset) return known.attempt

    const attempt = this.#create(workspaceId, this.#reusable(workspace, agentPreset), agentPreset)
    const entry = { agentPreset, attempt }
    this.#connecting.set(workspaceId, entry)
    try {
      return await attempt
    } finally {
      if (this.#connecting.get(workspaceId) === entry) this.#connecting.delete(workspaceId)
    }
  }

  /** Takes up the one of an earlier time, with the preset that it was made for if there still is such a thing. */
  async restore(workspaceId: string, blankId: string): Promise<string> {
    const { agentPreset } = await this.#sessions.refreshProjections(blankId)
    if (typeof agentPreset !== 'string') return this.#create(workspaceId, blankId)
    try {
      return await this.#create(workspaceId, blankId, agentPreset)
    } catch (error) {
      const code = refusalOf(error, 'SessionCreateError')?.code
      if (code !== 'agent-preset/not-found' && code !== 'agent-preset/invalid') throw error
      return this.#create(workspaceId, blankId)
    }
  }

  #reusable({ path, sessionIds }: WorkspaceListItem, agentPreset?: string): string | undefined {
    const { ids, byId } = this.#sessions.list.getSnapshot()
    const { archivedSessionIds } = this.#workspaces.list.getSnapshot()
    return ids.find((id) => {
      const summary = byId[id]
      if (!summary?.blank || summary.cwd !== path || !sessionIds.includes(id) || archivedSessionIds.includes(id))
        return false
      const recorded = summary.projectionValues.agentPreset
      return agentPreset === undefined || typeof recorded !== 'string' || recorded === agentPreset
    })
  }

  async #create(workspaceId: string, blankId?: string, agentPreset?: string): Promise<string> {
    await globalThis.__KVR_DESKTOP_WORKSPACE_AVAILABILITY__?.ensure(workspaceId)
    const sessionId = await this.#sessions.create({
      workspaceId,
      ...(blankId !== undefined && { sessionId: blankId }),
      ...(agentPreset !== undefined && { agentPreset }),
    })
    if (blankId !== undefined && sessionId !== blankId) {
      this.#sessions.refreshProjections(blankId).catch((error) => {
        console.warn('declined blank Session projection reload failed:', error)
      })
    }
    return sessionId
  }
}
