import { hash } from 'node:crypto'
import { refuse } from '../git/refuse.ts'
import type { SiteOwnership, SiteOwnershipScope } from '../sign-in.ts'
import type { SessionPrompter } from './prompter.ts'

interface Receipt {
  fingerprint: string
  owner: SiteOwnershipScope
  delivery: Promise<void>
}

const MAX_RECEIPTS = 2048

/** Hands what has failed to an agent, once for each request of the page. */
export class SiteHandOffs {
  readonly #ownership: SiteOwnership
  readonly #prompter: SessionPrompter
  /** By request id. */
  readonly #receipts = new Map<string, Receipt>()

  constructor(ownership: SiteOwnership, prompter: SessionPrompter) {
    this.#ownership = ownership
    this.#prompter = prompter
  }

  async queue(root: string, sessionId: string, prompt: string, requestId?: string): Promise<void> {
    await this.#ownership.run(async (owner) => {
      const deliver = () =>
        this.#prompter.send(sessionId, prompt, {
          projectRoot: root,
          assertCurrent: () => owner.assertCurrent(),
          signal: owner.signal,
        })
      if (requestId === undefined) return await deliver()
      const fingerprint = hash('sha256', JSON.stringify([root, sessionId, prompt]))
      const known = this.#receipts.get(requestId)
      if (known) {
        known.owner.assertCurrent()
        if (known.fingerprint !== fingerprint) refuse('AI 处理请求与原项目或错误不一致，请重新发起处理。')
        return await known.delivery
      }
      this.#forgetFormerOwners()
      if (this.#receipts.size >= MAX_RECEIPTS) refuse('AI 处理请求记录已满，请重新启动应用后再试。')
      const receipt = { fingerprint, owner, delivery: deliver() }
      this.#receipts.set(requestId, receipt)
      try {
        await receipt.delivery
      } catch (failure) {
        // The same click may be tried again.
        if (this.#receipts.get(requestId) === receipt) this.#receipts.delete(requestId)
        throw failure
      }
    })
  }

  #forgetFormerOwners(): void {
    for (const [id, { owner }] of this.#receipts) if (!isCurrent(owner)) this.#receipts.delete(id)
  }
}

/** Whether what was begun for this account still concerns whoever is signed in. */
export function isCurrent(owner: Pick<SiteOwnershipScope, 'assertCurrent'>): boolean {
  try {
    owner.assertCurrent()
    return true
  } catch {
    return false
  }
}
