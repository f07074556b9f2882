import { randomBytes, timingSafeEqual } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'

// One for the whole process, so that open pages survive when the plugin is loaded anew.
const launchToken = randomBytes(32).toString('base64url')

const PARAMETER = 'kvr-token'

/** Decides who may use the connection: pages of our own origin that were opened with the launch token. */
export class Admission {
  readonly #origin: URL
  readonly #cookie: string

  constructor(origin: string) {
    this.#origin = new URL(origin)
    // Browsers share cookies between the ports of one machine; two hosts must not log each other out.
    this.#cookie = `kvr-launch-${this.#origin.port || '80'}`
  }

  withToken(address: string): string {
    const url = new URL(address)
    url.searchParams.set(PARAMETER, launchToken)
    return url.href
  }

  /** A token in the address also becomes the cookie of everything that the page asks for later. */
  admits(request: IncomingMessage, response: ServerResponse): boolean {
    const { host, origin } = request.headers
    if (host !== this.#origin.host || (origin !== undefined && origin !== this.#origin.origin)) return false
    const query = new URLSearchParams(request.url?.split('?')[1])
    if (isLaunchToken(query.get(PARAMETER))) {
      response.setHeader('set-cookie', `${this.#cookie}=${launchToken}; Path=/; HttpOnly; SameSite=Strict`)
      return true
    }
    return this.hasCookie(request) && (origin !== undefined || isOwnRead(request))
  }

  admitsSocket(request: IncomingMessage): boolean {
    const { host, origin } = request.headers
    return host === this.#origin.host && origin === this.#origin.origin && this.hasCookie(request)
  }

  hasCookie(request: IncomingMessage): boolean {
    const cookies = (request.headers.cookie ?? '').split(/; */)
    return cookies.some((cookie) => cookie.startsWith(`${this.#cookie}=`) && isLaunchToken(cookie.split('=')[1]))
  }
}

/** Browsers leave `Origin` out of plain reads and say in another header where those come from. */
function isOwnRead({ method, headers }: IncomingMessage): boolean {
  const from = headers['sec-fetch-site'] ?? 'none'
  return (method === 'GET' || method === 'HEAD') && (from === 'same-origin' || from === 'none')
}

function isLaunchToken(text: string | null | undefined): boolean {
  const given = Buffer.from(text ?? '')
  const expected = Buffer.from(launchToken)
  return given.length === expected.length && timingSafeEqual(given, expected)
}
