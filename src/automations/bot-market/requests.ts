import { isRecord, parseJson } from '../../common/records.ts'
import { textWithin } from '../../common/text-within.ts'
import type { BotMarketOwner } from './api.ts'

/** Perhaps something was published, perhaps not. */
export class UnconfirmedUpload extends Error {}

/** The market has said no, in its own words for the user. */
export class MarketRefusal extends Error {
  /** What its maker would want to know of a refused upload. */
  readonly diagnostic: string | undefined

  constructor(message: string, diagnostic?: string) {
    super(message)
    this.diagnostic = diagnostic
  }
}

const TIMEOUT_MS = 15_000
const MAX_ANSWER_BYTES = 16 * 1024 * 1024
const MOST_LETTERS = 500

/**
 * Answers the `data` of the market's answer. A request with a body publishes something. `assertCurrent` fails when
 * another account has taken the place of the owner: nobody gets what was meant for somebody else.
 */
export async function askMarket(
  { origin, identity, provider }: BotMarketOwner,
  route: string,
  { body, assertCurrent, request }: { body?: object; assertCurrent: () => void; request: typeof fetch },
): Promise<unknown> {
  assertCurrent()
  const [method, path] = route.split(' ')
  const legible = (value: unknown) =>
    typeof value === 'string' ? value.trim().replaceAll(identity.token, '[已隐藏]').slice(0, MOST_LETTERS) : ''
  let response: Response
  let answer: unknown
  try {
    response = await request(`${origin}/api/site/v1/bot-market${path}`, {
      method,
      headers: {
        accept: 'application/json',
        authorization: `Bearer ${identity.token}`,
        'client-id': identity.tenantId,
        ...(body && { 'content-type': 'application/json' }),
      },
      body: body && JSON.stringify(body),
      cache: 'no-store',
      // The token is for the market alone.
      redirect: 'error',
      signal: AbortSignal.timeout(TIMEOUT_MS),
    })
    answer = parseJson(await textWithin(response, MAX_ANSWER_BYTES))
  } catch (cause) {
    if (body) throw unconfirmed(failureWords(cause as Error, legible))
    assertCurrent()
    throw new Error('无法连接招募大厅，请检查网络后重试。', { cause })
  }
  try {
    assertCurrent()
  } catch (switched) {
    throw body ? new UnconfirmedUpload('账号已切换，上传结果未确认；请切回原企业检查招募大厅。') : switched
  }

  const { status, ok } = response
  const envelope = isRecord(answer) ? answer : undefined
  const message = legible(envelope?.message)
  const hasCode = typeof envelope?.code === 'string' || typeof envelope?.code === 'number'
  const code = hasCode ? `，业务码 ${legible(String(envelope.code))}` : ''
  if (body && (status >= 500 || !envelope)) {
    const reason = envelope ? message && `：${message}` : '，响应不是有效的 JSON 对象'
    throw unconfirmed(`上传接口返回 HTTP ${status}${code}${reason}。`)
  }
  const isDone = envelope?.success === true
  if (status === 401 || (!isDone && (envelope?.code === 401 || envelope?.code === '401'))) {
    await provider.auth.invalidateFromGateway(identity)
    throw new Error('登录已失效，请重新登录。')
  }
  if (ok && isDone) return envelope.data
  throw new MarketRefusal(message || '招募大厅请求失败，请稍后重试。', body && `HTTP ${status}${code}`)
}

function unconfirmed(reason: string): UnconfirmedUpload {
  return new UnconfirmedUpload(`${reason} 上传结果未确认，请先在招募大厅检查，避免重复公开上传。`)
}

function failureWords({ name, message, cause }: Error, legible: (value: unknown) => string): string {
  if (name === 'TimeoutError' || name === 'AbortError') return '上传请求超时（15 秒）。'
  const code = legible((cause as NodeJS.ErrnoException | undefined)?.code)
  return `上传网络连接失败${code && `（${code}）`}：${legible(message) || '连接中断或无法访问服务器'}。`
}
