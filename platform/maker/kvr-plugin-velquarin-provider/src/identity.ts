import type { RequestObservation } from './request-observations.ts'

/** The service `velquarinProvider`: who uses the application. */
export interface VelquarinProvider {
  auth: VelquarinAuth
  /** Whether anybody can be signed in here. Missing means yes. */
  readonly hasAccounts?: boolean
  /** The address of the maker's services. */
  readonly siteBaseUrl: string
  /** Hears every change of the sign-in's state. */
  subscribeAuthChanges(listener: () => void): () => void
  /** Hears about every request to a model, when it is sent and when it has ended. */
  subscribeRequestObservations(listener: (observation: RequestObservation) => void): () => void
}

export interface VelquarinAuth {
  /** The same object until something changes. */
  snapshot(): AuthSnapshot
  /** Stands for the present sign-in and organisation; nothing while there is none. */
  requestIdentity(): RequestIdentity | undefined
  isCurrentRequest(identity: RequestIdentity): boolean
  /** Hears that an identity given out before no longer counts. */
  subscribeRequestInvalidation(listener: () => void): () => void
  reportingIdentity(): ReportingIdentity | undefined
  /** Never throws. */
  reportingPrincipal(): AutomationIdentity | undefined
  /** For whom work may run that nobody watches. */
  automationIdentity(): AutomationIdentity | undefined
  /** Whether that is not known yet. */
  automationIdentityLoading(): boolean
  /** The gateway has refused this identity: whoever still has it must sign in again. `notice` tells them why. */
  invalidateFromGateway(identity: RequestIdentity, notice?: string): Promise<void>
}

export interface Tenant {
  id: string
  name: string
  roleName: string
}

/** What everybody may know of the sign-in, the page too. */
export interface AuthSnapshot {
  status: 'loading' | 'error' | 'signed-out' | 'onboarding' | 'tenant-selection' | 'authenticated'
  /** A sentence for the user about what went wrong last. */
  warning?: string
  /** Another one, when nothing has gone wrong. */
  notice?: string
  /** When the next code may be asked for. */
  cooldownUntil?: string
  /** With "error": it tries again by itself. */
  reconnecting?: boolean
  /** With "onboarding": what the user does next. */
  step?: 'account-setup' | 'organization' | 'submitted'
  application?: 'join' | 'company'
  /** With "tenant-selection": while a signed-in user changes the organisation. */
  selection?: 'switch'
  tenants?: Tenant[]
  createdTenantId?: string
  user?: { id?: string; phone?: string; name?: string }
  tenant?: { id: string } & Partial<Tenant>
  expiresAt?: string
}

export interface RequestIdentity {
  token: string
  tenantId: string
}

export interface AutomationIdentity {
  accountId: string
  tenantId: string
}

export interface ReportingIdentity extends RequestIdentity, AutomationIdentity {
  expiresAt: string
}
