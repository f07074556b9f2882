import type { Translate } from '@kestrove-ai/kvr-client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import type { Texts } from './common-texts.ts'
import type { Language } from './languages.ts'
import { legibleValue, readerOf } from './said-sentence.ts'

export type Dictionaries = Partial<Record<Language, Readonly<Record<string, string>>>>

/** As a store it holds the language that is shown. */
export interface Locale extends ExternalStore<Language> {
  /** Texts by language and key. `{name}` in a text stands for a value. */
  register(namespace: string, dictionaries: Dictionaries): () => void
  /**
   * Answers texts of one namespace, those of "common" where it has none, and else the key. What the host says has its
   * sentence for a key, so `t(error.message)` tells it in the language of the page.
   */
  bind<Texts = any>(namespace: string): Translate<Texts>
}

declare module '@kestrove-ai/kvr-client' {
  interface PageServices {
    locale: Locale
  }
  interface RootHooks {
    locale: Locale
  }
  interface CommonTexts extends Texts {}
}

export function createLocale(initial: Language): Locale & { show(language: Language): void } {
  const language = createSnapshotStore(initial)
  const registered = new Map<string, Dictionaries[]>()
  let readSaid: ReturnType<typeof readerOf> | undefined

  /** English stands in for a language that a namespace does not have. */
  function find(namespace: string, key: string): string | undefined {
    for (const name of [language.getSnapshot(), 'en'] as const)
      for (const { [name]: texts } of registered.get(namespace) ?? [])
        if (texts && Object.hasOwn(texts, key)) return printed(name, texts[key]!)
    return undefined
  }

  /** What the host says is a key as well. Where it has values in its places already, these are kept. */
  function tell(said: string): string {
    const known = find('common', said)
    if (known !== undefined) return known
    readSaid ??= readerOf(sentencesIn(registered.get('common') ?? []))
    const found = readSaid(said)
    if (!found) return said
    const text = find('common', found.sentence) ?? found.sentence
    return text.replace(PLACE, (_, name) => {
      const value = found.values[name]!
      return name === 'problem' ? tell(value) : legibleValue(text, name, value)
    })
  }

  return {
    getSnapshot: language.getSnapshot,
    subscribe: language.subscribe,
    show: language.set,
    register(namespace, dictionaries) {
      const entry = { ...dictionaries }
      registered.set(namespace, [entry, ...(registered.get(namespace) ?? [])])
      readSaid = undefined
      return () => {
        const rest = registered.get(namespace)?.filter((other) => other !== entry)
        registered.set(namespace, rest ?? [])
        readSaid = undefined
      }
    },
    bind: (namespace) => (key, values) => {
      const text = find(namespace, key) ?? tell(key)
      return values ? text.replace(PLACE, (place, name) => String(values[name] ?? place)) : text
    },
  }
}

const PLACE = /\{(\w+)\}/g

function sentencesIn(dictionaries: readonly Dictionaries[]): string[] {
  const keys = dictionaries.flatMap((dictionary) => Object.values(dictionary).flatMap(Object.keys))
  return [...new Set(keys)].filter((key) => key.includes('{'))
}

/** French sets spaces beside some marks, and no line may end at them. */
function printed(language: Language, text: string): string {
  return language === 'fr' ? text.replace(/(?<=«) | (?=[»?!:;])/g, '\u00a0') : text
}
