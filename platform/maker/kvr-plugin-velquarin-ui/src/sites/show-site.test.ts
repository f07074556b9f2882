import type { PageContext } from '@kestrove-ai/kvr-client'
import { expect, test } from 'vitest'
import { showSite } from './show-site.ts'

const site = { name: 'Tea', root: '/sites/tea', url: 'http://127.0.0.1:4321/' }
const [about, shown, elsewhere] = [
  { cwd: site.root, retainedBy: {} },
  { cwd: site.root, retainedBy: { mainView: 1 } },
  { cwd: '/home', retainedBy: { mainView: 1 } },
]

test.each([
  ['the one of the last message', { other: elsewhere, archived: about, late: about, early: about }, 'late'],
  ['the one on the page', { late: about, early: shown }, 'early'],
  ['a new one', { other: elsewhere, archived: about }, 'new in /sites/tea'],
])('a site is shown beside a conversation of its own folder: %s', async (_case, byId, expected) => {
  const done: unknown[] = []
  const ids = Object.keys(byId)
  const services = {
    siteEditor: { open: (opened: object) => done.push(opened) },
    uiWorkspace: { openSession: (id: string) => done.push(id) },
    workspaces: {
      create: async ({ path }: { path: string }) => ({ workspaceId: `in ${path}`, path, sessionIds: ids }),
      list: { getSnapshot: () => ({ archivedSessionIds: ['archived'] }) },
    },
    sessions: {
      list: { getSnapshot: () => ({ ids, byId }) },
      create: async ({ workspaceId }: { workspaceId: string }) => `new ${workspaceId}`,
    },
  }
  const ctx = { ...services, get: (name: keyof typeof services) => services[name] }
  await showSite(ctx as unknown as PageContext, site)
  expect(done).toEqual([expected, site])
})
