import type { Context } from '@kestrove-ai/ravlin'

/** One namespace: the settings of one plugin row. */
export interface SettingsRow {
  ns: string
  /** The effective values. */
  value: Record<string, unknown>
}

export class SettingsService {
  readonly documentPath: string
  private readonly ctx: Context

  constructor(ctx: Context, documentPath: string) {
    this.ctx = ctx
    this.documentPath = documentPath
  }

  describe(): SettingsRow[] {
    return this.ctx.loader.entries.map(({ id, options }) => ({
      ns: id,
      value: { ...(options.config as Record<string, unknown> | undefined) },
    }))
  }

  /** Merges `patch` into the settings of `ns`. */
  async update(ns: string, patch: Record<string, unknown>): Promise<void> {
    const entry = this.ctx.loader.entries.find((other) => other.id === ns)
    await this.ctx.loader.update(ns, { config: { ...(entry?.options.config as object), ...patch } })
    this.ctx.emit('settings/document-updated', ns)
  }
}
