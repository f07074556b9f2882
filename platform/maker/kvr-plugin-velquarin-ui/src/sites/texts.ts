import type { Language } from '@kestrove-ai/kvr-client-locale'
import type { PanelProps } from '../pages/page.ts'
import { cloudTexts } from './cloud-texts.ts'
import { publishTexts } from './publish-texts.ts'
import { de } from './texts/de.ts'
import { en } from './texts/en.ts'
import { es } from './texts/es.ts'
import { fr } from './texts/fr.ts'
import { ja } from './texts/ja.ts'
import { pt } from './texts/pt.ts'
import { ru } from './texts/ru.ts'
import { zh } from './texts/zh.ts'

export type Texts = typeof cloudTexts.en & typeof publishTexts.en & typeof en
export type Translate = PanelProps<Texts>['t']

/** What is told: the host's own words, which say more than the page's text, but only to those who read Chinese. */
export function wordsFor(text: keyof Texts, inChinese?: string): string {
  return (document.documentElement.lang === 'zh' && inChinese) || text
}

/** Of the list, and of the dialogs that it opens. */
export const sitesTexts: Record<Language, Texts> = {
  zh: { ...cloudTexts.zh, ...publishTexts.zh, ...zh },
  en: { ...cloudTexts.en, ...publishTexts.en, ...en },
  ja: { ...cloudTexts.ja, ...publishTexts.ja, ...ja },
  es: { ...cloudTexts.es, ...publishTexts.es, ...es },
  fr: { ...cloudTexts.fr, ...publishTexts.fr, ...fr },
  de: { ...cloudTexts.de, ...publishTexts.de, ...de },
  ru: { ...cloudTexts.ru, ...publishTexts.ru, ...ru },
  pt: { ...cloudTexts.pt, ...publishTexts.pt, ...pt },
}
