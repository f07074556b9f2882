import type { Bot } from './bots-file.ts'

/** What a bot is made of. The desktop knows templates of its own, and makes some of the bots of its market. */
export interface BotTemplate {
  id: string
  version: number
  name: string
  description: string
  instructions: string
  memories: string[]
  skills: (Bot['skills'][number] & { capabilityId?: string })[]
  /** They become tasks of the bot. */
  routines: BotRoutine[]
  /** Those for which the user has to choose a time. */
  routineNotes?: { name: string; schedule: string; action: string }[]
  requiredPackages?: {
    packageId: string
    capabilityId?: string
    name: string
    description: string
    setupAction?: BotSetup
  }[]
  avatar?: { shape: string }
  color?: string
  /** What the user may link when the bot is added. */
  tableUrlLabel?: string
}

export interface BotRoutine {
  name: string
  description: string
  content?: string
  /** 1 is Monday. Counts only without the two below. */
  weekday: number
  /** "HH:mm". */
  time: string
  workdays?: boolean
  daily?: boolean
}

/** A button, and what the user says to the bot with it. */
export type BotSetup = NonNullable<Bot['setup']>[number]

/** What this package uses of the desktop's service `desktopBotTemplateMarket`. */
export interface BotTemplateMarket {
  list(imported?: { id: string; version: number }[]): BotTemplate[]
  import<T>(id: string, version: number, prepare: (template: BotTemplate) => Promise<T>): Promise<T>
  importRemote<T>(template: BotTemplate, prepare: (template: BotTemplate) => Promise<T>): Promise<T>
  prepareRemote(detail: object, ownerKey: string, skills: readonly object[]): BotTemplate
  /** Creates the tasks that come with the template. */
  seedRoutines(template: BotTemplate, bot: { id: string; name: string }, tableUrl?: string): Promise<void>
  archiveRoutines(botId: string): Promise<void>
  /** The market, for whoever is signed in or for the owner, as long as that is the same. */
  remote: {
    scope(): { ownerKey: string; accountName?: string }
    categories(): Promise<MarketCategory[]>
    search(query: MarketQuery): Promise<MarketPage>
    detail(id: string, owner?: object, options?: { fresh: boolean }): Promise<object>
    recruit(id: string, owner?: object): Promise<unknown>
    /** How a bot can look there. */
    uploadIcon(bot: { id: string; avatar: { shape: string }; color: string }): object
    upload(bot: object, owner?: object): Promise<PublishResult>
    /** Replaces what the same account has published. */
    update(id: string, bot: object, owner?: object): Promise<PublishResult>
  }
}

/** "unknown": perhaps it is there, and the user should look. */
type PublishResult = { status: 'published'; id: string } | { status: 'unknown'; message: string }

/** What others get of a bot. */
export interface Publication {
  instructions: string
  memories: string[]
  tasks: { name: string; schedule: string; action: string }[]
}

export interface PublishWish extends Publication {
  categoryId: string
  intro: string
}

export interface MarketCategory {
  id: string
  code: string
  name: string
}

export interface MarketQuery {
  pageNo?: number
  categoryCode?: string
  keyword?: string
}

export interface MarketPage {
  list: MarketCard[]
  pageNum: number
  /** How many there are. */
  pages: number
}

/** A bot of the market in a list. */
export interface MarketCard {
  id: string
  name: string
  intro: string
  providerName: string
  /** By somebody of the organisation. */
  recruited: boolean
  iconShape: string
  iconColor: string
}
