import type { RemoteFailure } from '@kestrove-ai/kvr-api-remotes'
import type { ForkFailure } from './requests.ts'

/** What the host said when it refused, if the error is of this name. */
export function refusalOf(
  error: unknown,
  name: 'SessionCreateError' | 'SessionForkError' | 'WorkspaceArchiveError',
): RemoteFailure | undefined {
  return error instanceof Error && error.name === name
    ? (error as Error & { rpcError: RemoteFailure }).rpcError
    : undefined
}

/** What the user is told of a fork that did not come. An unexpected error is in the log. */
export function forkFailureOf(error: unknown): ForkFailure {
  if (refusalOf(error, 'SessionForkError')?.code === 'session/fork-unavailable') return 'unavailable'
  console.warn('session fork rejected:', error)
  return 'failed'
}

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}
