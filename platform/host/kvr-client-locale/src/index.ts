import { defineConfig, live } from '@kestrove-ai/ravlin'
import { z } from 'zod'
import { LANGUAGES, UI_LOCALE_SETTINGS_NAMESPACE } from './languages.ts'

export type { Language } from './languages.ts'
export { UI_LOCALE_SETTINGS_NAMESPACE } from './languages.ts'
export type { Dictionaries, Locale } from './locale.ts'

export const name = UI_LOCALE_SETTINGS_NAMESPACE
export const Config = defineConfig({ preference: live(z.enum(LANGUAGES).nullish()) })

/** The page does the work; the host only keeps the settings. */
export function apply(): void {}
