import type { Translate } from '@kestrove-ai/kvr-client'
import { knownSentences } from '../known-sentences.ts'
import { FAILURES } from '../texts/en.ts'

const knownFailure = knownSentences('failure', FAILURES)

/** The host tells in English why a model does not answer; what it says most is known in other languages too. */
export function failureText(message: string, t: Translate): string {
  // This one names a folder as programs write it, with each backslash twice.
  const isFolder = message.startsWith('working-directory: ')
  return knownFailure(isFolder ? message.replaceAll('\\\\', '\\') : message, t)
}

/** Why the model is asked once more. Chinese tells both in one sentence. */
export function delayText(reason: string, t: Translate): string {
  return t('turn.delayed', { reason: failureText(reason, t) }).replace(/[.。]，/, '，')
}
