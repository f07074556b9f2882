import type {} from '@kestrove-ai/kvr-launch-environment'
import type { Context } from '@kestrove-ai/ravlin'
import { GATEWAY_API_KEY_VARIABLE } from './contracts.ts'
import { observationOf, type RequestObservation } from './request-observations.ts'

/** The service `velquarinProvider`: who uses the application. */
export interface VelquarinProvider {
  auth: VelquarinAuth
  /** Hears every sign-in, sign-out and change of tenant. */
  subscribeAuthChanges(listener: () => void): () => void
  /** Hears about every request to a model, when it is sent and when it has ended. */
  subscribeRequestObservations(listener: (observation: RequestObservation) => void): () => void
}

export interface VelquarinAuth {
  snapshot(): AuthSnapshot
  /** Stands for the present sign-in; nothing while signed out. */
  requestIdentity(): RequestIdentity | undefined
  isCurrentRequest(identity: RequestIdentity): boolean
  subscribeRequestInvalidation(listener: () => void): () => void
  reportingIdentity(): ReportingIdentity | undefined
  /** Never throws. */
  reportingPrincipal(): Pick<ReportingIdentity, 'accountId' | 'tenantId'> | undefined
}

export interface AuthSnapshot {
  status: 'authenticated' | 'tenant-selection' | 'signed-out'
  /** While a signed-in user changes the tenant. */
  selection?: 'switch'
  user?: { id?: string; phone?: string; name?: string }
  tenant?: { id: string }
  expiresAt?: string
}

export interface RequestIdentity {
  token: string
  tenantId: string
}

export interface ReportingIdentity extends RequestIdentity {
  accountId: string
  expiresAt: string
}

/**
 * One identity for the life of the process, taken from the environment: `VELQUARIN_ACCOUNT_ID`, its
 * gateway key and, if it is not the account's own, `VELQUARIN_TENANT_ID`. Nobody is signed in without them.
 */
export function localProvider(ctx: Context): VelquarinProvider {
  const launch = ctx.get('launchEnvironment')
  const read = (name: string) => (launch ? launch.get(name)?.value : process.env[name])?.trim()
  const accountId = read('VELQUARIN_ACCOUNT_ID') ?? ''
  const token = read(GATEWAY_API_KEY_VARIABLE)
  const tenantId = read('VELQUARIN_TENANT_ID') || accountId
  const identity =
    accountId && token
      ? Object.freeze({ accountId, tenantId, token, expiresAt: '9999-12-31T23:59:59.999Z' })
      : undefined
  const snapshot: AuthSnapshot = identity
    ? { status: 'authenticated', user: { id: accountId }, tenant: { id: identity.tenantId } }
    : { status: 'signed-out' }
  // The identity never changes.
  const silent = () => () => {}
  return {
    auth: {
      snapshot: () => snapshot,
      requestIdentity: () => identity,
      isCurrentRequest: (other) => Boolean(identity) && other === identity,
      subscribeRequestInvalidation: silent,
      reportingIdentity: () => identity,
      // Without the token: this one is written into reports.
      reportingPrincipal: () => identity && { accountId, tenantId },
    },
    subscribeAuthChanges: silent,
    subscribeRequestObservations: (listener) => ctx.on('llm/request', (trace) => listener(observationOf(trace))),
  }
}
