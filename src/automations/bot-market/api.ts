/*
 * Offers the bot market's operations on behalf of one signed-in account. `scope` captures who that
 * is, and each request goes through `ask`, which hands `askMarket` a check that the account is
 * still the same. Answers are then parsed by the readers. Two memories tied to the owner are
 * shared by the calls: recent details, and icons as lists have shown them. Publishing differs from
 * reading in that an unclear outcome is returned as "unknown" instead of thrown, so that nobody
 * repeats it blindly.
 */
import { hash } from 'node:crypto'
import type { RequestIdentity, VelquarinProvider } from 'kvr-plugin-velquarin-provider'
import { AccountMemory } from './account-memory.ts'
import type {
  BotMarketCategory,
  BotMarketDetail,
  BotMarketHome,
  BotMarketPage,
  BotMarketRecruitment,
} from './answers.ts'
import {
  assertMarketId,
  isMarketId,
  readCategories,
  readDetail,
  readHome,
  readPage,
  readRecruitment,
} from './answers.ts'
import type { BotMarketIcon } from './avatar.ts'
import { marketUploadIcon } from './avatar.ts'
import { askMarket, MarketRefusal, UnconfirmedUpload } from './requests.ts'
import type { BotMarketUpload } from './upload.ts'
import { marketUploadPayload } from './upload.ts'

/** For whom the market is asked. It has the user's token, so it stays in this process. */
export interface BotMarketOwner {
  /** Tells accounts apart without naming them. */
  ownerKey: string
  userId?: string
  accountName?: string
  identity: RequestIdentity
  provider: AccountProvider
  origin: string
}

export type AccountProvider = Pick<VelquarinProvider, 'siteBaseUrl'> & {
  auth: Pick<VelquarinProvider['auth'], 'snapshot' | 'requestIdentity' | 'isCurrentRequest' | 'invalidateFromGateway'>
}

/** "unknown": the market may have it or not, and the user should look there before another attempt. */
export type BotMarketPublishResult = { status: 'published'; id: string } | { status: 'unknown'; message: string }

export interface BotMarketQuery {
  pageNo?: number
  pageSize?: number
  categoryCode?: string
  keyword?: string
}

/** The market of bots. Without an owner a call is for whoever is signed in; with one it fails once that is another. */
export type BotMarketApi = ReturnType<typeof createBotMarketApi>

const SWITCHED = '登录账号或企业已切换，请重新打开招募大厅。'
const DETAIL_LIFETIME_MS = 30_000

export function createBotMarketApi(getProvider: () => AccountProvider | undefined, request: typeof fetch = fetch) {
  // Holds promises, not results, so calls made while a request is pending share it.
  const details = new AccountMemory<Promise<unknown>>(32, DETAIL_LIFETIME_MS)
  /** As lists have shown them: a bot looks the same when it is opened. */
  const icons = new AccountMemory<BotMarketIcon>(256)

  function scope(expectedOwnerKey?: string): BotMarketOwner {
    const provider = getProvider()
    const { status, user } = provider?.auth.snapshot() ?? {}
    const identity = provider?.auth.requestIdentity()
    if (!provider || status !== 'authenticated' || !identity) throw new Error('请先登录并选择企业，再打开招募大厅。')
    const origin = provider.siteBaseUrl.replace(/\/+$/, '')
    // The token is the last resort: with neither id nor phone, a new token means a new key.
    const account = [origin, identity.tenantId, user?.id ?? user?.phone ?? identity.token]
    const ownerKey = hash('sha256', JSON.stringify(account))
    if (expectedOwnerKey !== undefined && expectedOwnerKey !== ownerKey) throw new Error(SWITCHED)
    return { ownerKey, userId: user?.id, accountName: user?.name, identity, provider, origin }
  }

  function assertCurrent({ provider, identity }: BotMarketOwner): void {
    // Both must hold: a replaced provider object is a switch too, even if the old one still
    // accepts the identity.
    if (getProvider() !== provider || !provider.auth.isCurrentRequest(identity)) throw new Error(SWITCHED)
  }

  function assertUploadAllowed(owner: BotMarketOwner): void {
    assertCurrent(owner)
    const { status, tenant } = owner.provider.auth.snapshot()
    // The tenant now selected must be the one that the captured identity belongs to, or the bot
    // would be published for another.
    const isAllowed = status === 'authenticated' && tenant?.id === owner.identity.tenantId
    if (!isAllowed) throw new Error('请先登录并选择企业，再上传 Bot。')
  }

  function ask(owner: BotMarketOwner, route: string, body?: object): Promise<unknown> {
    return askMarket(owner, route, { body, assertCurrent: () => assertCurrent(owner), request })
  }

  function rememberIcons(owner: BotMarketOwner, cards: (BotMarketIcon & { id: string })[]): void {
    for (const { id, iconShape, iconColor } of cards) icons.set(id, owner, { iconShape, iconColor })
  }

  return {
    /** With a key it fails for everybody else. */
    scope,
    assertCurrent,
    assertUploadAllowed,
    validateUpload: marketUploadPayload,
    uploadIcon: marketUploadIcon,

    // The default is evaluated at each call. If nobody is signed in, the promise rejects; nothing
    // is thrown at the caller directly.
    async categories(owner = scope()): Promise<BotMarketCategory[]> {
      return readCategories(await ask(owner, 'GET /categories'))
    },

    async home(owner = scope()): Promise<BotMarketHome> {
      const home = readHome(await ask(owner, 'GET /home'))
      // Featured cards come last, so they win over the same bot in a section and are the last to
      // be dropped when the memory is full.
      rememberIcons(owner, [...home.sections.flatMap(({ bots }) => bots), ...home.featured])
      return home
    },

    async search(query: BotMarketQuery, owner = scope()): Promise<BotMarketPage> {
      const pageNum = Math.max(1, wholeNumber(query.pageNo) ?? 1)
      // Size 500 becomes 100 and 0 becomes 1; a fraction or a negative number counts as not given
      // and becomes 12.
      const pageSize = Math.min(100, Math.max(1, wholeNumber(query.pageSize) ?? 12))
      const wanted = new URLSearchParams({ pageNo: `${pageNum}`, pageSize: `${pageSize}` })
      const categoryCode = query.categoryCode?.trim().slice(0, 100)
      const keyword = query.keyword?.trim().slice(0, 200)
      if (categoryCode) wanted.set('categoryCode', categoryCode)
      if (keyword) wanted.set('keyword', keyword)
      const page = readPage(await ask(owner, `GET /bots?${wanted}`), { pageNum, pageSize }, owner.userId)
      rememberIcons(owner, page.list)
      return page
    },

    /** From the last half minute, unless it has to be `fresh`. */
    async detail(id: string, owner = scope(), { fresh = false } = {}): Promise<BotMarketDetail> {
      // A remembered answer would involve no request, and so no check by `ask`.
      assertCurrent(owner)
      assertMarketId(id)
      const known = details.get(id, owner)
      const found = (!fresh && known) || ask(owner, `GET /bots/${id}`)
      // Stored before the wait, so that a second caller finds it. A known promise isn't stored
      // again, which would extend its half minute.
      if (found !== known) details.set(id, owner, found)
      try {
        const data = await found
        // The account may have changed during the wait, also when the promise came from memory.
        assertCurrent(owner)
        // Memory keeps the raw answer and each call parses it, so an icon seen in a list since
        // then still counts.
        const detail = readDetail(data, id, icons.get(id, owner))
        rememberIcons(owner, detail.related)
        return detail
      } catch (cause) {
        // Passing `found` spares a newer request that has taken its place in the meantime.
        details.delete(id, found)
        throw cause
      }
    },

    async recruit(id: string, owner = scope()): Promise<BotMarketRecruitment> {
      assertMarketId(id)
      const data = await ask(owner, `POST /bots/${id}/recruit`)
      // The remembered detail still says "not recruited". It goes before parsing, which may throw
      // although the market has accepted.
      details.delete(id)
      return readRecruitment(data, id)
    },

    async upload(input: unknown, owner = scope()): Promise<BotMarketPublishResult> {
      assertUploadAllowed(owner)
      const body = marketUploadPayload(input)
      const message = '服务器已接收上传，但没有返回有效 Bot ID。请先检查招募大厅，避免重复上传。'
      return publish(body, async () => {
        const id = await ask(owner, 'POST /my-bots', body)
        // The request went through, so a missing or malformed id is an open question, not a
        // failure.
        return isMarketId(id) ? { status: 'published', id } : { status: 'unknown', message }
      })
    },

    /** Replaces a bot that the account has published. */
    async update(id: string, input: unknown, owner = scope()): Promise<BotMarketPublishResult> {
      assertMarketId(id)
      assertUploadAllowed(owner)
      const body = marketUploadPayload(input)
      const message = '替换接口返回了非预期的成功响应。请先检查招募大厅中的目标 Bot，再决定是否重试。'
      const result = await publish(body, async () => {
        const data = await ask(owner, `PUT /my-bots/${id}`, { ...body, id })
        return data === null ? { status: 'published', id } : { status: 'unknown', message }
      }).finally(() => {
        // Runs on errors too: an unconfirmed replacement may have taken effect, and then neither
        // the old detail nor the old icon is true.
        details.delete(id)
        icons.delete(id)
      })
      if (result.status === 'unknown') return { ...result, message: asReplacement(result.message) }
      // Has to follow the cleanup above, which would otherwise remove the new icon.
      rememberIcons(owner, [{ ...body, id }])
      return result
    },
  }
}

/**
 * Sorts what `send` throws: an unconfirmed upload becomes an "unknown" result, a refusal becomes
 * an error with its diagnostic, and others, such as a switched account, pass unchanged.
 */
async function publish(
  { iconShape, iconColor }: BotMarketUpload,
  send: () => Promise<BotMarketPublishResult>,
): Promise<BotMarketPublishResult> {
  try {
    return await send()
  } catch (cause) {
    if (cause instanceof UnconfirmedUpload) return { status: 'unknown', message: cause.message }
    if (!(cause instanceof MarketRefusal)) throw cause
    const { message, diagnostic } = cause
    // Keyed by the market's exact wording; a refusal worded differently is shown as it came, with
    // the diagnostic added.
    const known = new Map([
      [
        '图标形状不合法',
        `市场服务尚不支持当前头像类型（iconShape：${iconShape}）。请让 Java 端支持客户端内置图标 ID 后重试。`,
      ],
      [
        '图标颜色不合法',
        `市场服务尚不支持当前头像颜色（iconColor：${iconColor}）。请让 Java 端支持客户端颜色 ID 或 #RRGGBB 后重试。`,
      ],
    ])
    throw new Error(known.get(message) ?? `${message}（${diagnostic}）`, { cause })
  }
}

function asReplacement(message: string): string {
  // '重复公开上传' first becomes '重复公开替换', and the second step shortens that to '重复替换'.
  return message.replaceAll('上传', '替换').replace('重复公开替换', '重复替换')
}

function wholeNumber(value: unknown): number | undefined {
  // Numeric strings such as '3' are refused too; 0 passes and is raised by the callers.
  return Number.isSafeInteger(value) && (value as number) >= 0 ? (value as number) : undefined
}
