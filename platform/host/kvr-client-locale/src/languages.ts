/** The settings namespace of the language; without a `preference` the page follows the system. */
export const UI_LOCALE_SETTINGS_NAMESPACE = 'ui-locale'

export const LANGUAGES = ['zh', 'en', 'ja', 'es', 'fr', 'de', 'ru', 'pt'] as const
export type Language = (typeof LANGUAGES)[number]

/** The first language of the list that the page has, by its primary part: "pt-BR" is "pt". */
export function chooseLanguage(wanted: readonly string[]): Language {
  const primary = wanted.map((tag) => tag.toLowerCase().split(/[-_]/)[0])
  return primary.find((part): part is Language => LANGUAGES.includes(part as Language)) ?? 'en'
}
