/*
 * Checks that balances are read from their decimal text and rounded without the errors of doubles.
 */
import { expect, test } from 'vitest'
import {
  decimal,
  formatVelquarinUsageBalance,
  parseVelquarinUsageBalance,
  sumVelquarinUsageBalances,
} from './usage-balance.ts'

// As a double, 1.005 is slightly less than that, yet gives 1.01, because its written digits count.
// Halves go away from zero, and -0.004 loses its sign along with its digits.
test.each<[string | number, string]>([
  ['12.345', '12.35'],
  ['12.344', '12.34'],
  ['1.005', '1.01'],
  [1.005, '1.01'],
  ['-0.005', '-0.01'],
  ['-0.004', '0.00'],
  ['1e3', '1000.00'],
  [1e21, '1000000000000000000000.00'],
  [1e-7, '0.00'],
  ['+7.1', '7.10'],
  [' 5. ', '5.00'],
  ['9007199254740993.01', '9007199254740993.01'],
])('%j is shown as %s', (value, shown) => expect(formatVelquarinUsageBalance(value)).toBe(shown))

test('several balances are rounded together', () => {
  expect(sumVelquarinUsageBalances([0.1, '0.2'])).toBe('0.30')
  // Together 0.008, hence 0.01; rounded one by one they would give 0.00.
  expect(sumVelquarinUsageBalances(['0.004', '0.004'])).toBe('0.01')
  expect(sumVelquarinUsageBalances([])).toBe('0.00')
  expect(() => sumVelquarinUsageBalances([1, 'x'])).toThrow('Invalid available points balance')
})

test('only plain numbers are balances', () => {
  // The long one has 2 + 511 = 513 characters, one too many. `1e-400` is a finite 0 to `Number`,
  // so only the limit on exponents rejects it.
  const others = [
    '.5',
    '1,000',
    '0x10',
    'Infinity',
    '1e400',
    '1e-400',
    '',
    `1.${'0'.repeat(511)}`,
    Number.NaN,
    null,
    true,
  ]
  expect(others.filter((value) => decimal(value))).toEqual([])
  // Text comes back trimmed but still text, a number as a number.
  expect([' 7 ', 7, 'x'].map(parseVelquarinUsageBalance)).toEqual(['7', 7, undefined])
})
