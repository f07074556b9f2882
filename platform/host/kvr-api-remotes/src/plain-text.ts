/** As searches compare it: in small letters of the usual width, each in the place where it was. */
export function foldedText(text: string): string {
  return text
    .replace(/[\uff01-\uff5e]/g, (sign) => String.fromCharCode(sign.charCodeAt(0) - 0xfee0))
    .replaceAll('\u3000', ' ')
    .toLowerCase()
}

/** What is read of a markdown text, near enough to search and to copy it. */
export function plainText(markdown: string): string {
  return markdown
    .replace(/!?\[([^\][]*)\]\([^()\s]*(?: "[^"]*")?\)/g, '$1')
    .replace(/^ {0,3}(?:#{1,6} |```.*$|> ?)|\*\*|(?<!\w)[*_](?=\S)|(?<=\S)[*_](?!\w)|`/gm, '')
}
