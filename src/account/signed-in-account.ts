import type { AuthSnapshot, ReportingIdentity, VelquarinProvider } from 'kvr-plugin-velquarin-provider'

/** The present sign-in, with a way to see later whether it still holds. */
export interface SignedInSession extends ReportingIdentity {
  isCurrent(): boolean
  /** Ends it, as the maker's service knows it no more: the user is asked to sign in again. */
  refused(): Promise<void>
}

export function signedInSession(provider: VelquarinProvider | undefined): SignedInSession | undefined {
  const auth = provider?.auth
  const request = auth?.requestIdentity()
  const reporting = auth?.reportingIdentity()
  if (!auth || !request || !reporting) return undefined
  return {
    ...reporting,
    isCurrent: () =>
      auth.snapshot().status === 'authenticated' &&
      auth.isCurrentRequest(request) &&
      Date.parse(reporting.expiresAt) > Date.now(),
    refused: () => auth.invalidateFromGateway(request),
  }
}

/** Whose local sites these are: a text to compare, never to read. */
export function siteOwnerKey(provider: VelquarinProvider | undefined): string | undefined {
  const auth = provider?.auth.snapshot()
  return auth?.status === 'authenticated' ? ownerKeyOf(auth) : undefined
}

export function ownerKeyOf({ tenant, user }: AuthSnapshot): string {
  return JSON.stringify([tenant?.id, user?.id ?? user?.phone ?? null])
}

/** For whom the page remembers something. */
export function signedInAccount(provider: VelquarinProvider | undefined): string | undefined {
  const { status, user } = provider?.auth.snapshot() ?? {}
  return status === 'authenticated' ? user?.id?.trim() || user?.phone?.trim() || undefined : undefined
}
