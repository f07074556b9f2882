import type { ExternalStore } from '@kestrove-ai/kvr-client-store'

export interface RemoteAccess {
  /** Whether the user may do this to the resource. */
  source(kind: ResourceKind, id: string, action: string): ExternalStore<boolean>
  /** Runs `work` whenever the user comes to have the right. What it answers ends with the right, or with this. */
  whenResourceAccess(kind: ResourceKind, id: string, action: string, work: () => unknown): () => void
}

type ResourceKind = 'workspace' | 'session'

const GRANTED: ExternalStore<boolean> = { getSnapshot: () => true, subscribe: () => () => undefined }

/** The page is served to the machine's own user only, who may do everything. */
export const localAccess: RemoteAccess = {
  source: () => GRANTED,
  whenResourceAccess(_kind, _id, _action, work) {
    const undo = work()
    return () => void (typeof undo === 'function' && undo())
  },
}
