import { LocalSiteGitProcessActiveError } from '../errors.ts'
import type { SiteOwnershipScope } from '../sign-in.ts'

/**
 * What the user is told of a failure. Git only says that it was ended, while whoever has ended it has said why. What may
 * still run counts for more.
 */
export function causeOf(failure: unknown, signal: AbortSignal): unknown {
  return signal.aborted && !(failure instanceof LocalSiteGitProcessActiveError) ? signal.reason : failure
}

/** The same for what was done for this sign-in, whether or not its end has been heard of yet. */
export function causeUnder(scope: Pick<SiteOwnershipScope, 'assertCurrent' | 'signal'>, failure: unknown): unknown {
  try {
    scope.assertCurrent()
    return failure
  } catch {
    return causeOf(failure, scope.signal)
  }
}
