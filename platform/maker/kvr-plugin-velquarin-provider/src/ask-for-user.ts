import type { z } from 'zod'
import type { RequestIdentity, VelquarinAuth } from './identity.ts'
import { askMaker, type MakerRequest, MakerServiceError } from './maker-service.ts'

/** Asks the maker's service for whoever is signed in. They no longer are when the service says so. */
export async function askForUser<S extends z.ZodType>(
  auth: VelquarinAuth,
  path: string,
  shape: S,
  request: MakerRequest & { identity: RequestIdentity },
): Promise<z.output<S>> {
  try {
    return await askMaker(path, shape, request)
  } catch (cause) {
    const isUnknown = cause instanceof MakerServiceError && cause.status === 401
    if (isUnknown) await auth.invalidateFromGateway(request.identity)
    throw cause
  }
}
