import type { ExternalStore } from '@kestrove-ai/kvr-client-store'

export interface RemoteAccess {
  /** Whether the user may do this to the resource. */
  source(kind: 'workspace' | 'session', id: string, action: string): ExternalStore<boolean>
}

const GRANTED: ExternalStore<boolean> = { getSnapshot: () => true, subscribe: () => () => undefined }

/** The page is served to the machine's own user only, who may do everything. */
export const localAccess: RemoteAccess = { source: () => GRANTED }
