import { z } from 'zod'
import { askForSites, type SiteFailure, type SiteIdentity, type SiteRequest } from './site-service.ts'

/** The cloud server of the organisation, and what it can be paid with. */
export type ServerFeeState = z.infer<typeof ServerFeeState>
const ServerFeeState = z.object({
  active: z.boolean(),
  /** Null when there never was one. */
  expireTime: z.string().nullable(),
  balance: z.number(),
  monthlyPrice: z.number(),
})

const RechargeOrder = z.object({ orderId: z.string(), codeUrl: z.string() })

export type ServerFeePayment = z.infer<typeof ServerFeePayment>
const ServerFeePayment = z.object({
  orderId: z.string(),
  status: z.enum(['PENDING', 'PAID']),
  amount: z.number(),
  paidAt: z.string().optional(),
})

export class VelquarinServerFeeError extends Error {
  override name = 'VelquarinServerFeeError'
  readonly kind: SiteFailure['kind']

  constructor({ message, kind }: Pick<SiteFailure, 'message' | 'kind'>) {
    super(message)
    this.kind = kind
  }
}

export interface ServerFeeClientOptions {
  identity(): SiteIdentity | undefined
}

/** Buys server time for the organisation that is signed in. */
export class VelquarinServerFeeClient {
  readonly #options: ServerFeeClientOptions

  constructor(options: ServerFeeClientOptions) {
    this.#options = options
  }

  status(): Promise<ServerFeeState> {
    return this.#ask('', ServerFeeState)
  }

  /** Whether there is a server now. */
  async serviceStatus(): Promise<Pick<ServerFeeState, 'active' | 'expireTime'>> {
    const { active, expireTime } = await this.status()
    return { active, expireTime }
  }

  /** `codeUrl` is what the payment code stands for. */
  createRecharge(amount: number, channel: 'WECHAT' | 'ALIPAY'): Promise<z.infer<typeof RechargeOrder>> {
    return this.#ask('/orders', RechargeOrder, { body: { amount, channel } })
  }

  paymentStatus(orderId: string): Promise<ServerFeePayment> {
    return this.#ask(`/orders/${encodeURIComponent(orderId)}`, ServerFeePayment)
  }

  async purchase(months: number, amount: number): Promise<void> {
    await this.#ask('/purchases', z.unknown(), { body: { months, amount } })
  }

  #ask<S extends z.ZodType>(path: string, shape: S, request: SiteRequest = {}): Promise<z.output<S>> {
    const fail = (failure: SiteFailure) => new VelquarinServerFeeError(failure)
    return askForSites(`server-fee${path}`, shape, { ...request, identity: this.#options.identity(), fail })
  }
}
