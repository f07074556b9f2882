/*
 * Collects the page's texts by language under the namespace they are registered with.
 */
import type { Language } from '@kestrove-ai/kvr-client-locale'
import { de } from './texts/de.ts'
import { en, type SettingsTexts } from './texts/en.ts'
import { es } from './texts/es.ts'
import { fr } from './texts/fr.ts'
import { ja } from './texts/ja.ts'
import { pt } from './texts/pt.ts'
import { ru } from './texts/ru.ts'
import { zh } from './texts/zh.ts'

export const DESKTOP_SETTINGS_LOCALE_NAMESPACE = 'desktop.settings'

/**
 * The `Record` type makes the compiler demand a dictionary for each `Language`.
 */
export const desktopSettingsDictionaries: Record<Language, SettingsTexts> = { en, zh, ja, es, fr, de, ru, pt }
