import { format, getFormatDateInfo, getFormatFromId, isDateFormat, isPercentFormat } from 'numfmt'

/** Each place shows it in its own way; this one says the same to everybody. */
const DATE = 'yyyy-mm-dd'
const MONTH = 'yyyy"年"m"月"'
const DAY = 'm"月"d"日"'
const TIME = 'h"时"mm"分"'
/** Formats that have a number alone. Those above 22 are dates only to programs of East Asia. */
const DATE_IDS: Readonly<Record<number, string>> = {
  14: DATE,
  22: `${DATE} h:mm`,
  27: MONTH,
  28: DAY,
  29: DAY,
  30: DATE,
  31: `${MONTH}d"日"`,
  32: TIME,
  33: `${TIME}ss"秒"`,
  34: TIME,
  35: `${TIME}ss"秒"`,
  36: MONTH,
  50: MONTH,
  51: DAY,
  52: MONTH,
  53: DAY,
  54: DAY,
  55: TIME,
  56: `${TIME}ss"秒"`,
  57: MONTH,
  58: DAY,
}
/** Workbooks made on early Macs count their days from another one. */
const DAYS_TO_1904 = 1462

/** Cells as their sheet shows them. */
export class NumberFormats {
  readonly #own = new Map<number, string>()
  readonly #known = new Map<number, string>()
  /** Whether days are counted from 1904. */
  isFrom1904 = false

  /** Formats that the workbook defines itself. */
  define(id: number, pattern: string): void {
    this.#own.set(id, pattern)
  }

  /** With the full value beside it where the sheet hides some of that. */
  show(value: number, id = 0): string {
    const pattern = this.#patternOf(id)
    if (pattern === 'General' || pattern === '@') return plain(value)
    if (isDateFormat(pattern)) {
      const isTime = isTimeFormat(pattern)
      if (isTime && value < 0) return `-${this.show(-value, id)}`
      const date = value + (this.isFrom1904 ? DAYS_TO_1904 : 0)
      const days = isTime ? value : date
      const shown = quietly(() => format(pattern, days))
      // A date that doesn't exist is shown as a row of these.
      if (!shown || /^#+$/.test(shown)) return plain(value)
      return hidesYear(pattern, days) ? `${shown} [${format(DATE, date)}]` : shown
    }
    const full = isPercentFormat(pattern) ? `${plain(value * 100)}%` : plain(value)
    const shown = shownBy(pattern, value)
    if (!shown) return value ? full : ''
    return tells(shown, full) || tells(shownBy(withoutWords(pattern), value), full) ? shown : `${shown} [${full}]`
  }

  /** A format may put words around a text, too. */
  showText(text: string, id = 0): string {
    const pattern = this.#patternOf(id)
    const shown = text && pattern.includes('@') && pattern !== '@' ? shownBy(pattern, text) : ''
    return shown.length > text.trim().length ? shown : text
  }

  #patternOf(id: number): string {
    const known = this.#known.get(id)
    if (known !== undefined) return known
    // Each place has its own currency in these, and the workbook doesn't say which.
    const builtIn = () => quietly(() => getFormatFromId(id, 'en'))?.replaceAll('$', '') ?? 'General'
    const written = this.#own.get(id) ?? DATE_IDS[id] ?? builtIn()
    const pattern = written.replaceAll('G/通用格式', 'General').replaceAll('上午/下午', 'AM/PM')
    // A currency brings no commas of its own country along.
    const plainPattern = isDateFormat(pattern) ? pattern : pattern.replace(/\[\$([^\]-]*)-[^\]]*\]/g, '[$$$1]')
    this.#known.set(id, plainPattern)
    return plainPattern
  }
}

/** Hours and minutes alone say the same from whichever day a workbook counts. */
function isTimeFormat(pattern: string): boolean {
  const { year, day, hours, minutes, seconds } = getFormatDateInfo(pattern)
  return !year && !day && (hours || minutes || seconds)
}

/** Many lists say "15 March" of a whole date. Hours may also count on over days. */
function hidesYear(pattern: string, days: number): boolean {
  return days > 366 && !/\[[hms]+\]/i.test(pattern) && !/[ye]/i.test(withoutWords(pattern))
}

function shownBy(pattern: string, value: number | string): string {
  return (quietly(() => format(pattern, value)) ?? '').replace(/\s+/g, ' ').trim()
}

/** Digits may also stand in a unit, as in m2. */
function withoutWords(pattern: string): string {
  return pattern.replace(/"[^"]*"|\\.|\[\D[^\]]*\]/g, '')
}

/** Whether all of the value can be seen. What shows no digits at all stands for yes or no. */
function tells(shown: string, full: string): boolean {
  const isSigned = !full.startsWith('-') || /[-−(△▲]/.test(shown)
  const number = shown.replace(/[^\d.]/g, '')
  const isFlag = !number && Math.abs(Number.parseFloat(full)) <= 1 && !full.includes('.')
  return isSigned && (isFlag || Number(number) === Math.abs(Number.parseFloat(full)))
}

/** Without the digits that only come from reckoning in twos. */
function plain(value: number): string {
  return String(Number(value.toPrecision(15)))
}

function quietly<Value>(work: () => Value): Value | undefined {
  try {
    return work()
  } catch {
    return undefined
  }
}
