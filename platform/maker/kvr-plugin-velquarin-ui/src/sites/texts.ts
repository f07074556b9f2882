import type { Page } from '../pages/page.ts'
import { cloudTexts } from './cloud-texts.ts'
import { publishTexts } from './publish-texts.ts'
import { saveTexts } from './save-texts.ts'
import { de } from './texts/de.ts'
import { en } from './texts/en.ts'
import { es } from './texts/es.ts'
import { fr } from './texts/fr.ts'
import { ja } from './texts/ja.ts'
import { pt } from './texts/pt.ts'
import { ru } from './texts/ru.ts'
import { zh } from './texts/zh.ts'

/** Of the list, and of the dialogs that it opens. */
export const sitesTexts = {
  zh: { ...cloudTexts.zh, ...publishTexts.zh, ...saveTexts.zh, ...zh },
  en: { ...cloudTexts.en, ...publishTexts.en, ...saveTexts.en, ...en },
  ja: { ...cloudTexts.ja, ...publishTexts.ja, ...saveTexts.ja, ...ja },
  es: { ...cloudTexts.es, ...publishTexts.es, ...saveTexts.es, ...es },
  fr: { ...cloudTexts.fr, ...publishTexts.fr, ...saveTexts.fr, ...fr },
  de: { ...cloudTexts.de, ...publishTexts.de, ...saveTexts.de, ...de },
  ru: { ...cloudTexts.ru, ...publishTexts.ru, ...saveTexts.ru, ...ru },
  pt: { ...cloudTexts.pt, ...publishTexts.pt, ...saveTexts.pt, ...pt },
} satisfies Page['texts']
