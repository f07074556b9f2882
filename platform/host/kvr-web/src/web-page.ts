import { createRequire } from 'node:module'
import { decodeUndeclared, runWorker, Unanswered } from '@kestrove-ai/kvr-tools'
import { publicRequests } from './public-requests.ts'

const converter = createRequire(import.meta.url).resolve('@kestrove-ai/kvr-web/page-text')

const MOST_REDIRECTS = 10
/** Enough for nearly every page. */
const MOST_BYTES = 3 * 1024 * 1024

export interface WebPage {
  /** Where redirects have led. */
  url: string
  text: string
  /** The page is longer than anybody reads. */
  isCut: boolean
}

/** A page of the public web as text, with the addresses of its links. */
export async function readWebPage(address: string, signal: AbortSignal, request = publicRequests()): Promise<WebPage> {
  let url = parseAddress(address)
  for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects += 1) {
    const response = await request(url, { signal, headers: HEADERS }).catch((error) => {
      signal.throwIfAborted()
      throw new Unanswered(`${url.host} could not be reached: ${reasonOf(error)}`, { cause: error })
    })
    const next = response.status >= 300 && response.status < 400 ? response.headers.get('location') : null
    if (next === null) return await pageOf(url, response, signal)
    await response.body?.cancel()
    const from = url
    url = parseAddress(next, from)
    // The user has allowed one site to hear what the address says, and no other.
    if (siteOf(url) !== siteOf(from)) throw new Error(`${from} leads to another site. Read that by itself: ${url}`)
  }
  throw new Error(`${address} leads from one address to the next without end.`)
}

function siteOf({ host }: URL): string {
  return host.replace(/^www\./, '')
}

const HEADERS = {
  accept: 'text/html, text/*;q=0.9, application/json;q=0.9, */*;q=0.1',
  // Many servers refuse whoever does not look like a browser at all.
  'user-agent': 'Mozilla/5.0 (compatible; kvr-web)',
}

function parseAddress(address: string, base?: URL): URL {
  const url = URL.parse(address, base)
  if (url?.protocol !== 'http:' && url?.protocol !== 'https:')
    throw new Error(`${address} is no address of a web page.`)
  return url
}

async function pageOf(url: URL, response: Response, signal: AbortSignal): Promise<WebPage> {
  const [type = '', ...parameters] = (response.headers.get('content-type') ?? 'text/html')
    .toLowerCase()
    .split(/\s*;\s*/)
  if (!response.ok) {
    await response.body?.cancel()
    throw new Unanswered(`${url.host} answered with ${response.status}.`)
  }
  if (!/^text\/|[/+](json|xml|javascript|yaml)$/.test(type)) {
    await response.body?.cancel()
    throw new Error(`There is no text at this address, but ${type}.`)
  }
  const { bytes, isCut } = await readBytes(response)
  const isHtml = type === 'text/html' || type === 'application/xhtml+xml'
  const text = decode(bytes, parameters.join(';'), isHtml)
  return { url: url.href, text: isHtml ? await textOf(text, url.href, signal) : text, isCut }
}

async function readBytes(response: Response): Promise<{ bytes: Buffer; isCut: boolean }> {
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of response.body ?? []) {
    chunks.push(chunk)
    size += chunk.length
    // Leaving the loop ends the connection.
    if (size > MOST_BYTES) break
  }
  return { bytes: Buffer.concat(chunks).subarray(0, MOST_BYTES), isCut: size > MOST_BYTES }
}

function decode(bytes: Buffer, parameters: string, isHtml: boolean): string {
  const charset = /charset=["']?([\w-]+)/i
  const declared =
    charset.exec(parameters) ?? (isHtml ? charset.exec(bytes.subarray(0, 1024).toString('latin1')) : null)
  if (!declared) return decodeUndeclared(bytes)
  try {
    return new TextDecoder(declared[1]).decode(bytes)
  } catch {
    // Nobody knows the encoding that the page names.
    return bytes.toString()
  }
}

function textOf(html: string, base: string, signal: AbortSignal): Promise<string> {
  const options = { workerData: { html, base }, resourceLimits: { maxOldGenerationSizeMb: 512 } }
  return runWorker(converter, options, signal)
}

/** By its code where it has one: its words can be those of the other side, such as the names in a certificate. */
function reasonOf(error: Error): string {
  const cause: NodeJS.ErrnoException = error.cause instanceof Error ? error.cause : error
  return cause.code ?? cause.message
}
