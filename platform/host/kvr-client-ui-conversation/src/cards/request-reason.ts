import type { Translate } from '@kestrove-ai/kvr-client'
import type { LocalText } from '@kestrove-ai/kvr-session'

/** In the language of the other texts, where the tool has it or the page does. */
export function reasonIn(t: Translate, { en, zh }: LocalText, detail = ''): string {
  const reason = (t('language') === 'zh' && zh) || en || zh || ''
  if (!detail || !reason.endsWith(detail)) return reason
  return `${t(reason.slice(0, -detail.length).trim())} ${detail}`
}

/** The reason of a request where the command or path is shown beside it, so that it need not end with that. */
export function reasonBeside(t: Translate, reason: LocalText, detail = ''): string {
  const whole = reasonIn(t, reason, detail)
  return detail && whole.endsWith(detail) ? whole.slice(0, -detail.length).trim() : whole
}
