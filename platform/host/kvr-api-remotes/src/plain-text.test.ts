import { expect, test } from 'vitest'
import { plainText } from './plain-text.ts'

test.each([
  ['**Note:** *a **b** c* and __d__, ***e*** `f_g_`', 'Note: a b c and d, e f_g_'],
  ['*.tmp and _config.yml, 2 * 3 * 4', '*.tmp and _config.yml, 2 * 3 * 4'],
  // Lines to be filled in, beside a mark without its other half.
  [`*Name: ${'_'.repeat(60)}`, `*Name: ${'_'.repeat(60)}`],
  [`_Name: ${'*'.repeat(60)}`, `_Name: ${'*'.repeat(60)}`],
])('only pairs around words are marks, however many there are: %s', (markdown, text) => {
  expect(plainText(markdown)).toBe(text)
})
