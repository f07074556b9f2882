/*
 * Saves lists with saveOverride and checks both the text on disk and what loadOverlayPatches reads
 * from it. Short lists become ordinary YAML, while more than 20 records get a line of JSON each,
 * and both forms are also tested after edits by hand. All tests share one file, which each of them
 * writes first, so they must run one after another.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { loadOverlayPatches, saveOverride } from '@kestrove-ai/kvr-app-boot'
import { afterAll, expect, test } from 'vitest'
import { parse, parseDocument } from 'yaml'

const folder = await mkdtemp(path.join(tmpdir(), 'lists-'))
afterAll(() => rm(folder, { recursive: true, force: true }))
const file = path.join(folder, 'ravlin.patch.yml')

const task = (id: string, text = `Do ${id}`) => ({ id, text, at: { time: '09:00', days: [1, 2] }, end: null })
const [a, b, c, d] = ['a', 'b', 'c', 'd'].map((id) => task(id))
/**
 * A dash, a colon, a hash and line breaks can all mean something in YAML, so this text comes back
 * whole only if it is quoted or written as a block.
 */
const odd = task('e', '- not a list: "really"\n  two lines, # no comment\n\n   and: a third\n')

test('a list is changed as if the whole file were written anew', async () => {
  const mine = '# mine\n- id: other # of mine\n  config:\n    port: 1\n'
  await writeFile(file, mine)
  // Each save starts from the file that the one before has left, so the order counts: entries are
  // replaced, added at both ends, doubled, moved and taken out, down to an empty list and back.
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
    expect(parseDocument(text).toString({ lineWidth: 0 })).toBe(text)
  }
})

test('a list that somebody has written in another way is changed all the same', async () => {
  await writeFile(
    file,
    '- id: shell\n  config:\n     list:\n      -   id: a # first\n      - { id: b }\n      - id: c\n',
  )
  // The entry with id a is found again by its JSON and keeps its node, and with it the comment.
  await saveOverride('app', file, { id: 'shell', config: { list: [{ id: 'a' }, { id: 'c' }, { id: 'd' }] } })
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
  await saveOverride('app', file, { id: 'shell', config: { list: ['c', 'b'] } })
  expect(loadOverlayPatches('app', file)).toEqual([
    { id: 'shell', config: { list: ['c', 'b'] } },
    { id: 'other', config: { list: ['a', 'b'] } },
  ])
})

test('a long list has an entry on each line, and stays as good as any other YAML', async () => {
  // JSON escapes the line breaks in the text, which keeps an entry on one line.
  const tasks = Array.from({ length: 30 }, (_, index) => task(`t${index}`, odd.text))
  const others = '# mine\n- id: other\n  config:\n    port: 1 # of mine\n'
  await writeFile(file, others)
  const save = (list: unknown[]) => saveOverride('app', file, { id: 'shell', config: { automations: { tasks: list } } })
  const read = () => loadOverlayPatches('app', file)[1]
  await save(tasks)
  const text = await readFile(file, 'utf8')
  expect(text).toContain(others)
  expect(text).toContain(`\n        - ${JSON.stringify(tasks[7])}\n`)
  expect(parse(text)).toEqual(loadOverlayPatches('app', file))
  // Three entries are below the limit and go back to ordinary YAML; the last save crosses it the
  // other way.
  for (const next of [tasks.slice(1), tasks.with(5, a!), tasks.slice(0, 3), tasks]) {
    await save(next)
    expect(read()).toEqual({ id: 'shell', config: { automations: { tasks: next } } })
  }

  const line = `        - ${JSON.stringify(tasks[7])}\n`
  // Only the second text, which lacks a line, is still read line by line. A comment, another style
  // of entry or a carriage return keeps the pattern from matching, and an unquoted mine is no
  // JSON, so there the library reads everything.
  for (const [edited, expected] of [
    [text.replace(line, `${line}        # why\n`), tasks],
    [text.replace(line, ''), tasks.toSpliced(7, 1)],
    [text.replace(line, `${line}        - id: mine\n`), tasks.toSpliced(8, 0, { id: 'mine' } as never)],
    [text.replace(line, '        - {"id": mine}\n'), tasks.with(7, { id: 'mine' } as never)],
    [`${text}        - id: last\n`, [...tasks, { id: 'last' }]],
    [text.replaceAll('\n', '\r\n'), tasks],
  ] as const) {
    await writeFile(file, edited)
    expect(read()).toEqual({ id: 'shell', config: { automations: { tasks: expected } } })
  }
  // What only looks like such a list, as a text does that quotes one.
  await writeFile(file, '- id: shell\n  config:\n    note: |\n      tasks:\n        - {"id":"a"}\n      end\n')
  // The pattern matches inside the block text too, but the mark put there is not resolved as a
  // list, so the count of found lists stays 0 and the text is parsed again unchanged.
  expect(loadOverlayPatches('app', file)).toEqual([{ id: 'shell', config: { note: 'tasks:\n  - {"id":"a"}\nend\n' } }])
  await writeFile(file, text.replace(line, `${line}        - [\n`))
  expect(() => read()).toThrow(`cannot read ${file}: line ${text.split(line)[0]!.split('\n').length + 2}`)
})
