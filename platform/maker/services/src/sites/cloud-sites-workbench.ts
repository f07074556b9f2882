import { z } from 'zod'
import type { ServicesBase } from '../index.ts'
import { read } from '../read-body.ts'

const TABLE = 'workbench'

interface Workbench {
  members: { enabled: boolean; modules: string[] }
  displayEmail: string
}

/** What an organisation has set up for the visitors of its sites. It is looked at before a site is published. */
export function workbench({ server, store, accounts }: ServicesBase): void {
  const all = store.table<Record<string, Workbench>>(TABLE, () => ({}))
  const of = (tenantId: string) =>
    (all[tenantId] ??= { members: { enabled: false, modules: [] }, displayEmail: 'missing' })

  server.on('GET /api/site/v1/workbench', (call) => of(accounts.authorize(call).tenant.id))
  server.on('PUT /api/site/v1/workbench', async (call) => {
    const { tenant } = accounts.authorize(call)
    const members = z.object({ enabled: z.boolean(), modules: z.array(z.string()) })
    all[tenant.id] = await read(call, { members, displayEmail: z.enum(['ready', 'missing', 'failed']) })
    store.save(TABLE)
  })
}
