import { format, getFormatFromId, isDateFormat, isPercentFormat } from 'numfmt'

/** Each place shows it in its own way; this one says the same to everybody. */
const DATE = 'yyyy-mm-dd'
const DATE_IDS: Readonly<Record<number, string>> = { 14: DATE, 22: `${DATE} h:mm` }
/** Workbooks made on early Macs count their days from another one. */
const DAYS_TO_1904 = 1462

/** What a number means by its format alone: dates, times and percentages. Others keep all of their digits. */
export class NumberFormats {
  readonly #own = new Map<number, string>()
  readonly #known = new Map<number, string>()
  /** Whether days are counted from 1904. */
  isFrom1904 = false

  /** Formats that the workbook defines itself. */
  define(id: number, pattern: string): void {
    this.#own.set(id, pattern)
  }

  show(value: number, id = 0): string {
    const pattern = this.#patternOf(id)
    if (isDateFormat(pattern)) {
      const days = value + (this.isFrom1904 ? DAYS_TO_1904 : 0)
      const shown = quietly(() => format(pattern, days))
      // A date that doesn't exist is shown as a row of these.
      if (shown && !/^#+$/.test(shown)) return shown
    }
    return isPercentFormat(pattern) ? `${plain(value * 100)}%` : plain(value)
  }

  #patternOf(id: number): string {
    const pattern = this.#known.get(id) ?? this.#own.get(id) ?? DATE_IDS[id] ?? builtIn(id)
    this.#known.set(id, pattern)
    return pattern
  }
}

/** Some of the numbers mean dates only to programs of East Asia, where most others would show plain numbers. */
function builtIn(id: number): string {
  const isEastAsian = (id >= 27 && id <= 36) || (id >= 50 && id <= 58)
  return quietly(() => getFormatFromId(id, isEastAsian ? 'zh-CN' : 'en')) ?? 'General'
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
