import { legibleProse } from '@kestrove-ai/kvr-api-remotes'
import type { Target } from './http.ts'

const LONGEST = 300

/** Where endpoints put their own words, the most telling first: a gateway quotes the service behind it. */
const FIELDS = [
  'metadata',
  'raw',
  'error',
  'errors',
  'message',
  'detail',
  'msg',
  'error_msg',
  'error_description',
  'base_resp',
  'status_msg',
  'description',
]

/** An endpoint's own words for a failure, as the end of a sentence. Some repeat the key in them. */
export function reasonOf(body: unknown, { key }: Pick<Target, 'key'>): string {
  const words = wordsIn(body)
  if (!words) return '.'
  const text = legibleProse((key ? words.replaceAll(key, '***') : words).replace(/\s+/g, ' ').trim()).slice(0, LONGEST)
  return `: ${text}${/[.!?。！？]$/.test(text) ? '' : '.'}`
}

/** JSON as data; any other text as it is, unless it is a page. */
export function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return /^\s*</.test(text) ? undefined : text
  }
}

/** Some call a wrong key a bad request. */
export function isAboutKey(text: string): boolean {
  return /(invalid|incorrect|wrong|missing|no|expired).{0,12}api.?key|api.?key.{0,12}(not valid|invalid|incorrect|expired|required|missing)/i.test(
    text,
  )
}

export function isUnpaid(text: string): boolean {
  return /insufficient.{0,20}(balance|quota|credit|fund)|余额不足|欠费/i.test(text)
}

function wordsIn(body: unknown, depth = 0): string | undefined {
  if (depth > 8) return undefined
  if (typeof body === 'string') {
    const text = body.trim()
    // Some quote the answer of another service as text.
    return (/^[[{]/.test(text) && wordsIn(parsed(text), depth + 1)) || text || undefined
  }
  if (typeof body !== 'object' || body === null) return undefined
  // Some say "success" with each answer.
  if ('status_code' in body && body.status_code === 0) return undefined
  const inner = Array.isArray(body) ? body.slice(0, 3) : FIELDS.map((field) => (body as Record<string, unknown>)[field])
  const found = inner.map((value) => wordsIn(value, depth + 1)).filter((words) => words !== undefined)
  return Array.isArray(body) ? found.join('; ') || undefined : found[0]
}
