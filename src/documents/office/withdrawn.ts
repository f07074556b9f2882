/** Says of words that they count no more, or that nobody sees them. The spaces around them stay outside. */
export function withMark(words: string, mark: string | undefined): string {
  return mark ? words.replace(/\S(?:.*\S)?/s, (seen) => `[${mark}: ${seen}]`) : words
}
