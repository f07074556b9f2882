import { createHash, randomBytes } from 'node:crypto'
import type { ServicesBase } from '../index.ts'
import { escapeHtml, sendPage } from '../plain-page.ts'
import { type Call, Refusal, WRITTEN } from '../server.ts'

/** Whoever has scanned a code. Here a WeChat account is its name. */
export interface WechatUser {
  nickname: string
}

const CODE_LIFETIME_MS = 5 * 60 * 1000
const CALLBACK_PATH = '/app/app'

/**
 * What WeChat does for a sign-in: shows a code, lets somebody scan it, and sends the page on to the application with
 * a code of its own. Scanning is a button here. Answers who stands behind such a code, once.
 */
export function wechatPlatform({ server, url }: ServicesBase): (code: string) => WechatUser | undefined {
  const scans = new Map<string, { user: WechatUser; expiresAt: number }>()

  server.on('GET /wechat/scan', (call) => {
    const { state } = requestOf(call.url.searchParams, url())
    return sendPage(call, '微信登录', scanPage(state, call.url.search))
  })
  server.on('POST /wechat/scan', async (call) => {
    const { state, callback } = requestOf(call.url.searchParams, url())
    const nickname = new URLSearchParams((await call.bytes()).toString('utf8')).get('nickname')?.trim()
    if (!nickname) throw new Refusal(400, '请填写微信昵称。')
    const code = randomBytes(16).toString('base64url')
    scans.set(code, { user: { nickname }, expiresAt: Date.now() + CODE_LIFETIME_MS })
    callback.search = new URLSearchParams({ code, state }).toString()
    call.response.writeHead(303, { location: callback.href, 'cache-control': 'no-store' }).end()
    return WRITTEN
  })
  // The application keeps its window from coming here; a browser gets this far.
  server.on(`GET ${CALLBACK_PATH}`, (call: Call) => sendPage(call, '微信登录', '<p>请回到 Velquarin 客户端继续。</p>'))

  return (code) => {
    const scan = scans.get(code)
    scans.delete(code)
    return scan && scan.expiresAt > Date.now() ? scan.user : undefined
  }
}

/** The code goes to the registered application only, whatever the address says. */
function requestOf(query: URLSearchParams, application: string): { state: string; callback: URL } {
  const state = query.get('state')
  const callback = URL.parse(query.get('redirect_uri') ?? '')
  if (!state || callback?.href !== `${application}${CALLBACK_PATH}`) throw new Refusal(400, '微信登录参数不正确。')
  return { state, callback }
}

function scanPage(state: string, query: string): string {
  return `<style>
  body { padding: 0; text-align: center }
  svg { width: 200px; margin: 12px; border-radius: 8px; background: #fff }
  input, button { font: inherit; padding: .3em .8em; margin: 4px; max-width: 200px }
  button { border: 0; border-radius: 6px; background: #07a35a; color: #fff }
</style>
${drawing(state)}
<form method="post" action="${escapeHtml(query)}">
  <label>微信昵称<br><input name="nickname" value="小明" required maxlength="40"></label><br>
  <button>扫码并确认</button>
</form>`
}

/** Looks like a code to scan. No phone reaches this machine, so it says nothing. */
function drawing(state: string): string {
  const size = 25
  const noise = createHash('shake256', { outputLength: size * size })
    .update(state)
    .digest()
  const eye = (x: number, y: number) =>
    `<path d="M${x} ${y}h7v7h-7zm1 1v5h5v-5zm1 1h3v3h-3z" fill-rule="evenodd"/><path d="M${x + 2} ${y + 2}h3v3h-3z"/>`
  const nearEye = (x: number, y: number) => (x < 8 && (y < 8 || y >= size - 8)) || (x >= size - 8 && y < 8)
  const dots = [...noise].flatMap((byte, at) => {
    const x = at % size
    const y = Math.floor(at / size)
    return byte % 2 && !nearEye(x, y) ? `M${x} ${y}h1v1h-1z` : []
  })
  const eyes = eye(0, 0) + eye(size - 7, 0) + eye(0, size - 7)
  return `<svg viewBox="-2 -2 ${size + 4} ${size + 4}" role="img" aria-label="微信二维码">${eyes}<path d="${dots.join('')}"/></svg>`
}
