import type { Bot } from './bots-file.ts'

/** What a bot is made of. The desktop knows templates of its own, and makes some of the bots of its market. */
export interface BotTemplate {
  id: string
  version: number
  name: string
  description: string
  instructions: string
  memories: string[]
  skills: Bot['skills']
  avatar?: { shape: string }
  color?: string
  /** What the user may link when the bot is added. */
  tableUrlLabel?: string
}

/** What this package uses of the desktop's service `desktopBotTemplateMarket`. */
export interface BotTemplateMarket {
  list(imported?: { id: string; version: number }[]): BotTemplate[]
  import<T>(id: string, version: number, prepare: (template: BotTemplate) => Promise<T>): Promise<T>
  importRemote<T>(template: BotTemplate, prepare: (template: BotTemplate) => Promise<T>): Promise<T>
  prepareRemote(detail: object, ownerKey: string, skills: object[]): BotTemplate
  /** Creates the tasks that come with the template. */
  seedRoutines(template: BotTemplate, bot: { id: string; name: string }, tableUrl?: string): Promise<void>
  archiveRoutines(botId: string): Promise<void>
  remote: {
    scope(): { ownerKey: string }
    home(owner: object): Promise<MarketHome>
    detail(id: string, owner: object, options: { fresh: boolean }): Promise<object>
    recruit(id: string, owner: object): Promise<unknown>
  }
}

/** A bot of the market in a list. */
export interface MarketCard {
  id: string
  name: string
  intro: string
  providerName: string
  recruited: boolean
  iconShape: string
  iconColor: string
}

export interface MarketHome {
  featured: MarketCard[]
  sections: { categoryCode: string; categoryName: string; bots: MarketCard[] }[]
}
