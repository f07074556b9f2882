import type { Translate } from '@kestrove-ai/kvr-client'
import { knownSentences } from '../known-sentences.ts'
import { FAILURES } from '../texts/en.ts'

/** The host tells in English why a model does not answer; what it says most is known in other languages too. */
export const failureText = knownSentences('failure', FAILURES)

/** Why the model is asked once more. Chinese tells both in one sentence. */
export function delayText(reason: string, t: Translate): string {
  return t('turn.delayed', { reason: failureText(reason, t) }).replace(/[.。]，/, '，')
}
