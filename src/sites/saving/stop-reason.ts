import { LocalSiteGitProcessActiveError } from '../errors.ts'

/**
 * What the user is told of a failure. Git only says that it was ended, while whoever has ended it has said why. What may
 * still run counts for more.
 */
export function causeOf(failure: unknown, signal: AbortSignal): unknown {
  return signal.aborted && !(failure instanceof LocalSiteGitProcessActiveError) ? signal.reason : failure
}
