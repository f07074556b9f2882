import { accept, HOST_AWAY } from '@kestrove-ai/kvr-api-remotes'
import type { PageContext } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-connection/client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import type { ShownBot } from './bots-remote.ts'
import type { BotTemplate, MarketCategory, MarketPage, MarketQuery, Publication, PublishWish } from './templates.ts'

export type { ShownBot } from './bots-remote.ts'
export type * from './templates.ts'

const REMOTE = 'qzBots'

/** The page's service `qzBots`: the user's bots. What the host refuses fails in its words. */
export interface PageBots {
  readonly list: ExternalStore<readonly ShownBot[]>
  templates(): Promise<BotTemplate[]>
  add(templateId: string, version: number, tableUrl?: string): Promise<ShownBot>
  /** Of the market. */
  categories(): Promise<MarketCategory[]>
  search(query: MarketQuery): Promise<MarketPage>
  /** A bot of the market, as it would be taken on. */
  look(marketId: string): Promise<BotTemplate>
  /** Takes on a bot of the market, as it was last looked at. */
  recruit(marketId: string): Promise<ShownBot>
  /** All that could be published of a bot. */
  publication(id: string): Promise<Publication>
  publish(id: string, wish: PublishWish): Promise<void>
  remove(id: string): Promise<void>
  /** The session in which one talks to the bot. */
  converse(id: string): Promise<string | undefined>
}

declare module '@kestrove-ai/kvr-client' {
  interface PageServices {
    qzBots: PageBots
  }
}

export function apply(ctx: PageContext): void {
  const list = createSnapshotStore<readonly ShownBot[]>([])
  ctx.inject([`remote.${REMOTE}`], (scope) => {
    scope.effect(() => scope.remote.$watch(REMOTE, 'list', [], (bots: ShownBot[]) => list.set(bots)), 'bots: list')
  })
  const call =
    (method: string) =>
    async (...args: unknown[]) =>
      accept<any>((await ctx.get(`remote.${REMOTE}`)?.[method](...args)) ?? HOST_AWAY)
  ctx.provide('qzBots', {
    list,
    templates: call('templates'),
    add: call('add'),
    categories: call('categories'),
    search: call('search'),
    look: call('look'),
    recruit: call('recruit'),
    publication: call('publication'),
    publish: call('publish'),
    remove: call('remove'),
    converse: call('converse'),
  })
}
