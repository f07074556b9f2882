import { AnswerError } from './answer-error.ts'
import type { Endpoint } from './endpoints.ts'

/** An endpoint with its key, as requests go to it. */
export type Target = Pick<Endpoint, 'name' | 'baseUrl'> & { key: string | undefined }

export function headersFor({ name, key }: Omit<Target, 'baseUrl'>): Headers {
  const headers = new Headers()
  try {
    if (key) headers.set('authorization', `Bearer ${key}`)
  } catch {
    // The error would quote the key.
    throw new AnswerError(`The key for ${name} has characters that no key can have. Please enter it again.`)
  }
  return headers
}

export function addressOf(baseUrl: string, path: string): string {
  return `${baseUrl.replace(/\/+$/, '')}/${path}`
}

/** For people: an address can carry a password or a key. */
export function shownAddress(baseUrl: string): string {
  const url = URL.parse(baseUrl)
  return url ? url.origin + url.pathname.replace(/\/+$/, '') : baseUrl
}

/** Set for every failure of the connection, and for no other. */
export function networkCode(error: unknown): string | undefined {
  return ((error as Error).cause as NodeJS.ErrnoException | undefined)?.code
}

/** About so many characters of an answer: a few packed bytes may hold any amount. */
export async function beginningOf({ body }: Response, length: number): Promise<string> {
  const decoder = new TextDecoder()
  let text = ''
  for await (const bytes of body ?? []) {
    text += decoder.decode(bytes, { stream: true })
    if (text.length > length) break
  }
  return text
}
