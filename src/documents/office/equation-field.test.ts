import { expect, test } from 'vitest'
import { equationFieldText } from './equation-field.ts'

test.each([
  [' EQ \\* jc2 \\* "Font:MS Mincho" \\* hps10 \\o\\ad(\\s\\up 9(とうきょう),東京)', '東京'],
  ['eq \\o\\ac(○,印)', '印'],
  ['EQ \\f(1;\\r(3,x)) 10\\s\\up 6(3) m', '(1/3√(x)) 10³ m'],
  ['EQ \\(1\\), \\b(2', '(1) (2)'],
  [' PAGE ', ''],
])('the field %s shows %s', (instruction, shown) => {
  expect(equationFieldText(instruction)).toBe(shown)
})
