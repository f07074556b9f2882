import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { loadOverlayPatches, saveOverride } from '@kestrove-ai/kvr-app-boot'
import type { Context } from '@kestrove-ai/ravlin'
import type { LoaderEntry } from '@kestrove-ai/ravlin-plugin-loader'

type Values = Record<string, unknown>

/** One namespace: the settings of one plugin row. */
export interface SettingsRow {
  ns: string
  /** The effective values, defaults included. */
  value: Values
  /** What the user has set. */
  user: Values
  /** Changes with every change of `user`. */
  revision: string
}

interface Change {
  ns: string
  change: Values | ((user: Values) => Values)
  revision: string | undefined
}

/**
 * The service `settings`: the configuration of the loaded rows, and the user's changes to it, which
 * are kept as overrides in the profile's own patch file.
 */
export class SettingsService {
  readonly documentPath: string
  readonly #ctx: Context
  /** By namespace, as the document was last read: people edit it while the host runs. */
  #user: Map<string, Values>
  #last: Promise<unknown> = Promise.resolve()

  constructor(ctx: Context, documentPath: string) {
    this.#ctx = ctx
    this.documentPath = documentPath
    this.#user = readUserValues(documentPath)
  }

  describe(): SettingsRow[] {
    return this.#ctx.loader.entries.map((entry) => {
      const user = this.#user.get(entry.id) ?? {}
      // Nothing vouches for the configuration of a row that is off.
      const value = entry.disabled ? { ...(entry.options.config as Values) } : this.#ctx.loader.values(entry)
      return { ns: entry.id, value, user: { ...user }, revision: revisionOf(user) }
    })
  }

  /**
   * Sets the given fields of a namespace, each one whole; null takes one back to the plugin's default,
   * and from the next start on to that of its bundle. When this settles, the change is stored and every
   * reader sees it. With a `revision` it fails if the user's values have changed since. A change of one entry in a list
   * is a function of what the user has set, as the file has it then: somebody else may have changed the others.
   */
  async update(ns: string, patch: Values | ((user: Values) => Values), revision?: string): Promise<void> {
    const change = typeof patch === 'function' ? patch : data(patch)
    const stored = this.#last.then(() => this.#store({ ns, change, revision }))
    this.#last = stored.catch(() => undefined)
    const { applied, undo } = await stored
    // Outside the queue: a plugin that loads anew may change settings itself, and wait for that.
    try {
      await applied
    } catch (error) {
      await undo()
      throw error
    }
    this.#ctx.emit('settings/document-updated', ns)
  }

  async #store({ ns, change, revision }: Change) {
    const entry = this.#entry(ns)
    this.#user = readUserValues(this.documentPath)
    const user = this.#user.get(ns) ?? {}
    if (revision !== undefined && revision !== revisionOf(user))
      throw new Error(`settings of ${JSON.stringify(ns)} have changed meanwhile`)
    const patch = typeof change === 'function' ? data(change(structuredClone(user))) : change
    const former = entry.options.config as Values | undefined
    const next = merge(former, patch)
    // The plugin checks the values before they reach the file, or the next start would fail on them.
    this.#ctx.loader.values(entry, next)
    await saveOverride('settings', this.documentPath, { id: ns, config: patch })
    this.#user.set(ns, merge(user, patch))
    return {
      applied: this.#ctx.loader.configure(entry, next),
      /** For values that pass the check but with which the plugin cannot run. */
      undo: async () => {
        const config = Object.fromEntries(Object.keys(patch).map((key) => [key, user[key]]))
        await saveOverride('settings', this.documentPath, { id: ns, config })
        this.#user.set(ns, user)
        await this.#ctx.loader.configure(entry, former)
      },
    }
  }

  #entry(ns: string): LoaderEntry {
    const entry = this.#ctx.loader.entries.find((other) => other.id === ns)
    if (!entry) throw new Error(`there are no settings of ${JSON.stringify(ns)}`)
    return entry
  }
}

/** Rows may hold expressions, which run as code; what comes in here is only ever data. */
function data(patch: Values): Values {
  if (JSON.stringify(patch).includes('"__jsExpr":')) throw new Error('settings hold no expressions')
  return structuredClone(patch)
}

function readUserValues(documentPath: string): Map<string, Values> {
  const user = new Map<string, Values>()
  for (const patch of existsSync(documentPath) ? loadOverlayPatches('settings', documentPath) : [])
    if (!('insert' in patch)) user.set(patch.id, { ...user.get(patch.id), ...patch.config })
  return user
}

function merge(values: Values | undefined, patch: Values): Values {
  return Object.fromEntries(
    Object.entries({ ...values, ...patch }).filter(([, value]) => value !== undefined && value !== null),
  )
}

function revisionOf(user: Values): string {
  return createHash('sha256').update(JSON.stringify(user)).digest('hex')
}
