import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { loadOverlayPatches, saveOverride } from '@kestrove-ai/kvr-app-boot'
import { afterAll, expect, test } from 'vitest'
import { parseDocument } from 'yaml'

const folder = await mkdtemp(path.join(tmpdir(), 'lists-'))
afterAll(() => rm(folder, { recursive: true, force: true }))
const file = path.join(folder, 'ravlin.patch.yml')

const task = (id: string, text = `Do ${id}`) => ({ id, text, at: { time: '09:00', days: [1, 2] }, end: null })
const [a, b, c, d] = ['a', 'b', 'c', 'd'].map((id) => task(id))
const odd = task('e', '- not a list: "really"\n  two lines, # no comment\n\n   and: a third\n')

test('an entry of a long list is changed as if the whole file were written anew', async () => {
  const mine = '# mine\n- id: other # of mine\n  config:\n    port: 1\n'
  await writeFile(file, mine)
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
})
