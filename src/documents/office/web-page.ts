import { unescapeXml } from './xml.ts'

/** What a web page says, each paragraph and row in a line. It may lie in a letter, with its pictures. */
export function webPageText(bytes: Uint8Array): string {
  // Each byte is a sign until it is known how the page is written.
  const raw = Buffer.from(bytes).toString('latin1')
  return decoded(/^MIME-Version:/im.test(raw) ? pageOfMail(raw) : { headers: '', page: Buffer.from(bytes) })
    .replace(/<(head|script|style)\b.*?<\/\1>|<!--.*?-->/gis, '')
    .replace(/\s+/g, ' ')
    .replace(/<br\b[^>]*>|<\/(?:p|div|li|tr|h\d)>/gi, '\n')
    .replace(/<\/t[dh]>/gi, '\t')
    .replace(/<[^>]*>/g, '')
    .split('\n')
    .map((line) => unescapeXml(line).replaceAll('&nbsp;', ' ').trim())
    .filter(Boolean)
    .join('\n')
}

interface Page {
  headers: string
  page: Buffer
}

function pageOfMail(mail: string): Page {
  const [, boundary = '\0'] = /boundary="?([^"\r\n]+)/i.exec(mail) ?? []
  const part = mail.split(`--${boundary}`).find((one) => /^Content-Type: text\/html/im.test(one)) ?? mail
  const [headers = ''] = part.trimStart().split(/\r?\n\r?\n/, 1)
  const page = part.trimStart().slice(headers.length)
  if (/encoding: base64/i.test(headers)) return { headers, page: Buffer.from(page, 'base64') }
  const isQuoted = /encoding: quoted-printable/i.test(headers)
  const plain = page
    .replace(/=\r?\n/g, '')
    .replace(/=([\dA-F]{2})/gi, (_, code) => String.fromCharCode(Number.parseInt(code, 16)))
  return { headers, page: Buffer.from(isQuoted ? plain : page, 'latin1') }
}

function decoded({ headers, page }: Page): string {
  const [, encoding] = /charset\s*=\s*["']?([\w-]+)/i.exec(headers + page.toString('latin1', 0, 1024)) ?? []
  try {
    return new TextDecoder(encoding).decode(page)
  } catch {
    // It names an encoding that nobody knows.
    return page.toString()
  }
}
