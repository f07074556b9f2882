import { knownSentences } from './known-sentences.ts'
import { REFUSALS } from './texts/en.ts'

/** The host tells in English why it does not take or keep something; most of it is known in other languages too. */
export const refusalText = knownSentences('refusal', REFUSALS)
