import type { BotTemplate, MarketQuery, PageBots, ShownBot } from '@velquarin/vlq-qz-bot/client'
import { HostRefusal } from '../pages/ask-host.ts'

/** A bot that the user can have. */
export interface Offer {
  key: string
  name: string
  intro: string
  icon: ShownBot['icon']
  /** Somebody of the user's organisation has it. */
  isRecruited?: boolean
  /** Everything that the bot would be. */
  look(): Promise<BotTemplate>
  add(tableUrl?: string): Promise<ShownBot>
}

interface Offers {
  /** "more" at the end stands for what isn't loaded yet. */
  load(): Promise<(Offer | 'more')[]>
  /** With the next `load`. */
  showMore(): void
}

export function templateOffers(bots: PageBots): Offers {
  const offerOf = (template: BotTemplate): Offer => {
    const { id, version, name, description, avatar, color } = template
    return {
      key: `${id} ${version}`,
      name,
      intro: description,
      icon: { shape: avatar?.shape ?? '', color: color ?? '' },
      look: async () => template,
      add: (tableUrl) => bots.add(id, version, tableUrl),
    }
  }
  return { load: async () => (await bots.templates()).map(offerOf), showMore: () => undefined }
}

export function marketOffers(bots: PageBots, query: MarketQuery, isSignedIn: () => boolean): Offers {
  let wanted = 1
  return {
    async load() {
      if (!isSignedIn()) throw new HostRefusal('', true)
      const offers = new Map<string, Offer>()
      for (let pageNo = 1; ; pageNo += 1) {
        const { list, pages } = await bots.search({ ...query, pageNo }).catch(inItsWords)
        // A bot may have moved to the next page meanwhile.
        for (const { id, name, intro, iconShape, iconColor, recruited } of list) {
          offers.set(id, {
            key: id,
            name,
            intro,
            icon: { shape: iconShape, color: iconColor },
            isRecruited: recruited,
            look: () => bots.look(id),
            add: () => bots.recruit(id),
          })
        }
        if (pageNo >= pages) return [...offers.values()]
        if (pageNo >= wanted) return [...offers.values(), 'more']
      }
    },
    showMore() {
      wanted += 1
    },
  }
}

function inItsWords(cause: Error): never {
  throw new HostRefusal(cause.message)
}
