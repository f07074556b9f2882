/*
 * Pins down how Releases orders, merges and repeats its work, with one release that fails on its
 * first run only.
 */
import { expect, test } from 'vitest'
import { Releases } from './releases.ts'

test('everything is released once, backwards, and what failed again', async () => {
  const done: string[] = []
  let refusals = 1
  const owned = new Releases('window')
  owned.add(() => done.push('first'))
  owned.add(async () => {
    done.push('second')
    if (refusals-- > 0) throw new Error('busy')
  })
  const third = owned.add(async () => done.push('third'))
  owned.add(() => done.push('fourth'))

  await Promise.all([third(), third()])
  await third()
  // The second call joins the pass under way, so both fail alike and 'second' runs once in it.
  const both = [owned.all(), owned.all()]
  await expect(both[0]).rejects.toThrow('kvr-plugin-desktop: window could not be released: busy')
  await expect(both[1]).rejects.toThrow('busy')
  await owned.all()
  await owned.all()
  expect(done).toEqual(['third', 'fourth', 'second', 'first', 'second'])
})
