/*
 * Saves overrides into a patch file on disk and loads them again, checking that a changed list has
 * the right values and that the text around it survives. The last test holds `readPlainList`
 * against the yaml library. The first two share one file, which the second overwrites before it
 * begins.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { loadOverlayPatches, saveOverride } from '@kestrove-ai/kvr-app-boot'
import { afterAll, expect, test } from 'vitest'
import { parse, parseDocument, stringify } from 'yaml'
import { readPlainList } from './plain-list.ts'

const folder = await mkdtemp(path.join(tmpdir(), 'lists-'))
afterAll(() => rm(folder, { recursive: true, force: true }))
const file = path.join(folder, 'ravlin.patch.yml')

const task = (id: string, text = `Do ${id}`) => ({ id, text, at: { time: '09:00', days: [1, 2] }, end: null })
const [a, b, c, d] = ['a', 'b', 'c', 'd'].map((id) => task(id))
/**
 * This text is full of YAML syntax, with a blank line, indentation and a final line break, so it
 * comes back intact only if it is written with proper quoting or as a block.
 */
const odd = task('e', '- not a list: "really"\n  two lines, # no comment\n\n   and: a third\n')

test('an entry of a long list is changed as if the whole file were written anew', async () => {
  const mine = '# mine\n- id: other # of mine\n  config:\n    port: 1\n'
  await writeFile(file, mine)
  // Each round edits the file that the previous one left. They cover a changed, added, removed and
  // moved entry, equal entries, two entries with one id, and a list that is emptied and filled
  // again.
  for (const tasks of [
    [a, b, c],
    [a, task('b', 'Else'), c],
    [d, a, b, c],
    [d, a, b, c, odd],
    [d, b, c, { ...odd, end: 'now' }],
    [d, d, b, c],
    [d, task('d', 'Twin'), b, c],
    [c, b, d],
    [b],
    [],
    [odd],
  ]) {
    await saveOverride('app', file, { id: 'shell', config: { automations: { tasks, runs: [] } } })
    const text = await readFile(file, 'utf8')
    expect(loadOverlayPatches('app', file)).toMatchObject([
      { id: 'other', config: { port: 1 } },
      { id: 'shell', config: { automations: { tasks, runs: [] } } },
    ])
    expect(text).toContain(mine)
    // Parsing and printing again changes nothing, so the edited text has the layout the library
    // itself would give it. A `lineWidth` of 0 turns off the folding of long lines.
    expect(parseDocument(text).toString({ lineWidth: 0 })).toBe(text)
  }
})

test('a list that somebody has written in another way is changed all the same', async () => {
  await writeFile(
    file,
    '- id: shell\n  config:\n     list:\n      -   id: a # first\n      - { id: b }\n      - id: c\n',
  )
  await saveOverride('app', file, { id: 'shell', config: { list: [{ id: 'a' }, { id: 'c' }, { id: 'd' }] } })
  // The entry for `a` is unchanged, so the comment beside it has to stay.
  expect(await readFile(file, 'utf8')).toContain('id: a # first')
  expect(loadOverlayPatches('app', file)).toEqual([
    { id: 'shell', config: { list: [{ id: 'a' }, { id: 'c' }, { id: 'd' }] } },
  ])
  await writeFile(file, '- id: shell\n  config: { list: { tasks: [ { id: a }, { id: b } ] } }\n')
  await saveOverride('app', file, { id: 'shell', config: { list: { tasks: [{ id: 'a' }, { id: 'c' }] } } })
  expect(loadOverlayPatches('app', file)).toEqual([
    { id: 'shell', config: { list: { tasks: [{ id: 'a' }, { id: 'c' }] } } },
  ])
  // Another row has the same entries, and only those look as if they had been written here.
  await writeFile(
    file,
    '- id: shell\n  config: { list: [ a, b ] }\n- id: other\n  config:\n    list:\n      - a\n      - b\n',
  )
  // Looking for the old entries by their text alone would hit the block list of `other`, which
  // must keep `a` and `b`.
  await saveOverride('app', file, { id: 'shell', config: { list: ['c', 'b'] } })
  expect(loadOverlayPatches('app', file)).toEqual([
    { id: 'shell', config: { list: ['c', 'b'] } },
    { id: 'other', config: { list: ['a', 'b'] } },
  ])
})

test('what is read in the short way says the same as the library', () => {
  const texts = [
    'plain',
    '',
    ' ',
    'a: b',
    'a #b',
    '- x',
    '-1',
    '1.50',
    '0x1F',
    '1e3',
    'true',
    'Null',
    '~',
    "it's",
    '"quoted"',
    '#',
    'a:',
    'two\nlines',
    'two\n\n  indented\nlines\n',
    '\n leading',
    'ends\n\n',
    'tab\there',
    '\u00a0',
    '[x]',
    '{',
    '@me',
    '%',
    '|',
    '>',
    '汉字：标点',
    'x'.repeat(200),
    'long \\ back\\slash\nand more than forty characters in two lines',
    '---',
    '...',
    '<<',
    '2027-01-01',
  ]
  // Each text stands once as a field and once as a list item, beside a number, null, true and
  // empty collections.
  const value = texts.map((text, index) => ({
    id: `t${index}`,
    text,
    more: { list: [text, index, null, true], none: [], no: {} },
  }))
  let isShort = 0
  for (const entry of value) {
    // Entries are read one at a time, so that one which the short way declines does not take the
    // others with it.
    const one = stringify([entry], { lineWidth: 0 })
    const read = readPlainList(one)
    if (read) isShort += 1
    // Where `readPlainList` declines, the library is compared with itself and nothing is proved.
    // The count below therefore demands that more than half take the short way.
    expect(read?.values ?? parse(one)).toEqual(parse(one))
  }
  expect(isShort).toBeGreaterThan(texts.length / 2)
  // These forms, such as comments, tags, anchors, repeated keys or a missing final line break,
  // must be declined as a whole rather than read in part.
  for (const unusual of [
    '- a: 1 # x\n',
    '- a:\n    - \n',
    '- a: !!js 1\n',
    '- a: &b 1\n',
    '- a: [1]\n',
    '- a: 1\n  a: 2\n',
    '- a:\n   b: 1\n',
    '- a: x\n  y\n',
    'a: 1\n',
    '- a: 1',
    '- a: 1\n b: 2\n',
  ])
    expect(readPlainList(unusual)).toBeUndefined()
})
