import { z } from 'zod'
import type { SessionProjection } from './session-projections.ts'

/** How the last turn of a conversation ended, for its row in the list. */
export const lastTurn: SessionProjection<string | null> = {
  name: 'lastTurn',
  version: 1,
  schema: z.string().nullable(),
  initial: () => null,
  follow: (state, event) => (event.type === 'turn/end' ? event.data.reason.kind : state),
}
