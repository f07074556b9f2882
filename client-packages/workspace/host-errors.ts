import type { RemoteFailure } from '@kestrove-ai/kvr-api-remotes'

/** What the host said when it refused, if the error is of this name. */
export function refusalOf(
  error: unknown,
  name: 'SessionCreateError' | 'SessionForkError' | 'WorkspaceArchiveError',
): RemoteFailure | undefined {
  return error instanceof Error && error.name === name
    ? (error as Error & { rpcError: RemoteFailure }).rpcError
    : undefined
}

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}
