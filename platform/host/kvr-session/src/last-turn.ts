import { z } from 'zod'
import type { SessionProjection } from './session-projections.ts'

/** How the last turn of a conversation ended, for its row in the list; null while one is under way. */
export const lastTurn: SessionProjection<string | null> = {
  name: 'lastTurn',
  version: 2,
  schema: z.string().nullable(),
  initial: () => null,
  follow(state, event) {
    if (event.type === 'turn/start') return null
    if (event.type !== 'turn/end') return state
    const { reason } = event.data
    return reason.kind === 'aborted' && reason.interrupted ? 'interrupted' : reason.kind
  },
}
