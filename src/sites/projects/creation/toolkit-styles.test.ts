/*
 * Runs prepareToolkitStyles on real folders, with a small program in place of the build, and looks
 * at the two style files and the record left behind. The cases turn on whose files they are: those
 * whose digests match the record may be made again, others must survive untouched. Further tests
 * cover failed builds, builds whose end is unknown, and links.
 */
import { hash } from 'node:crypto'
import { linkSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { testFolder, writeFiles } from '../../../common/test-folder.ts'
import { realSubprocess, testNpm, uncertainSubprocess } from '../../runtime/test-processes.ts'
import { prepareToolkitStyles } from './toolkit-styles.ts'

const CSS = 'src/styles/tokens.css'
const CONFIG = 'tailwind.config.cjs'
const RECORD = 'planning/desktop-styles.json'

const BUILD = `
const fs = require('node:fs')
fs.mkdirSync('src/styles', { recursive: true })
for (const file of ['${CSS}', '${CONFIG}']) fs.writeFileSync(file, 'made')`

/**
 * Answers the contents of both files joined by a comma, the CSS first, or rejects as the
 * preparation does.
 */
async function prepare(
  root: string,
  { program = BUILD, preserveExisting = false, subprocess = realSubprocess() } = {},
) {
  const operation = { signal: new AbortController().signal, progress: () => undefined }
  await prepareToolkitStyles(root, testNpm(program), await subprocess, operation, preserveExisting)
  return [CSS, CONFIG].map((file) => readFileSync(path.join(root, file), 'utf8')).join()
}

/**
 * Builds a record as it is stored, with digests worked out from plain texts.
 */
const record = (status: string, outputs: Record<string, string> = {}) => {
  const digests = Object.entries(outputs).map(([file, text]) => [file, hash('sha256', text)])
  return { schemaVersion: 1, status, outputs: Object.fromEntries(digests) }
}
const recorded = (root: string) => JSON.parse(readFileSync(path.join(root, RECORD), 'utf8'))
const both = (text: string) => ({ [CSS]: text, [CONFIG]: text })
const NOT_OURS = '生成的样式文件已被修改或无法确认归属，已停止初始化。'

// preserveExisting is false in all of these, so even a ready record does not excuse a changed
// file.
test.each([
  ['nothing', {}, 'made,made'],
  ['styles of the template', both('mine'), 'mine,mine'],
  ['one style of unknown origin', { [CSS]: 'mine' }, NOT_OURS],
  ['a part of ours', { [CSS]: 'made', [RECORD]: record('incomplete', { [CSS]: 'made' }) }, 'made,made'],
  ['a part of ours that was changed', { [CSS]: 'mine', [RECORD]: record('incomplete', { [CSS]: 'made' }) }, NOT_OURS],
  ['all of ours', { ...both('old'), [RECORD]: record('ready', both('old')) }, 'old,old'],
  ['all of ours, changed', { ...both('mine'), [RECORD]: record('ready', both('old')) }, NOT_OURS],
  ['a build without an end', { [RECORD]: record('generating') }, '上次样式生成未正常结束，无法确认文件归属。'],
  ['a broken record', { [RECORD]: record('ready', { [CSS]: 'x', other: 'x' }) }, '样式初始化记录无效，已保留项目文件'],
])('over %s', async (_name, files, expected) => {
  const root = testFolder(files)
  const prepared = prepare(root)
  // An ASCII comma marks expected contents; the error messages have only full-width ones.
  if (expected.includes(',')) expect(await prepared).toBe(expected)
  else await expect(prepared).rejects.toThrow(expected)
  if (expected === 'made,made') expect(recorded(root)).toEqual(record('ready', both('made')))
})

test('styles that were finished once belong to the user, who gets back the ones that are missing', async () => {
  const root = testFolder({ ...both('mine'), [RECORD]: record('ready', both('old')) })
  expect(await prepare(root, { preserveExisting: true })).toBe('mine,mine')
  rmSync(path.join(root, CSS))
  // The config still holds "mine" while the record has the digest of "old", so a build could
  // overwrite the user's change. Once it holds "old" again, the digest matches and both files are
  // made anew.
  await expect(prepare(root, { preserveExisting: true })).rejects.toThrow(NOT_OURS)
  writeFiles(root, { [CONFIG]: 'old' })
  expect(await prepare(root, { preserveExisting: true })).toBe('made,made')
})

test('a build that fails is made again, unless it may still be at work', async () => {
  const root = testFolder({ 'planning/site.config.json': {} })
  const halfway = `require('node:fs').writeFileSync('${CONFIG}', 'half')`
  await expect(prepare(root, { program: halfway })).rejects.toThrow('模板基础样式生成不完整，请重试初始化')
  // The "half" of the first run is in the record by now, so this run may build over it and gets as
  // far as the exit code.
  await expect(prepare(root, { program: `${halfway}; process.exit(3)` })).rejects.toThrow('npm failed (3)')
  expect(recorded(root)).toEqual(record('incomplete', { [CONFIG]: 'half' }))

  // The error leaves before a final status is written, so "generating" stays and blocks the next
  // attempt.
  await expect(prepare(root, { subprocess: uncertainSubprocess() })).rejects.toThrow('retry is unsafe')
  expect(recorded(root).status).toBe('generating')
  await expect(prepare(root)).rejects.toThrow('上次样式生成未正常结束')
})

test('nothing is written through a link', async () => {
  const outside = testFolder({ 'tokens.css': 'theirs' })
  const root = testFolder({ 'planning/site.config.json': {} })
  mkdirSync(path.join(root, 'src'))
  symlinkSync(outside, path.join(root, 'src/styles'))
  await expect(prepare(root)).rejects.toThrow('样式或初始化记录路径包含链接，已停止写入')
  rmSync(path.join(root, 'src/styles'))
  // A hard link is no symbolic link, but its link count of 2 gives it away.
  linkSync(path.join(outside, 'tokens.css'), path.join(root, CONFIG))
  await expect(prepare(root)).rejects.toThrow('样式或初始化记录文件无效')
  // Both attempts were refused before the "generating" record would have been written.
  expect(readdirSync(path.join(root, 'planning'))).toEqual(['site.config.json'])
})
