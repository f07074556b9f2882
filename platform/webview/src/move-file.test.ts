/*
 * Moves real files inside a temporary folder that is removed when each test ends. The first test
 * holds the source open while moveFile starts; the second sends one name into the same folder
 * twice, then tries once more with no source left.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { openAlone } from '../../../tests/open-alone.ts'
import { moveFile, moveInto } from './move-file.ts'

test('a file that has just arrived takes its place also while a scanner reads it', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'move-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const [from, to] = [path.join(folder, 'arrived'), path.join(folder, 'report.pdf')]
  writeFileSync(from, 'report')
  writeFileSync(to, '')
  const endScan = openAlone(from)
  const moved = moveFile(from, to)
  // The first try has failed by then.
  await stat(folder)
  endScan()
  await moved
  expect(readFileSync(to, 'utf8')).toBe('report')
  await expect(moveFile(from, to)).rejects.toThrow('ENOENT')
})

test('a file that has arrived takes the place of no other, and one that has not leaves nothing', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'move-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const place = path.join(folder, 'Downloads')
  const arrived = path.join(folder, 'arrived')
  for (const name of ['report.pdf', 'report (1).pdf']) {
    // Each file contains the very name it should end up under, so the last check can compare
    // contents with names.
    writeFileSync(arrived, name)
    expect(await moveInto(place, 'report.pdf', arrived)).toBe(path.join(place, name))
  }
  // moveInto has already made an empty "report (2).pdf" when this move fails. Were it left behind,
  // its content would not match its name below.
  await expect(moveInto(place, 'report.pdf', arrived)).rejects.toThrow('ENOENT')
  expect(readdirSync(place).map((name) => readFileSync(path.join(place, name), 'utf8'))).toEqual(readdirSync(place))
})
