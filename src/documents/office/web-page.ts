import { unescapeXml } from './xml.ts'

/** What a web page says, each paragraph and row in a line. It may lie in a letter, with its pictures. */
export function webPageText(bytes: Uint8Array): string {
  const text = Buffer.from(bytes).toString()
  return (/^MIME-Version:/i.test(text) ? pageOfMail(text) : text)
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

function pageOfMail(mail: string): string {
  const [, boundary = '\0'] = /boundary="?([^"\r\n]+)/i.exec(mail) ?? []
  const part = mail.split(`--${boundary}`).find((one) => /^Content-Type: text\/html/im.test(one)) ?? mail
  const [headers = ''] = part.trimStart().split(/\r?\n\r?\n/, 1)
  const page = part.trimStart().slice(headers.length)
  if (/encoding: base64/i.test(headers)) return Buffer.from(page, 'base64').toString()
  if (!/encoding: quoted-printable/i.test(headers)) return page
  return page
    .replace(/=\r?\n/g, '')
    .replace(/(?:=[\dA-F]{2})+/gi, (codes) => Buffer.from(codes.replaceAll('=', ''), 'hex').toString())
}
