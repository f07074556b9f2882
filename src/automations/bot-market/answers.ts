/*
 * Turns the market's untyped answers into typed objects, or fails with one message fit for the
 * user. Zod schemas hold the shapes, and the readers pass them to `read`, which throws the first
 * issue. Display fields are lenient: a bad text or flag falls back to a default. Ids and list
 * structure are strict, so one bad id fails the whole answer. Cards get their icon from
 * `marketIcon` during parsing, a detail only afterwards in `readDetail`.
 */
import { z } from 'zod'
import type { BotMarketIcon } from './avatar.ts'
import { marketIcon } from './avatar.ts'

const INVALID_DATA = '招募大厅返回的数据无效，请稍后重试。'
const INVALID_ID = 'Bot 标识无效，请重新打开招募大厅。'

/** What is wrong with a text is left out. */
const text = z.string().trim().catch('')
/**
 * Lets whatever arrives pass, so a strange icon can't fail a card; `marketIcon` decides what is
 * shown.
 */
const anything = z.unknown().optional()
/**
 * Only real booleans count: 'yes' reads as false.
 */
const flag = z.boolean().catch(false)
/**
 * Without slashes and dots an id can stand in a route such as `/bots/${id}` and not change the
 * path; '../my-bots' fails here.
 */
const marketId = z.string(INVALID_ID).regex(/^[\w-]{1,160}$/, INVALID_ID)
const name = text.transform((value) => value || '未命名 Bot')
const count = z.int().min(0)
/**
 * Null or missing becomes an empty list, but an object in its place, or one bad member, still
 * fails.
 */
const list = <Member extends z.ZodType>(member: Member) =>
  z
    .array(member)
    .nullish()
    .transform((members) => members ?? [])

const CardFields = z.object({
  id: marketId,
  categoryCode: text,
  categoryName: text,
  name,
  intro: text,
  creatorName: text,
  providerName: text,
  recruited: flag,
  iconShape: anything,
  iconColor: anything,
})
const Card = CardFields.transform((card) => ({ ...card, ...marketIcon(card) }))
/** `createBy` is the user who has published the bot. */
const FoundCard = CardFields.extend({ createBy: anything }).transform((card) => ({ ...card, ...marketIcon(card) }))
const Category = z.object({ id: marketId, code: text, name: text })
/**
 * The cut to four follows parsing, so a bad id in a fifth featured card still fails the answer.
 */
const Home = z.object({
  categories: list(Category),
  featured: list(Card).transform((cards) => cards.slice(0, 4)),
  sections: list(z.object({ categoryCode: text, categoryName: text, bots: list(Card) })).transform((sections) =>
    sections.filter(({ categoryCode, bots }) => categoryCode && bots.length),
  ),
})
const Page = z.object({
  list: list(FoundCard),
  total: count.catch(0),
  pages: count.catch(0),
  pageNum: count.optional().catch(undefined),
  pageSize: count.optional().catch(undefined),
})
const Capability = z.object({ capabilityId: marketId, name: text, description: text })
const bindStatus = z.enum(['BOUND', 'UNBOUND']).catch('UNBOUND')
/**
 * Icons stay raw here because `readDetail` must tell a missing one from a strange one. Blank
 * memories go: [' ', 7, 'Tea'] leaves ['Tea'].
 */
const Detail = z.object({
  id: marketId,
  name,
  intro: text,
  description: text,
  creatorName: text,
  providerName: text,
  allowCreateBot: flag,
  allowGroupChat: flag,
  role: z
    .object({ position: text })
    .nullish()
    .transform((role) => (role?.position ? role : null)),
  memories: list(text).transform((memories) => memories.filter(Boolean)),
  skills: list(Capability),
  skillPackages: list(Capability),
  routines: list(z.object({ name: text, schedule: text, action: text })),
  related: list(Card),
  recruited: flag,
  bindStatus,
  iconShape: anything,
  iconColor: anything,
})

/** A bot in a list of the market. */
export type BotMarketCard = z.output<typeof Card>
export type BotMarketCategory = z.output<typeof Category>
export type BotMarketHome = z.output<typeof Home>
/** Everything that the market tells of a bot. */
export type BotMarketDetail = Omit<z.output<typeof Detail>, keyof BotMarketIcon> & BotMarketIcon

export interface BotMarketPage {
  list: (BotMarketCard & { uploadedByMe: boolean })[]
  total: number
  pageNum: number
  pageSize: number
  pages: number
}

export interface BotMarketRecruitment {
  recruitId: string
  botId: string
  status: 'ACTIVE'
  bindStatus: 'BOUND' | 'UNBOUND'
}

export function isMarketId(value: unknown): value is string {
  return marketId.safeParse(value).success
}

export function assertMarketId(value: unknown): asserts value is string {
  read(marketId, value)
}

export function readCategories(data: unknown): BotMarketCategory[] {
  return read(list(Category), data)
}

export function readHome(data: unknown): BotMarketHome {
  return read(Home, data)
}

/** `asked` is what counts when the answer doesn't say it; `userId` is who may have published some of the bots. */
export function readPage(
  data: unknown,
  asked: Pick<BotMarketPage, 'pageNum' | 'pageSize'>,
  userId: string | undefined,
): BotMarketPage {
  const { list, total, pages, pageNum = asked.pageNum, pageSize = asked.pageSize } = read(Page, data)
  // Without the check of `userId`, an unknown user and a bot without `createBy` would match as
  // undefined.
  const cards = list.map(({ createBy, ...card }) => ({ ...card, uploadedByMe: Boolean(userId) && createBy === userId }))
  return { list: cards, total, pageNum, pageSize, pages }
}

/** About the bot with this id. `seen` is the icon that a list has shown; it counts where the answer has none. */
export function readDetail(data: unknown, id: string, seen: BotMarketIcon | undefined): BotMarketDetail {
  // An answer about another bot fails instead of being shown under this id.
  const detail = read(Detail.extend({ id: z.literal(id) }), data)
  const isMissing = (value: unknown) => value == null || (typeof value === 'string' && !value.trim())
  const icon = {
    iconShape: isMissing(detail.iconShape) ? seen?.iconShape : detail.iconShape,
    iconColor: isMissing(detail.iconColor) ? seen?.iconColor : detail.iconColor,
  }
  return { ...detail, ...marketIcon({ id, ...icon }) }
}

export function readRecruitment(data: unknown, botId: string): BotMarketRecruitment {
  const shape = { recruitId: marketId, botId: z.literal(botId), status: z.literal('ACTIVE'), bindStatus }
  return read(z.object(shape), data)
}

function read<Shape extends z.ZodType>(shape: Shape, data: unknown): z.output<Shape> {
  // Fills in only where a schema has no message of its own, so a bad id keeps `INVALID_ID`.
  const result = shape.safeParse(data, { error: () => INVALID_DATA })
  if (!result.success) throw new Error(result.error.issues[0]!.message)
  return result.data
}
