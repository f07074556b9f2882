import { hash } from 'node:crypto'
import { existsSync } from 'node:fs'
import type { Sentence } from '@kestrove-ai/kvr-api-remotes'
import { loadOverlayPatches, saveOverride } from '@kestrove-ai/kvr-app-boot'
import type { Context } from '@kestrove-ai/ravlin'
import type { LoaderEntry, LoaderPatch } from '@kestrove-ai/ravlin-plugin-loader'
import { expressionsIn } from '@kestrove-ai/ravlin-plugin-loader'
import { WriteQueue } from 'durable-files'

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
  change: Values | ((user: Readonly<Values>) => Values)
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
  readonly #writes = new WriteQueue()

  constructor(ctx: Context, documentPath: string) {
    this.#ctx = ctx
    this.documentPath = documentPath
    this.#user = userValues(existsSync(documentPath) ? loadOverlayPatches('settings', documentPath) : [])
  }

  /** Each row is computed when somebody looks at it: most callers want one, and some hold long lists. */
  describe(): SettingsRow[] {
    const { loader } = this.#ctx
    return loader.entries.map((entry) => {
      const user = this.#user.get(entry.id) ?? {}
      return {
        ns: entry.id,
        get value() {
          // Nothing vouches for the configuration of a row that is off.
          return entry.disabled ? structuredClone({ ...(entry.options.config as Values) }) : loader.values(entry)
        },
        get user() {
          // What is known of the file must not change before the file does.
          return structuredClone(user)
        },
        get revision() {
          return revisionOf(user)
        },
      }
    })
  }

  /** The effective values of a namespace, but for what pages are not told of. */
  pageValues(ns: string): Values {
    const entry = this.#entry(ns)
    const hidden = (entry.plugin?.Config as { ofHost?: string[] } | undefined)?.ofHost ?? []
    const shown = (values: Values) =>
      Object.fromEntries(Object.entries(values).filter(([key]) => !hidden.includes(key)))
    const config = shown({ ...(entry.options.config as Values) })
    return entry.disabled ? config : shown(this.#ctx.loader.values(entry, config))
  }

  /**
   * Sets the given fields of a namespace, each one whole; null takes one back to the plugin's default,
   * and from the next start on to that of its bundle. When this settles, the change is stored and every
   * reader sees it. With a `revision` it fails if the user's values have changed since. A change of one entry in a list
   * is a function of what the user has set, as the file has it then: somebody else may have changed the others.
   */
  async update(ns: string, patch: Values | ((user: Readonly<Values>) => Values), revision?: string): Promise<void> {
    const change = typeof patch === 'function' ? patch : checked(structuredClone(patch))
    const { applied, undo } = await this.#writes.run(() => this.#store({ ns, change, revision }))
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
    const former = entry.options.config as Values | undefined
    let user: Values = {}
    let patch: Values = {}
    let apply = async () => {}
    const patches = await saveOverride('settings', this.documentPath, {
      id: ns,
      // Under the file's lock, so that two applications on one home take back nothing of each other.
      config: (present) => {
        user = present
        // Whoever is refused needs to see why, and the revision of what is there now.
        this.#user.set(ns, user)
        if (revision !== undefined && revision !== revisionOf(user))
          throw new Error('The settings have changed meanwhile. Please try again.' satisfies Sentence)
        patch = typeof change === 'function' ? checked(change(user), user) : change
        // The plugin checks the values before they reach the file, or the next start would fail on them.
        apply = this.#ctx.loader.prepare(entry, merge(former, patch))
        return patch
      },
    })
    this.#user = userValues(patches)
    return {
      applied: apply(),
      /** For values that pass the check but with which the plugin cannot run. */
      undo: async () => {
        const config = Object.fromEntries(Object.keys(patch).map((key) => [key, user[key]]))
        await saveOverride('settings', this.documentPath, { id: ns, config })
        this.#user.set(ns, user)
        await this.#ctx.loader.prepare(entry, former)()
      },
    }
  }

  #entry(ns: string): LoaderEntry {
    const entry = this.#ctx.loader.entries.find((other) => other.id === ns)
    if (!entry) throw new Error(`there are no settings of ${JSON.stringify(ns)}`)
    return entry
  }
}

/**
 * Rows may hold expressions, which run as code; what comes in here is only ever data. An expression that somebody has
 * written into the file stays there, as the very object that was read.
 */
function checked(patch: Values, user: Readonly<Values> = {}): Values {
  const expressions = new Set(expressionsIn(patch))
  if (expressions.size && !expressions.isSubsetOf(new Set(expressionsIn(user))))
    throw new Error('settings hold no expressions')
  return patch
}

function userValues(patches: readonly LoaderPatch[]): Map<string, Values> {
  const user = new Map<string, Values>()
  for (const patch of patches) if (!('insert' in patch)) user.set(patch.id, { ...user.get(patch.id), ...patch.config })
  return user
}

function merge(values: Values | undefined, patch: Values): Values {
  return Object.fromEntries(
    Object.entries({ ...values, ...patch }).filter(([, value]) => value !== undefined && value !== null),
  )
}

function revisionOf(user: Values): string {
  return hash('sha256', JSON.stringify(user))
}
