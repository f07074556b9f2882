import { RemoteError } from '@kestrove-ai/kvr-api-remotes'
import type { Context, Fiber, Live } from '@kestrove-ai/ravlin'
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
  readonly #ctx: Context
  readonly #current: Live<string | undefined>
  readonly #presets = new Map<string, AgentPreset>()
  readonly #mounted = new WeakMap<Fiber, Map<string, Promise<void>>>()

  constructor(ctx: Context, current: Live<string | undefined>) {
    this.#ctx = ctx
    this.#current = current
  }

  register(preset: AgentPreset): () => void {
    if (this.#presets.has(preset.id)) throw new Error(`there are two agent presets ${JSON.stringify(preset.id)}`)
    this.#presets.set(preset.id, preset)
    return () => this.#presets.delete(preset.id)
  }

  /** The preset of new conversations that name none, if there is one. */
  resolve(): AgentPreset | undefined {
    return this.#presets.get(this.#current.get() ?? '')
  }

  /** Starts a preset's plugins in an agent's context, with which they end: all of them or none, and never twice. */
  mount(agent: Context, id: string): Promise<void> {
    const mounted = this.#mounted.get(agent.fiber) ?? new Map<string, Promise<void>>()
    this.#mounted.set(agent.fiber, mounted)
    const mounting = mounted.get(id) ?? this.#load(agent, id)
    mounted.set(id, mounting)
    return mounting
  }

  async #load(agent: Context, id: string): Promise<void> {
    const preset = this.#presets.get(id)
    if (!preset) throw new RemoteError('agent-preset/not-found', `There is no agent preset ${JSON.stringify(id)}.`)
    try {
      await this.#ctx.loader.loadInto(agent, preset.plugins)
    } catch (error) {
      const reason = error instanceof Error ? error.message : error
      throw new RemoteError('agent-preset/invalid', `The agent preset ${JSON.stringify(id)} cannot be used: ${reason}`)
    }
  }
}
