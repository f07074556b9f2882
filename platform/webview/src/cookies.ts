import type { ProtocolSession } from './browser/protocol.ts'
import type { Cookie } from './contract.ts'

type Storage = (operation: string, parameters?: Record<string, unknown>) => Promise<any>

/** A cookie as the browser tells of it. */
interface StoredCookie {
  name: string
  value: string
  /** Begins with a dot when the hosts below it get the cookie too. */
  domain: string
  path: string
  secure: boolean
  httpOnly: boolean
  sameSite?: keyof typeof SAME_SITE
  /** -1 for one that ends with the browser. */
  expires: number
  sourceScheme: string
  sourcePort: number
}

const SAME_SITE = { None: 'none', Lax: 'lax', Strict: 'strict' } as const

/** The cookies of one storage session. */
export class CookieJar {
  readonly #storage: Storage
  readonly #portsKeepCookies: boolean

  constructor(storage: Storage, portsKeepCookies: boolean) {
    this.#storage = storage
    this.#portsKeepCookies = portsKeepCookies
  }

  async read(url: string): Promise<Cookie[]> {
    const { protocol, pathname } = new URL(url)
    return (await this.#of(url))
      .filter(({ secure, path }) => (!secure || protocol === 'https:') && isBelow(pathname, path))
      .map(({ sameSite, expires, name, value, path, secure, httpOnly }) => ({
        url,
        name,
        value,
        path,
        secure,
        httpOnly,
        sameSite: sameSite && SAME_SITE[sameSite],
        expirationDate: expires < 0 ? undefined : expires,
      }))
  }

  async store({ expirationDate, sameSite, ...cookie }: Cookie): Promise<void> {
    const { protocol, port } = new URL(cookie.url)
    const secure = protocol === 'https:'
    const fields = {
      ...cookie,
      sameSite: Object.entries(SAME_SITE).find(([, name]) => name === sameSite)?.[0],
      expires: expirationDate,
      // Otherwise it would belong to the scheme's usual port.
      sourceScheme: secure ? 'Secure' : 'NonSecure',
      sourcePort: Number(port) || (secure ? 443 : 80),
    }
    await this.#storage('setCookies', { cookies: [fields] })
    // The browser drops a cookie that it doesn't like without a word.
    const stored = (await this.#of(cookie.url)).some(
      ({ name, value }) => name === cookie.name && value === cookie.value,
    )
    if (!stored) throw new Error(`The browser did not store the cookie "${cookie.name}"`)
  }

  async remove(url: string, name: string): Promise<void> {
    const cookies = (await this.#of(url))
      .filter((cookie) => cookie.name === name)
      .map(({ domain, path, secure, sourceScheme, sourcePort }) => ({
        name,
        domain,
        path,
        secure,
        sourceScheme,
        sourcePort,
        value: '',
        expires: 1,
      }))
    if (cookies.length) await this.#storage('setCookies', { cookies })
  }

  /** Whatever its path is. */
  async #of(url: string): Promise<StoredCookie[]> {
    const { hostname, port, protocol } = new URL(url)
    const { cookies }: { cookies: StoredCookie[] } = await this.#storage('getCookies')
    return cookies.filter(({ domain, sourcePort }) =>
      domain.startsWith('.')
        ? `.${hostname}`.endsWith(domain)
        : domain === hostname &&
          (!this.#portsKeepCookies || sourcePort === (Number(port) || (protocol === 'https:' ? 443 : 80))),
    )
  }
}

/** A cookie that ends with the browser, as another browser takes it. */
export type SessionCookie = Omit<StoredCookie, 'domain' | 'expires'> & ({ domain: string } | { url: string })

export async function sessionCookies(browser: ProtocolSession): Promise<SessionCookie[]> {
  const { cookies }: { cookies: StoredCookie[] } = await browser.send('Storage.getCookies')
  return cookies
    .filter(({ expires }) => expires < 0)
    .map(({ domain, expires: _, ...cookie }) => {
      if (domain.startsWith('.')) return { ...cookie, domain }
      // With a domain it would also go to the hosts below.
      return { ...cookie, url: `${cookie.secure ? 'https' : 'http'}://${domain}${cookie.path}` }
    })
}

function isBelow(pathname: string, path: string): boolean {
  return pathname === path || pathname.startsWith(path.endsWith('/') ? path : `${path}/`)
}
