import type { Translate } from '@kestrove-ai/kvr-client'
import type { LocalText } from '@kestrove-ai/kvr-session'

/** In the language of the other texts, where the tool has it. */
export function reasonIn(t: Translate, { en, zh }: LocalText): string {
  return (t('language') === 'zh' && zh) || en || zh || ''
}

/**
 * The reason of a request where the command or path is shown beside it in full: what the reason
 * repeats of it at its end, perhaps shortened with "[…]", is left out.
 */
export function reasonBeside(detail = '', reason: string): string {
  const whole = detail.trim().replace(/\s*\n\s*/g, ' ⏎ ')
  for (let at = reason.indexOf(whole.slice(0, 12)); at > 0; at = reason.indexOf(whole.slice(0, 12), at + 1)) {
    const [start, end = ''] = reason.slice(at).split(' […] ')
    if (end ? whole.startsWith(start!) && whole.endsWith(end) : whole === start) return reason.slice(0, at).trim()
  }
  return reason
}
