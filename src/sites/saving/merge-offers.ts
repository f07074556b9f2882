import { randomUUID } from 'node:crypto'
import type { IntegrationContext } from '../errors.ts'
import { refuse } from '../git/refuse.ts'
import type { SiteIntegrationSnapshot } from '../git/work-state.ts'
import { rootKeyOf } from '../paths.ts'
import type { SiteSaveTask } from './saves.ts'

/** What the user may agree to when this copy and the cloud have to be merged. */
export interface SiteIntegrationOffer {
  token: string
  /** What had to stop for it. */
  action: 'save' | 'pull'
  /** The conversation of the save that goes on afterwards. */
  sessionId?: string
}

/** A save that waits for the merge. */
export interface SiteIntegrationContinuation {
  sessionId: string
  /** Fails when the save could not go on any more. */
  assertAgreed(): Promise<void>
  /** Saves what was merged. Answers how that ended. */
  resume(repo: SiteIntegrationSnapshot, signal: AbortSignal): Promise<SiteSaveTask>
}

export interface OpenOffer {
  readonly offer: SiteIntegrationOffer
  readonly context: IntegrationContext
  readonly continuation?: SiteIntegrationContinuation
  /** The repository that it was made for. */
  readonly before: SiteIntegrationSnapshot
  readonly expiresAt: number
  /** There is a task for it. */
  isConsumed: boolean
  isDeclined: boolean
}

/** At most one for each site. */
export class SiteIntegrationOffers {
  readonly #lifeMs: number
  readonly #offers = new Map<string, OpenOffer>()

  constructor(lifeMs: number) {
    this.#lifeMs = lifeMs
  }

  add(
    action: SiteIntegrationOffer['action'],
    parts: Pick<OpenOffer, 'context' | 'continuation' | 'before'>,
  ): SiteIntegrationOffer {
    const { sessionId } = parts.continuation ?? {}
    const offer = { token: randomUUID(), action, ...(sessionId !== undefined && { sessionId }) }
    const expiresAt = Date.now() + this.#lifeMs
    this.#offers.set(rootKeyOf(parts.context.root), {
      ...parts,
      offer,
      expiresAt,
      isConsumed: false,
      isDeclined: false,
    })
    return offer
  }

  /** The offer while it can be taken up, by the account that it was made for. */
  open(root: string, token: string): OpenOffer {
    const found = this.#find(root, token)
    if (!found || found.isConsumed || found.isDeclined || found.expiresAt <= Date.now()) {
      refuse('本次合并确认已失效，请重新拉取或保存。')
    }
    found.context.assertIdentity()
    return found
  }

  decline(root: string, token: string): void {
    const found = this.#find(root, token) ?? refuse('合并确认已失效。')
    found.context.assertIdentity()
    found.isDeclined = true
  }

  /** Withdraws what nobody has taken up. */
  withdraw(root: string): void {
    const key = rootKeyOf(root)
    if (!this.#offers.get(key)?.isConsumed) this.#offers.delete(key)
  }

  clear(): void {
    this.#offers.clear()
  }

  #find(root: string, token: string): OpenOffer | undefined {
    const found = this.#offers.get(rootKeyOf(root))
    return found?.offer.token === token ? found : undefined
  }
}

/** Fails when what was offered is no longer wanted, or no longer possible. */
export async function assertAgreed({
  context,
  continuation,
}: Pick<OpenOffer, 'context' | 'continuation'>): Promise<void> {
  await context.assertLinked()
  await continuation?.assertAgreed()
}
