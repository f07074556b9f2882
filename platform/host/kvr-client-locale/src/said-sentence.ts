export interface SaidSentence {
  sentence: string
  values: Record<string, string>
}

/** What is longer is no sentence, and would keep the patterns busy for seconds. */
const LONGEST = 2000

/** Finds out which of the sentences somebody has said, and with what in its places. */
export function readerOf(sentences: readonly string[]): (said: string) => SaidSentence | undefined {
  // One may begin like another, whose last place would take the rest.
  const longestFirst = sentences.toSorted((one, other) => fixedLength(other) - fixedLength(one))
  const patterns = longestFirst.map((sentence) => [sentence, patternOf(sentence)] as const)
  return (said) => {
    if (said.length > LONGEST) return undefined
    for (const [sentence, pattern] of patterns) {
      const values = pattern.exec(said)?.groups
      if (values) return { sentence, values }
    }
    return undefined
  }
}

function fixedLength(sentence: string): number {
  return sentence.replace(/\{\w+\}/g, '').length
}

function patternOf(sentence: string): RegExp {
  const pattern = sentence
    .replace(/[.*+?^$()[\]|\\]/g, '\\$&')
    // A reason brings the signs along that tie it to its sentence.
    .replace('{reason}', '(?<reason>[.:].*)')
    .replace(/\{(\w+)\}/g, '(?<$1>.+?)')
  return new RegExp(`^${pattern}$`, 's')
}

/** What a program has put into its sentence, as people write it in the text. */
export function legibleValue(text: string, name: string, value: string): string {
  if (name === 'reason' && EAST_ASIAN.test(text)) return value.replace(/^: /, '：').replace(/\.$/, '。')
  // A new file takes another's place under its name, and only that one is known to anybody.
  const known = value.split("' -> '").at(-1)!
  // Programs quote a path with each backslash twice.
  return /^".*"$/s.test(known) ? known.replaceAll('\\\\', '\\') : known
}

const EAST_ASIAN = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/u
