import type { Translate } from '@kestrove-ai/kvr-client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import type { Language } from './languages.ts'

export type Dictionaries = Partial<Record<Language, Readonly<Record<string, string>>>>

/** As a store it holds the language that is shown. */
export interface Locale extends ExternalStore<Language> {
  /** Texts by language and key. `{name}` in a text stands for a value. */
  register(namespace: string, dictionaries: Dictionaries): () => void
  /** Answers texts of one namespace, those of "common" where it has none, and else the key. */
  bind(namespace: string): Translate
}

declare module '@kestrove-ai/kvr-client' {
  interface PageServices {
    locale: Locale
  }
  interface RootHooks {
    locale: Locale
  }
}

export function createLocale(initial: Language): Locale & { show(language: Language): void } {
  const language = createSnapshotStore(initial)
  const registered = new Map<string, Dictionaries[]>()

  /** English stands in for a language that a namespace does not have. */
  function find(namespace: string, key: string): string | undefined {
    const dictionaries = registered.get(namespace) ?? []
    return [language.getSnapshot(), 'en' as const]
      .flatMap((name) => dictionaries.map((dictionary) => printed(name, dictionary[name]?.[key])))
      .find((text) => text !== undefined)
  }

  return {
    getSnapshot: language.getSnapshot,
    subscribe: language.subscribe,
    show: language.set,
    register(namespace, dictionaries) {
      const entry = { ...dictionaries }
      registered.set(namespace, [entry, ...(registered.get(namespace) ?? [])])
      return () => {
        const rest = registered.get(namespace)?.filter((other) => other !== entry)
        registered.set(namespace, rest ?? [])
      }
    },
    bind: (namespace) => (key, values) => {
      const text = find(namespace, key) ?? find('common', key) ?? key
      return values ? text.replace(/\{(\w+)\}/g, (place, name) => String(values[name] ?? place)) : text
    },
  }
}

/** French sets spaces beside some marks, and no line may end at them. */
function printed(language: Language, text: string | undefined): string | undefined {
  return language === 'fr' ? text?.replace(/(?<=«) | (?=[»?!:;])/g, '\u00a0') : text
}
