/** What is read of a markdown text, near enough to search and to copy it. */
export function plainText(markdown: string): string {
  return markdown
    .replace(/!?\[([^\][]*)\]\([^()\s]*(?: "[^"]*")?\)/g, '$1')
    .replace(/^ {0,3}(?:#{1,6} |```.*$|> ?)|\*\*|(?<!\w)[*_](?=\S)|(?<=\S)[*_](?!\w)|`/gm, '')
}
