const MASK = '****'

const SECRET_FIELD = [
  'access[_-]?token',
  '(?:x[_-])?api[_-]?key',
  'authorization',
  'auth',
  'client[_-]?secret',
  'code',
  'credential',
  'id[_-]?token',
  'password',
  'passwd',
  'private[_-]?key',
  'refresh[_-]?token',
  'secret',
  'session(?:id)?',
  'signature',
  'token',
].join('|')

const COOKIE_HEADER = /\b(set-cookie|cookie)\s*:[^\r\n]*/gi
const COOKIE_LIST = /(set-cookie\\*["']\s*:\s*)\[[^\]]*\]/gi
const WEB_ADDRESS = /https?:\/\/[^\s<>"']*/gi
/** Databases and proxies have addresses too. */
const OTHER_PASSWORD = /(:\/\/[^\s/:@"'<>]*:)[^\s/@"'<>]+(?=@)/g
const SENSITIVE_QUERY_KEY = /auth|code|credential|key|password|secret|signature|token/i
const QUOTED_FIELD = new RegExp(
  String.raw`(?<key>(?<q>["'])(?:${SECRET_FIELD})\k<q>)(?<separator>\s*:\s*)(?:"[^"\\]*(?:\\[\s\S][^"\\]*)*"|'[^'\\]*(?:\\[\s\S][^'\\]*)*')`,
  'gi',
)
const AUTHORIZATION_HEADER = /\bauthorization\s*:\s*([^\r\n]*)/gi
/** One in quotes may have several words. The quotes have backslashes where the text itself was quoted, and no end where it was cut. */
const VALUE = String.raw`(?:(?<open>\\*["']).*?(?:(?<!\\)\k<open>[^\s,;&]*|$)|[^\s,;&]+)`
const NAMED_SECRET = new RegExp(String.raw`\b(${SECRET_FIELD})\b(\s*[:=]\s*)(?!(?:bearer|basic)\b)${VALUE}`, 'gim')
const TOKEN_SHAPES = [
  /\bsk-[A-Za-z0-9]{12,}/g,
  /\b[A-Za-z0-9]{32,}\b/g,
  /bearer\s+[A-Za-z0-9._-]+/gi,
  /basic\s+[A-Za-z0-9+/]+={0,2}/gi,
]

const SECRET_VARIABLE = `(?:${[
  '[A-Z0-9_]*_(?:(?:API|ACCESS|PRIVATE|SECRET)_KEY|TOKEN|SECRET|PASSWORD)',
  'SECRET_KEY',
  '[Aa]ccess[_-]?[Kk]ey[_-]?[Ss]ecret',
  '(?:aws_)?[Ss]ecret[_-]?(?:[Aa]ccess[_-]?)?[Kk]ey',
].join('|')})`
const ASSIGNED_VARIABLE = new RegExp(
  String.raw`\b(${SECRET_VARIABLE})(\s*[:=]\s*)(?!(?:[Bb]earer|[Bb]asic)\b)${VALUE}`,
  'gm',
)
const NESTED_FIELDS = [nestedField(`${SECRET_FIELD}|(?:set-)?cookie`, 'gim'), nestedField(SECRET_VARIABLE, 'gm')]
/** A key in several parts, or what an earlier pass has left of one. */
const DIVIDED_KEY = /\bsk-(?:[\w-]*\*{4}[\w*-]+|[\w-]{12,})/g
/**
 * What is known by its beginning: keys of code hosts and messengers, of shops, payments and models, signed tokens, and
 * keys that fill many lines. Some stand there as earlier passes have left them.
 */
const KNOWN_SHAPES = [
  /\b(?:shp[a-z]{2}|c[ks]|[rs]k_(?:live|test)|whsec|gsk|hf|npm|r8)_[A-Za-z0-9]{20,}/g,
  /\bAIz(?:a[\w-]{30,}|a?[\w-]*\*{4}[\w*-]*)/g,
  /\b[A-Za-z0-9]{3}\*{4}\.[A-Za-z0-9]{16}\b/g,
  /\b(?:gh[opsur]|github_pat|glpat|xox[a-z])[_-][\w*-]{12,}/g,
  /\beyJ[\w*-]+\.[\w*-]+\.[\w*-]*/g,
  /-----BEGIN [A-Z ]*PRIVATE KEY-----[\s\S]*?(?:-----END [A-Z ]*PRIVATE KEY-----|$)/g,
]

/** Takes what looks like a secret out of a text that people or files will see. */
export function maskSecrets(text: string): string {
  const named = text
    .replace(COOKIE_HEADER, `$1: ${MASK}`)
    .replace(WEB_ADDRESS, maskAddress)
    .replace(OTHER_PASSWORD, `$1${MASK}`)
    .replace(QUOTED_FIELD, (match, ...rest) => {
      const { key, separator } = rest.at(-1) as { key: string; separator: string }
      const quote = match.at(-1)
      return `${key}${separator}${quote}${MASK}${quote}`
    })
    .replace(AUTHORIZATION_HEADER, (_match, value: string) => {
      const scheme = /^(?:bearer|basic)\b/i.exec(value)?.[0]
      return `Authorization: ${scheme ? `${scheme} ` : ''}${MASK}`
    })
    .replace(NAMED_SECRET, `$1$2${MASK}`)
  const shaped = TOKEN_SHAPES.reduce((masked, shape) => masked.replace(shape, maskToken), named)
  const complete = NESTED_FIELDS.reduce((masked, field) => masked.replace(field, `$<key>$<open>${MASK}$<open>`), shaped)
    .replace(COOKIE_LIST, '$1[]')
    .replace(ASSIGNED_VARIABLE, `$1$2${MASK}`)
    .replace(DIVIDED_KEY, `sk-${MASK}`)
  return KNOWN_SHAPES.reduce((masked, shape) => masked.replace(shape, maskToken), complete)
}

/**
 * A quoted field in a JSON text that stands inside other JSON texts. Each of them doubles the backslashes,
 * so a quote that ends the value follows as many as the key's quotes do, or a multiple of the next level's more.
 * The value ends with its line when the text was cut.
 */
function nestedField(name: string, flags: string): RegExp {
  return new RegExp(
    String.raw`(?<!\\)(?<key>(?<level>\\*)(?<q>["'])(?:${name})\k<level>\k<q>\s*:\s*)(?<open>\k<level>["']).*?(?:(?<!\\)(?:\k<level>\k<level>\\\\)*\k<open>|$)`,
    flags,
  )
}

function maskAddress(match: string): string {
  // What ends a sentence is no part of the address.
  let end = match.length
  while ('),.;'.includes(match.charAt(end - 1))) end -= 1
  const address = match.slice(0, end)
  if (!URL.canParse(address)) return match
  const url = new URL(address)
  if (url.username) url.username = MASK
  if (url.password) url.password = MASK
  const isSecret = (name: string) => SENSITIVE_QUERY_KEY.test(name)
  const secrets = new Set([...url.searchParams.keys()].filter(isSecret))
  if (secrets.size) {
    // One of each name is left. Changed in place, a long query would be written anew for every parameter.
    const query = [...url.searchParams].filter(([name]) => !isSecret(name) || secrets.delete(name))
    url.search = `${new URLSearchParams(query.map(([name, value]) => [name, isSecret(name) ? MASK : value]))}`
  }
  return url.href + match.slice(end)
}

function maskToken(match: string): string {
  const scheme = /^(?:bearer|basic)/i.exec(match)?.[0]
  return scheme ? `${scheme} ${MASK}` : `${match.slice(0, 3)}${MASK}`
}
