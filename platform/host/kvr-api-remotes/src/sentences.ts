import { de } from './sentences/de.ts'
import { en } from './sentences/en.ts'
import { es } from './sentences/es.ts'
import { fr } from './sentences/fr.ts'
import { ja } from './sentences/ja.ts'
import { pt } from './sentences/pt.ts'
import { ru } from './sentences/ru.ts'
import { zh } from './sentences/zh.ts'

/** English stands for itself. */
export type Sentences = typeof zh

/**
 * What the host says to people, by the sentence as it says it. A `{name}` stands for whatever it puts there, a
 * `{problem}` for another of these sentences, and a `{reason}` for the rest of somebody else's: ": No credit." or ".".
 */
export const sentences = { zh, en, ja, es, fr, de, ru, pt }

/** What has words in every language, so that the host may say it to people. */
export type Sentence = Filled<keyof Sentences>

/** A text with values in its places. */
type Filled<Text extends string> = Text extends `${infer Before}{${string}}${infer After}`
  ? `${Before}${string}${Filled<After>}`
  : Text
