/** A package of plugins that a profile can list. */
export interface BundleEntry {
  name: string
  version?: string
  description?: string
  /** Comes with the application. */
  official: boolean
  /** The user added it to this profile. */
  installed: boolean
  removable: boolean
  enabled: boolean
}

/** What a bundle says about itself, as Markdown. */
export type BundleDetail = { status: 'none' } | { status: 'ready'; text: string }

export interface PluginRow {
  id: string
  moduleName: string
  /** The id by which the row can be switched; rows without one are read-only. */
  patchId?: string
  readOnlyReason?: string
  enabled: boolean
}

/** What became of a change. Bundles and packages take part from the next start on, rows at once. */
export interface PluginChange {
  changed: boolean
  application: 'applied' | 'restart' | 'failed'
  stage: 'install' | 'enable' | 'remove'
  /** The bundle or row. */
  target: string
  /** The state that was asked for. */
  enabled?: boolean
  error?: { code: string; diagnostic?: string }
}
