import type { ExternalStore } from '@kestrove-ai/kvr-client-store'

export interface RemoteAccess {
  /** Whether the user may do this to the resource. */
  source(kind: 'workspace' | 'session', id: string, action: string): ExternalStore<boolean>
}
