/*
 * Checks which files of a home are offered for setting aside, and that one set aside keeps its
 * content and its folder under another name.
 */
import { readFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { testFolder } from '../common/test-folder.ts'
import { listHomeFiles, setHomeFileAside } from './home-files.ts'

test('only what every profile starts with is set aside, and stays where it was', () => {
  const home = testFolder({ 'settings.yaml': 'a: [', 'MEMORY.md': 'tea', '.agent-presets/x': '' })
  expect(listHomeFiles(home)).toEqual(['settings.yaml', '.agent-presets'])
  const place = setHomeFileAside(home, 'settings.yaml')
  expect(path.dirname(place)).toBe(home)
  expect(readFileSync(place, 'utf8')).toBe('a: [')
  expect(listHomeFiles(home)).toEqual(['.agent-presets'])
  // The first is gone by now, the second exists but is not on the list, and the third would lead
  // out of the home.
  for (const name of ['settings.yaml', 'MEMORY.md', '../x']) {
    expect(() => setHomeFileAside(home, name)).toThrow(`${name} is not there`)
  }
})
