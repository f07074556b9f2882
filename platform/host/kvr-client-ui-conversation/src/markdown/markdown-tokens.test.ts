/*
 * Tests the reader of markdown: a text that grows must give the same tokens as one read at once,
 * endless nesting must not take endless time, and formulas must be told from other dollar signs.
 * The helpers drop the borders of sections, so that tokens alone are compared.
 */
import { expect, test } from 'vitest'
import { markdownReader } from './markdown-tokens.ts'

/**
 * The default is made anew for each call, so a call without a reader starts with no memory of
 * earlier text.
 */
const tokensOf = (text: string, read = markdownReader()) => read(text).flatMap(({ tokens }) => tokens)
const typesOf = (text: string) => JSON.stringify(tokensOf(text), (key, value) => (key === 'raw' ? undefined : value))

// What begins one way and may go on another.
const PIECES = [
  'Some **bold** words and `code`.\n\n',
  '1. one\n\n2. two\n\n   more of it\n\n',
  '- a\n- b\n  - c\n\n',
  'A title\n---\n\n#not a title\n\n# A title\n\n',
  '```ts\nconst a = 1\n\n\nconst b = 2\n```\n\n',
  '| a | b |\n|---|---|\n| 1 | 2 |\n\n',
  '> quoted\n>\n> > twice\n\n',
  'With $a_b$ and:\n\n$$\na\n- b\n$$\n\n',
  '<div>\n\ntext\n\n</div>\n\n',
  '    indented\n\n    more\n\n',
  '重点**「引用」**部分。\r\n\r\n',
]

test('a text that grows is read as if it had come at once', () => {
  let text = ''
  for (let index = 0; text.length < 25_000; index += 1) text += PIECES[(index * index + 3 * index) % PIECES.length]
  const read = markdownReader()
  // Cuts fall at 0, 1, 9, 73 and so on, at most 211 apart, so many of them split a block or a
  // word.
  for (let end = 0; end < text.length; end += 1 + ((end * 7) % 211)) {
    const part = text.slice(0, end)
    expect(tokensOf(part, read)).toEqual(tokensOf(part))
  }
  const before = read(text)
  const after = read(`${text}And more`)
  // Compared as objects, not by content: the last two sections may be read again, the ones before
  // must be kept.
  expect(after.slice(0, 3).every((section, index) => section === before[index])).toBe(true)
  // An address may belong to a word far above.
  expect(tokensOf(`[word]\n\n${text}[word]: https://example.com`, read)[0]).toMatchObject({
    tokens: [{ type: 'link' }],
  })
})

test.each([
  ['quotes', '> '],
  ['numbers', '1. '],
  ['quotes with lists', '> - '],
  ['stars', '*'],
  ['emphasis', '*a **b '],
  ['brackets', '[a]('],
  ['dollars', '$a '],
  ['words below a list', 'a ', `${'- '.repeat(10_000)}a\n`],
  ['lines in a list', 'a\n', `- ${'a\n'.repeat(30_000)}`],
  ['rows', '|a\n', `${'|a'.repeat(5000)}\n${'|-'.repeat(5000)}\n`],
])('%s without end are read in time', (_, piece, start = '') => {
  // Counted in microseconds of this thread's own work, so the limit below is three seconds.
  const before = process.threadCpuUsage()
  expect(tokensOf(`${start}${piece.repeat(60_000 / piece.length)}a*`).length).toBeGreaterThan(0)
  // Other programs may take most of the time that passes.
  expect(process.threadCpuUsage(before).user).toBeLessThan(3_000_000)
})

test.each([
  ['$a\\,b_c$ and $d_e$', ['a\\,b_c', 'd_e']],
  ['see \\[1\\], \\(n \\log n\\) and \\[E = mc^2\\]', ['n \\log n', 'E = mc^2']],
  ['We have:\n$$\na\n- b\n= c\n$$\nand', ['a\n- b\n= c']],
  ['**当 $x_1$ 时：**这样', ['x_1']],
  ['$5 and $6, $HOME/$USER, `$a` or `b$`, 1\\$ or 2\\$', []],
])('the formulas of %j', (text, formulas) => {
  // The pattern takes escaped signs along, so that JSON.parse can give the backslashes of a
  // formula back.
  const found = [...typesOf(text).matchAll(/"type":"formula","text":("(?:[^"\\]|\\.)*")/g)]
  expect(found.map(([, formula]) => JSON.parse(formula!))).toEqual(formulas)
})
