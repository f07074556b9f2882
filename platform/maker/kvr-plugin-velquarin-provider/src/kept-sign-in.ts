import type {} from '@kestrove-ai/kvr-credentials'
import type { Context } from '@kestrove-ai/ravlin'
import { ServiceSignIn } from './account-service.ts'
import { VELQUARIN_GATEWAY_API_KEY_REF } from './contracts.ts'

const REFERENCE = 'velquarin-sign-in'

/** The sign-in for the next start, and the gateway's key while an organisation is entered. */
export class KeptSignIn {
  readonly #ctx: Context
  readonly #service: string

  /** No other service gets to see the token. */
  constructor(ctx: Context, service: string) {
    this.#ctx = ctx
    this.#service = service
  }

  /** With what the service has said of it last. */
  async read(): Promise<{ token: string; known?: ServiceSignIn } | undefined> {
    const kept = await this.#ctx.credentials.resolve(REFERENCE)
    const [service, token, ...known] = kept?.value.split(' ') ?? []
    if (service !== this.#service || !token) return undefined
    return { token, known: known.length ? ServiceSignIn.safeParse(JSON.parse(known.join(' '))).data : undefined }
  }

  // The key is never there alone, so whoever is signed out after a crash has none.
  async write(
    token: string | undefined,
    known: ServiceSignIn | undefined,
    gatewayKey: string | undefined,
  ): Promise<void> {
    const service = this.#service
    const { credentials } = this.#ctx
    if (!gatewayKey) await credentials.remove(VELQUARIN_GATEWAY_API_KEY_REF)
    if (token) await credentials.store(REFERENCE, [service, token, JSON.stringify(known)].join(' ').trim())
    else await credentials.remove(REFERENCE)
    const present = await credentials.resolve(VELQUARIN_GATEWAY_API_KEY_REF)
    if (gatewayKey && gatewayKey !== present?.value) {
      await credentials.store(VELQUARIN_GATEWAY_API_KEY_REF, gatewayKey)
    }
  }
}
