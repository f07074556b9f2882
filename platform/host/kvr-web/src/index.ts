import type { ConfigOf, Context } from '@kestrove-ai/ravlin'
import { defineConfig, live } from '@kestrove-ai/ravlin'
import { z } from 'zod'
import { Web } from './web.ts'

export type { SearchProvider, SearchResult, Web } from './web.ts'
export type { WebPage } from './web-page.ts'

declare module '@kestrove-ai/ravlin' {
  interface Services {
    web: Web
  }
  interface Events {
    /** Another provider may be ready now, or none. */
    'web/providers-changed': () => void
    /** Answered with whether another user of this machine has the server at the address, where the system tells. */
    'web/server-of-others': (url: URL) => Promise<boolean>
  }
}

export const name = 'web'
export const Config = defineConfig({
  searchProvider: live(z.string().optional()),
  fetchProvider: live(z.string().default('http')),
})

export function apply(ctx: Context, config: ConfigOf<typeof Config>): void {
  ctx.provide('web', new Web(ctx, config))
}
