/** As searches compare it: in small letters of the usual width, each in the place where it was. */
export function foldedText(text: string): string {
  return text
    .replace(/[\uff01-\uff5e]/g, (sign) => String.fromCharCode(sign.charCodeAt(0) - 0xfee0))
    .replaceAll('\u3000', ' ')
    .toLowerCase()
}

/** What is read of a markdown text, near enough to search and to copy it. */
export function plainText(markdown: string): string {
  return withoutMarks(
    markdown.replace(/!?\[([^\][]*)\]\([^()\s]*(?: "[^"]*")?\)/g, '$1').replace(/^ {0,3}(?:#{1,6} |```.*$|> ?)/gm, ''),
  )
}

/** Code, or what stands between two equal marks. A single one belongs to the text, as in *.tmp and _config.yml. */
const MARKED =
  /(?<!`)(`{1,2})([^`\n]{1,300})\1(?!`)|(?<![\w/*])(\*{1,3}|__?(?!_))(?=[^\s/*])((?:\*\*|__|(?!\*\*|__|\3).){1,300}?)(?<=[^\s/])\3(?![\w/*])/g

function withoutMarks(text: string): string {
  return text.replace(MARKED, (_all, _ticks, code, _mark, words) => code ?? withoutMarks(words))
}
