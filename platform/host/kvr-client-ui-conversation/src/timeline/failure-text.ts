import { knownSentences } from '../known-sentences.ts'
import { FAILURES } from '../texts/en.ts'

/** The host tells in English why a model does not answer; what it says most is known in other languages too. */
export const failureText = knownSentences('failure', FAILURES)
