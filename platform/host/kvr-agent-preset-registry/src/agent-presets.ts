import { createRequire } from 'node:module'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { RemoteError } from '@kestrove-ai/kvr-api-remotes'
import type {} from '@kestrove-ai/kvr-app-boot'
import type { Context, Fiber, Plugin } from '@kestrove-ai/ravlin'
import type { LoaderRow } from '@kestrove-ai/ravlin-plugin-loader'
import { evaluate, isJsExpr } from '@kestrove-ai/ravlin-plugin-loader'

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
    const started: Fiber[] = []
    try {
      for (const row of enabledRows(preset.plugins)) {
        const plugin = await this.import(row.name!)
        started.push(agent.load(plugin, this.ctx.loader.values({ id, options: row, disabled: false })))
        await started.at(-1)!.await()
      }
    } catch (error) {
      for (const fiber of started.reverse()) await fiber.dispose()
      throw new RemoteError('agent-preset/invalid', `agent preset ${JSON.stringify(id)} does not load: ${error}`)
    }
  }

  /** Packages are those of the profile. */
  private async import(name: string): Promise<Plugin> {
    const profile = createRequire(path.join(this.ctx.profileContext.dir, 'package.json'))
    const module = await import(URL.canParse(name) ? name : pathToFileURL(profile.resolve(name)).href)
    return 'apply' in module ? module : module.default
  }
}

function enabledRows(rows: readonly LoaderRow[]): LoaderRow[] {
  return rows
    .filter(({ disabled }) => !(isJsExpr(disabled) ? evaluate(disabled.__jsExpr, { process }) : disabled))
    .flatMap((row) => (row.group ? enabledRows(row.config as LoaderRow[]) : [row]))
}
