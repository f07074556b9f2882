export type { Dictionaries, Language, Locale } from './locale.ts'

/** The settings namespace of the language; without a `preference` the page follows the system. */
export const UI_LOCALE_SETTINGS_NAMESPACE = 'ui-locale'
