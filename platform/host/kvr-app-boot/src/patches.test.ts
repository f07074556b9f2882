/*
 * Checks how patch files are read, refused and changed, with real files in a temporary folder.
 * Most tests write a text, call saveOverride or loadOverlayPatches, and compare the values or the
 * exact text that result. They share one file, so they depend on running in order.
 */
import { readFileSync } from 'node:fs'
import { chmod, mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { bundlePatchPaths, loadOverlayPatches, saveOverride } from '@kestrove-ai/kvr-app-boot'
import { afterAll, expect, test, vi } from 'vitest'
import { posixTest } from '../../../../tests/posix-test.ts'

const folder = await mkdtemp(path.join(tmpdir(), 'patches-'))
afterAll(() => rm(folder, { recursive: true, force: true }))
const file = path.join(folder, 'ravlin.patch.yml')

// The expected paths have forward slashes, and the file's path goes into a RegExp unescaped, where
// backslashes would change its meaning.
posixTest('patch files are read with their expressions, and refused when they hold anything else', async () => {
  await writeFile(file, '- insert:\n    - id: a\n      disabled: !!js process.platform === "linux"\n- id: b\n')
  expect(loadOverlayPatches('app', file)).toEqual([
    { insert: [{ id: 'a', disabled: { __jsExpr: 'process.platform === "linux"' } }] },
    { id: 'b' },
  ])
  // In turn: no list, no record, an inserted row that is no record, a patch without id, name or
  // group, a syntax error, a doubled key, and an alias without its anchor, which fails only when
  // the values are taken out.
  for (const text of ['a: 1', '- 5', '- insert: [null]', '- disabled: true', '- [', '- id: a\n  id: b', '- *a']) {
    await writeFile(file, text)
    expect(() => loadOverlayPatches('app', file)).toThrow(new RegExp(`^app: .*${file}`))
  }
  expect(bundlePatchPaths('/pkg', { patch: ['a.yml', 'b/c.yml'] })).toEqual(['/pkg/a.yml', '/pkg/b/c.yml'])
})

test('the plugin list of an agent preset reads like a patch file', async () => {
  await writeFile(file, '- name: ./tool.js\n- group: true\n  config:\n    - name: other\n')
  expect(loadOverlayPatches('app', file)).toEqual([{ name: './tool.js' }, { group: true, config: [{ name: 'other' }] }])
})

test('the problem of a file is named by its place, without what the file holds', async () => {
  await writeFile(file, '- id: web\n  config:\n    apiKey: "sk-1234\n')
  expect(() => loadOverlayPatches('app', file)).toThrow(/line 4, column 1: (?!.*sk-1234)/s)
})

posixTest('a saved override leaves the rest of the file alone', async () => {
  const text = `# mine
- insert:
    - id: extra # keep
      disabled: !!js "process.env.X ? 'a: b' : 1"
- id: shell
  config:
    port: 1 # old
    mode: x
`
  await writeFile(file, text)
  await chmod(file, 0o640)
  // The new port goes into the node that is there, so its comment stays, while null removes mode.
  await saveOverride('app', file, { id: 'shell', config: { port: 2, mode: null, list: [{ a: 'é' }] } })
  await saveOverride('app', file, { id: 'new', disabled: true })
  expect(await readFile(file, 'utf8')).toBe(
    `${text.replace('port: 1', 'port: 2').replace('    mode: x\n', '    list:\n      - a: é\n')}- id: new\n  disabled: true\n`,
  )
  expect((await stat(file)).mode & 0o777).toBe(0o640)
  const [{ insert }] = loadOverlayPatches('app', file) as any
  expect(insert).toEqual([{ id: 'extra', disabled: { __jsExpr: "process.env.X ? 'a: b' : 1" } }])
})

test.each(['', '[]\n', '# only a comment\n', undefined])('the first override of a file that holds %j', async (text) => {
  // Removing works only because the case before has left a file, so undefined can't come first.
  await (text === undefined ? rm(file) : writeFile(file, text))
  // 0 is a value and is kept. Null then empties the config, which is dropped as a whole, so that 1
  // starts a new one in block style rather than inside braces.
  for (const b of [0, null, 1]) await saveOverride('app', file, { id: 'a', config: { b } })
  expect(await readFile(file, 'utf8')).toMatch(/^(# only a comment\n\n)?- id: a\n {2}config:\n {4}b: 1\n$/)
})

test('what somebody else writes as soon as a change is in the file stays there', async () => {
  await writeFile(file, '')
  const saved = saveOverride('app', file, { id: 'a', config: { b: 1 } })
  // Polls without a pause to write right after the change shows up, while the save may still be
  // running. Anything it wrote after that would undo the edit.
  await vi.waitUntil(() => readFileSync(file, 'utf8'), { interval: 0, timeout: 60_000 })
  await writeFile(file, '- id: a\n  config:\n    b: 2\n')
  await saved
  expect(loadOverlayPatches('app', file)).toEqual([{ id: 'a', config: { b: 2 } }])
  await saveOverride('app', file, { id: 'a', config: { c: 3 } })
  expect(loadOverlayPatches('app', file)).toEqual([{ id: 'a', config: { b: 2, c: 3 } }])
})

test('values that share a part can be read again', async () => {
  await writeFile(file, '')
  // All 500 places hold the same object, which would become aliases if the writer didn't turn them
  // off.
  const list = new Array(500).fill({ at: { hour: 9 } })
  await saveOverride('app', file, { id: 'a', config: { list } })
  expect(loadOverlayPatches('app', file)).toEqual([{ id: 'a', config: { list } }])
})

test('a field that is taken back is gone, however often it was set', async () => {
  await writeFile(file, '- id: a\n  config: { b: 1, c: 1 }\n- id: a\n  config: { b: 2 }\n')
  // Null takes b out of both overrides. The last one has no other field, so its config goes too.
  await saveOverride('app', file, { id: 'a', config: { b: null } })
  expect(loadOverlayPatches('app', file)).toEqual([{ id: 'a', config: { c: 1 } }, { id: 'a' }])
})

test('a value that takes the place of an expression is no expression', async () => {
  await writeFile(file, '- id: shell\n  config:\n    level: !!js process.env.LEVEL # mine\n    port: 1\n')
  // The expression's node is removed first, and the key is added again behind port; toEqual
  // ignores that order.
  await saveOverride('app', file, { id: 'shell', config: { level: 'debug' } })
  expect(loadOverlayPatches('app', file)).toEqual([{ id: 'shell', config: { level: 'debug', port: 1 } }])
})

test('a file that cannot be read is never overwritten, nor quoted', async () => {
  await writeFile(file, '- id: [')
  // Parsing fails before anything is written, which is why the broken text is still there.
  await expect(saveOverride('app', file, { id: 'a' })).rejects.toThrow(`app: cannot read ${file}`)
  expect(await readFile(file, 'utf8')).toBe('- id: [')
  await writeFile(file, '- password: *secret')
  expect(() => loadOverlayPatches('app', file)).toThrow(/cannot read (?!.*secret)/s)
})
