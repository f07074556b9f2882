import type { RemoteFailure } from './index.ts'

/** What the host refused, in its own words. */
export class RpcError extends Error {
  readonly rpcError: RemoteFailure

  constructor(rpcError: RemoteFailure) {
    super(rpcError.message)
    this.rpcError = rpcError
  }
}
