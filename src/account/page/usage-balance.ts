/** A number as it was written: the coefficient, divided by ten as often as the scale says. */
interface ExactDecimal {
  coefficient: bigint
  scale: number
}

const MAX_LENGTH = 512
/** No double has a larger one, up or down. */
const MAX_EXPONENT = 324
const DECIMAL = /^([+-]?)(\d+)(?:\.(\d*))?(?:e([+-]?\d+))?$/i

/** Nothing for what is no balance. */
export function decimal(value: unknown): ExactDecimal | undefined {
  if (typeof value !== 'number' && typeof value !== 'string') return undefined
  const text = String(value).trim()
  if (text.length > MAX_LENGTH || !Number.isFinite(Number(text))) return undefined
  const [match, sign, whole, fraction = '', power = '0'] = DECIMAL.exec(text) ?? []
  const exponent = Number(power)
  if (!match || Math.abs(exponent) > MAX_EXPONENT) return undefined
  const coefficient = BigInt(`${whole}${fraction}`) * (sign === '-' ? -1n : 1n)
  const scale = fraction.length - exponent
  return scale < 0 ? { coefficient: coefficient * tenTo(-scale), scale: 0 } : { coefficient, scale }
}

/** With two decimals. Rounded once, at the end, so that small amounts of several balances are not lost. */
export function sumVelquarinUsageBalances(values: readonly unknown[]): string {
  const balances = values.map((value) => {
    const balance = decimal(value)
    if (!balance) throw new Error('Invalid available points balance')
    return balance
  })
  const scale = Math.max(2, ...balances.map((balance) => balance.scale))
  const total = balances.reduce((sum, balance) => sum + balance.coefficient * tenTo(scale - balance.scale), 0n)
  const unit = tenTo(scale - 2)
  const cents = ((total < 0n ? -total : total) + unit / 2n) / unit
  const digits = String(cents).padStart(3, '0')
  return `${total < 0n && cents ? '-' : ''}${digits.slice(0, -2)}.${digits.slice(-2)}`
}

export function parseVelquarinUsageBalance(value: unknown): string | number | undefined {
  if (!decimal(value)) return undefined
  return typeof value === 'string' ? value.trim() : (value as number)
}

export function formatVelquarinUsageBalance(value: unknown): string {
  return sumVelquarinUsageBalances([value])
}

function tenTo(power: number): bigint {
  return 10n ** BigInt(power)
}
