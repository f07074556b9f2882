import type { Translate } from '@kestrove-ai/kvr-client'

/**
 * Sentences of the host, which speaks English, in the language of the page. Those that are known have a text named
 * `<kind>.<sentence>`, whose placeholders stand for whatever the host puts there; all others stay as they are.
 */
export function knownSentences(kind: string, sentences: readonly string[]): (said: string, t: Translate) => string {
  // One may begin like another, whose last placeholder would take the rest.
  const longestFirst = sentences.toSorted((one, other) => fixedLength(other) - fixedLength(one))
  const known = longestFirst.map((sentence) => {
    const pattern = sentence
      .replace(/[.()]/g, '\\$&')
      .replace('{reason}', '(?<reason>[.:].*)')
      .replace(/\{(\w+)\}/g, '(?<$1>.+?)')
    return { key: `${kind}.${sentence}`, pattern: new RegExp(`^${pattern}$`, 's') }
  })
  return (said, t) => {
    for (const { key, pattern } of known) {
      const found = pattern.exec(said)
      if (!found) continue
      const { groups = {} } = found
      const bare = t(key, Object.fromEntries(Object.keys(groups).map((name) => [name, ''])))
      const reason = groups.reason && EAST_ASIAN.test(bare) ? withWideSigns(groups.reason) : groups.reason
      const text = t(key, { ...groups, reason })
      return text.startsWith(`${kind}.`) ? said : text
    }
    return said
  }
}

const EAST_ASIAN = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/u

/** A reason brings the signs along that tie it to its sentence. */
function withWideSigns(reason: string): string {
  return reason.replace(/^: /, '：').replace(/\.$/, '。')
}

function fixedLength(sentence: string): number {
  return sentence.replace(/\{\w+\}/g, '').length
}
