import type { Translate } from '@kestrove-ai/kvr-client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'

export type Language = 'zh' | 'en' | 'ja' | 'es' | 'fr' | 'de' | 'ru' | 'pt'

declare module '@kestrove-ai/kvr-client' {
  interface PageServices {
    locale: Locale
  }
}

/** As a store it holds the language that is shown. */
export interface Locale extends ExternalStore<Language> {
  /** Texts by key and language. `{name}` in a text stands for a value. */
  register(namespace: string, dictionaries: Partial<Record<Language, Record<string, string>>>): () => void
  /** Answers texts of one namespace, those of "common" where it has none, and else the key. */
  bind(namespace: string): Translate
}
