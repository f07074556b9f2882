import { format, getFormatFromId, isDateFormat, isPercentFormat } from 'numfmt'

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
    const builtIn = () => quietly(() => getFormatFromId(id, 'en')) ?? 'General'
    const pattern = this.#known.get(id) ?? this.#own.get(id) ?? DATE_IDS[id] ?? builtIn()
    this.#known.set(id, pattern)
    return pattern
  }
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
