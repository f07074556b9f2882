/*
 * Keeps what each organisation has left to spend and answers it to a signed-in member. The route
 * and other code share `balancesOf`, which hands out the table's own object rather than a copy.
 */
import type { ServicesBase } from '../index.ts'
import type { Store } from '../store.ts'

const TABLE = 'balances'

/** What an organisation has paid for and not used yet. */
export interface Balances {
  accountBalance: number
  packageDetails: { categoryCode: string; categoryName: string; balance: number; unit: string }[]
}

/** To be changed in place; `save` keeps it. */
export function balancesOf(store: Store, tenantId: string): { balances: Balances; save(): void } {
  const all = store.table<Record<string, Balances>>(TABLE, () => ({}))
  // An organisation gets these starting balances when it is first asked about; nothing is saved
  // here, that is left to `save`.
  all[tenantId] ??= {
    accountBalance: 200,
    packageDetails: [
      { categoryCode: 'ai_points', categoryName: 'AI 点数', balance: 1234.56, unit: '点' },
      { categoryCode: 'seo_article', categoryName: 'SEO 文章', balance: 10, unit: '篇' },
    ],
  }
  return { balances: all[tenantId], save: () => store.save(TABLE) }
}

export function usage({ server, accounts, store }: ServicesBase): void {
  server.on('GET /api/site/v1/user/usage', (call) => balancesOf(store, accounts.authorize(call).tenant.id).balances)
}
