/*
 * Serves a market of bots over HTTP: browsing, taking a bot on for an organisation, and uploading
 * or replacing a bot of one's own. One stored table holds the bots and the recruitments; handlers
 * change that object in memory and then call `store.save`. The handlers that show bots first get a
 * card function from `cardsFor`, which also authorises the caller, and map bots through it.
 * Uploads go through `readUpload`, which checks the client's form and reshapes it into what the
 * table holds.
 */
import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import type { ServicesBase } from './index.ts'
import { CAPABILITIES, CATEGORIES, ICON_COLOR, ICON_SHAPES, type MarketBot, OFFICIAL_BOTS } from './market-bots.ts'
import { type Call, Refusal } from './server.ts'

const PATH = '/api/site/v1/bot-market'
const TABLE = 'bot-market'
const PER_SECTION = 4

interface Market {
  /** The newest first. */
  bots: MarketBot[]
  /** Ids of recruitments, by organisation and bot. */
  recruited: Record<string, string>
}

/** Where organisations find bots of others, take them on and publish their own. */
export function offerMarket({ server, store, accounts }: ServicesBase): void {
  // The clone matters because uploads and replacements change this array and its bots in place;
  // without it they would change the `OFFICIAL_BOTS` constant too.
  const market = store.table<Market>(TABLE, () => ({ bots: structuredClone(OFFICIAL_BOTS), recruited: {} }))

  server.on(`GET ${PATH}/categories`, (call) => {
    accounts.authorize(call)
    return CATEGORIES
  })
  server.on(`GET ${PATH}/home`, (call) => {
    const cardOf = cardsFor(call)
    return {
      categories: CATEGORIES,
      featured: market.bots.slice(0, PER_SECTION).map(cardOf),
      sections: CATEGORIES.map(({ id, code, name }) => ({
        categoryCode: code,
        categoryName: name,
        bots: inCategory(id).slice(0, PER_SECTION).map(cardOf),
      })),
    }
  })
  server.on(`GET ${PATH}/bots`, (call) => {
    const cardOf = cardsFor(call)
    const { pageNo, pageSize, categoryCode, keyword } = readQuery(call)
    const category = CATEGORIES.find(({ code }) => code === categoryCode)
    // An unknown category code leaves `category` undefined, so no bot matches and the list is
    // empty rather than unfiltered. The line break between name and intro stops a keyword from
    // matching across the end of one and the start of the other.
    const found = market.bots.filter(
      ({ categoryId, name, intro }) =>
        (!categoryCode || categoryId === category?.id) &&
        `${name}\n${intro}`.toLowerCase().includes(keyword.toLowerCase()),
    )
    // Page 2 of size 12 takes indexes 12 to 23; a page past the end is empty. `total` counts the
    // matches before this cut, so 25 matches make 3 pages.
    const list = found.slice((pageNo - 1) * pageSize, pageNo * pageSize).map(cardOf)
    return { list, total: found.length, pageNum: pageNo, pageSize, pages: Math.ceil(found.length / pageSize) }
  })
  server.on(`GET ${PATH}/bots/:id`, (call) => {
    const cardOf = cardsFor(call)
    const bot = find(call)
    // A capability that `CAPABILITIES` does not know still appears, with an empty name and
    // description. It has no `isPackage`, so it lands among the skills below, not the packages.
    const skills = bot.capabilities.map((capabilityId) => ({
      capabilityId,
      ...(CAPABILITIES[capabilityId] ?? { name: '', description: '' }),
    }))
    return {
      ...cardOf(bot),
      description: bot.position,
      role: { position: bot.position },
      allowCreateBot: bot.allowCreateBot,
      allowGroupChat: bot.allowGroupChat,
      memories: bot.memories,
      skills: skills.filter(({ isPackage }) => !isPackage),
      skillPackages: skills.filter(({ isPackage }) => isPackage),
      routines: bot.routines,
      related: inCategory(bot.categoryId)
        .filter((other) => other !== bot)
        .map(cardOf),
      bindStatus: 'UNBOUND',
    }
  })
  server.on(`POST ${PATH}/bots/:id/recruit`, (call) => {
    const { tenant } = accounts.authorize(call)
    const { id } = find(call)
    const key = recruitment(tenant.id, id)
    // Recruiting again keeps the first id, so a repeated request gets the same `recruitId`.
    market.recruited[key] ??= randomUUID()
    store.save(TABLE)
    return { recruitId: market.recruited[key], botId: id, status: 'ACTIVE', bindStatus: 'UNBOUND' }
  })
  server.on(`POST ${PATH}/my-bots`, async (call) => {
    const { account, tenant } = accounts.authorize(call)
    const id = randomUUID()
    // The upload is read and checked before `unshift` runs, so a refused one adds nothing. Adding
    // at the front keeps the newest first, which `featured` and the sections rely on.
    market.bots.unshift({ id, createBy: account.id, providerName: tenant.name, ...(await readUpload(call)) })
    store.save(TABLE)
    return id
  })
  server.on(`PUT ${PATH}/my-bots/:id`, async (call) => {
    const { account } = accounts.authorize(call)
    const bot = find(call)
    if (bot.createBy !== account.id) throw new Refusal(403, '只能替换自己上传的 Bot。')
    // Changes the stored bot in place, so it keeps its position. Its id, owner and provider
    // survive because `readUpload` returns none of them, and existing recruitments still point to
    // it.
    Object.assign(bot, await readUpload(call))
    store.save(TABLE)
  })

  function inCategory(id: string): MarketBot[] {
    return market.bots.filter(({ categoryId }) => categoryId === id)
  }

  function find({ params }: Call): MarketBot {
    const bot = market.bots.find(({ id }) => id === params.id)
    if (!bot) throw new Refusal(404, '这个 Bot 已下架。')
    return bot
  }

  // Authorises once and returns a mapper bound to the caller's organisation, so `recruited` tells
  // whether that organisation has the bot, not whether anybody has.
  function cardsFor(call: Call) {
    const { tenant } = accounts.authorize(call)
    return ({ id, categoryId, name, intro, creatorName, createBy, providerName, iconShape, iconColor }: MarketBot) => {
      const category = CATEGORIES.find((one) => one.id === categoryId)!
      const recruited = recruitment(tenant.id, id) in market.recruited
      const named = { categoryCode: category.code, categoryName: category.name, creatorName, createBy, providerName }
      return { id, name, intro, ...named, iconShape, iconColor, recruited }
    }
  }
}

function recruitment(tenantId: string, botId: string): string {
  return `${tenantId} ${botId}`
}

/**
 * Query values arrive as text, hence the coercion. A missing field takes its default, but an empty
 * `pageNo=` becomes 0 and is refused.
 */
const Query = z.object({
  pageNo: z.coerce.number().int().min(1).default(1),
  pageSize: z.coerce.number().int().min(1).max(100).default(12),
  categoryCode: z.string().default(''),
  keyword: z.string().default(''),
})

function readQuery({ url }: Call) {
  const query = Query.safeParse(Object.fromEntries(url.searchParams)).data
  if (!query) throw new Refusal(400, '查询条件不正确。')
  return query
}

/**
 * Trimmed before its length is checked, so blanks alone are refused.
 */
const text = z.string().trim().min(1)
const Upload = z.object({
  creatorName: text.max(64),
  botName: text,
  intro: z.string().default(''),
  categoryId: z.literal(
    CATEGORIES.map(({ id }) => id),
    '分类不存在',
  ),
  iconShape: z.literal(ICON_SHAPES, '图标形状不合法'),
  iconColor: z.string().regex(ICON_COLOR, '图标颜色不合法'),
  content: z.object({
    rolePosition: text,
    allowCreateBot: z.boolean().default(false),
    allowGroupChat: z.boolean().default(false),
    memories: z
      .array(z.object({ content: text }))
      .max(20)
      .default([]),
    skills: z
      .array(z.object({ capabilityId: text }))
      .max(20)
      .default([]),
    routines: z
      .array(z.object({ routineName: text, scheduleDesc: text, actionDesc: text }))
      .max(20)
      .default([]),
  }),
})

/**
 * Fields that the schema does not name are dropped by zod, so a client cannot set `id` or
 * `createBy` through the form. Of several mistakes only the first is reported, with status 400 and
 * code 40001.
 */
async function readUpload(call: Call): Promise<Omit<MarketBot, 'id' | 'createBy' | 'providerName'>> {
  const { data, error } = Upload.safeParse(await call.json())
  if (!data) throw new Refusal(400, error.issues[0]!.message, 40001)
  const { botName, content, ...rest } = data
  const { rolePosition, memories, skills, routines, ...permissions } = content
  return {
    ...rest,
    ...permissions,
    name: botName,
    position: rolePosition,
    memories: memories.map((memory) => memory.content),
    capabilities: skills.map(({ capabilityId }) => capabilityId),
    routines: routines.map(({ routineName: name, scheduleDesc: schedule, actionDesc: action }) => ({
      name,
      schedule,
      action,
    })),
  }
}
