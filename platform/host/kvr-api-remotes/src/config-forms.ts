import type { PageContext } from '@kestrove-ai/kvr-client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { createSnapshotStore, keepEqualParts } from '@kestrove-ai/kvr-client-store'
import type { SettingsRow } from '@kestrove-ai/kvr-session'
import { hearRemote, hostRemote } from './host-remotes.ts'
import { accept } from './index.ts'

export interface ConfigFormState {
  /** "unavailable" when the host has no such namespace. */
  status: 'loading' | 'ready' | 'unavailable'
  writable: boolean
  value?: Readonly<Record<string, unknown>>
}

/** One settings namespace as the page reads and changes it. */
export interface ConfigForm extends ExternalStore<ConfigFormState> {
  /** Settles when the host has stored the value; `undefined` takes the field's own value back. */
  set(field: string, value: unknown): Promise<void>
}

export interface ConfigForms {
  get(ns: string): ConfigForm
}

export function createConfigForms(ctx: PageContext): { configForms: ConfigForms; dispose: () => void } {
  const remote = hostRemote(ctx, 'settings')
  const forms = new Map<string, ReturnType<typeof createSnapshotStore<ConfigFormState>>>()
  let rows: readonly SettingsRow[] | undefined

  function stateOf(ns: string): ConfigFormState {
    if (!rows) return { status: 'loading', writable: false }
    const row = rows.find((other) => other.ns === ns)
    return row ? { status: 'ready', writable: true, value: row.value } : { status: 'unavailable', writable: false }
  }

  const dispose = hearRemote<SettingsRow[]>(ctx, { name: 'settings', stream: 'describe' }, (next) => {
    rows = next
    for (const [ns, form] of forms) form.set(keepEqualParts(form.getSnapshot(), stateOf(ns)))
  })

  return {
    configForms: {
      get(ns) {
        const form = forms.get(ns) ?? createSnapshotStore(stateOf(ns))
        forms.set(ns, form)
        return {
          getSnapshot: form.getSnapshot,
          subscribe: form.subscribe,
          async set(field, value) {
            accept(await remote.update(ns, { [field]: value ?? null }))
          },
        }
      },
    },
    dispose,
  }
}
