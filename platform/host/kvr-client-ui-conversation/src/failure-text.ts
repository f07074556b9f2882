import type { Translate } from '@kestrove-ai/kvr-client'
import { FAILURES } from './texts/en.ts'

const SENTENCES = FAILURES.map((sentence) => {
  const pattern = sentence
    .replace(/[.()]/g, '\\$&')
    .replace('{reason}', '(?<reason>[.:].*)')
    .replace(/\{(\w+)\}/g, '(?<$1>.+?)')
  return { sentence, pattern: new RegExp(`^${pattern}$`, 's') }
})

/** The host tells in English why a model does not answer; what it says most is known in other languages too. */
export function failureText(message: string, t: Translate): string {
  for (const { sentence, pattern } of SENTENCES) {
    const found = pattern.exec(message)
    if (!found) continue
    const text = t(`failure.${sentence}`, found.groups)
    return text.startsWith('failure.') ? message : text
  }
  return message
}
