import { RemoteError } from '@kestrove-ai/kvr-api-remotes'
import type { Context } from '@kestrove-ai/ravlin'
import type { LoaderRow } from '@kestrove-ai/ravlin-plugin-loader'

/** A kind of agent: plugins that run in the agent's own context. */
export interface AgentPreset {
  id: string
  name?: string
  description?: string
  order?: number
  plugins: LoaderRow[]
}

/** The service `agentPresets`. */
export class AgentPresets {
  private readonly ctx: Context
  private readonly presets = new Map<string, AgentPreset>()

  constructor(ctx: Context) {
    this.ctx = ctx
  }

  register(preset: AgentPreset): () => void {
    if (this.presets.has(preset.id)) throw new Error(`there are two agent presets ${JSON.stringify(preset.id)}`)
    this.presets.set(preset.id, preset)
    return () => this.presets.delete(preset.id)
  }

  /** Starts a preset's plugins in an agent's context, with which they end: all of them or none. */
  async mount(agent: Context, id: string): Promise<void> {
    const preset = this.presets.get(id)
    if (!preset) throw new RemoteError('agent-preset/not-found', `there is no agent preset ${JSON.stringify(id)}`)
    try {
      await this.ctx.loader.loadInto(agent, preset.plugins)
    } catch (error) {
      const reason = error instanceof Error ? error.message : error
      throw new RemoteError('agent-preset/invalid', `agent preset ${JSON.stringify(id)}: ${reason}`)
    }
  }
}
