import { z } from 'zod'
import type { AutomationIdentity } from './identity.ts'
import { askMaker, MakerServiceError } from './maker-service.ts'

/** It goes back in a header of every request, which takes nothing else. */
const HeaderValue = z.string().regex(/^[!-~]+$/)

const Tenant = z.object({ id: HeaderValue, name: z.string(), roleName: z.string() })

/** What the service answers about a sign-in. */
export type ServiceSignIn = z.infer<typeof ServiceSignIn>
export const ServiceSignIn = z.object({
  /** Only when it is a new one. */
  token: HeaderValue.optional(),
  expiresAt: z.iso.datetime(),
  user: z.object({ id: z.string(), phone: z.string().optional(), name: z.string().optional() }),
  tenants: z.array(Tenant),
  tenant: Tenant.optional(),
  onboarding: z
    .object({
      step: z.enum(['account-setup', 'organization', 'submitted']),
      application: z.enum(['join', 'company']).optional(),
    })
    .optional(),
  createdTenantId: z.string().optional(),
})

export interface ServiceQuestion {
  /** What the user wants, as "select-tenant". */
  action: string
  /** Such as "POST auth/login". */
  route: string
  body?: object
  credentials?: { token: string; tenantId?: string }
  signal?: AbortSignal
  /** It has just failed, and that was told. */
  isRepeated?: boolean
}

/** A request that got no answer, or none that makes sense. Nothing that was said in it is here. */
export interface ServiceFailure {
  action: string
  method: string
  route: string
  /** Null when no answer came. */
  httpStatus: number | null
  requestId?: string
  startedAt: number
  durationMs: number
  /** Requests of the same action before it; each action needs one. */
  previous: readonly never[]
  cause?: unknown
  principal: AutomationIdentity | null
}

/** Asks the maker's service about accounts. Failures are `MakerServiceError`. */
export class AccountService {
  /** Hears of every request that fails on its way. */
  failed: (failure: Omit<ServiceFailure, 'principal'>) => void = () => undefined
  /** Hears that the service knows a token no more. */
  ended: (token: string) => void = () => undefined

  async ask<S extends z.ZodType>(expected: S, question: ServiceQuestion): Promise<z.output<S>> {
    const { action, route, body, credentials, signal, isRepeated } = question
    const [method = '', path = ''] = route.split(' ')
    const startedAt = Date.now()
    try {
      const content = method === 'POST' ? (body ?? {}) : undefined
      return await askMaker(path, expected, { body: content, identity: credentials, signal })
    } catch (error) {
      if (!(error instanceof MakerServiceError)) throw error
      const { status = 500, response, cause } = error
      if (status === 401 && credentials) this.ended(credentials.token)
      if (status >= 500 && !isRepeated) {
        this.failed({
          action,
          method,
          route: `/api/site/v1/${path}`,
          httpStatus: response?.status ?? null,
          requestId: response?.headers.get('x-request-id') ?? undefined,
          startedAt,
          durationMs: Date.now() - startedAt,
          previous: [],
          cause,
        })
      }
      throw error
    }
  }
}
