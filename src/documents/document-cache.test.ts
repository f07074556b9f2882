/*
 * Checks which cached documents are dropped first, by number read, by age and by total size, with
 * a clock the test sets itself.
 */
import { expect, test } from 'vitest'
import { DocumentCache } from './document-cache.ts'

const MiB = 2 ** 20

const content = (size: number, units = 1) => ({
  units: Array.from({ length: units }, () => ({ location: 'document text', text: 'x'.repeat(size / units) })),
  warnings: [],
  metadata: '{}',
  extractionComplete: true,
})

test('what has been read goes first, and what its agent doesn’t come back for', () => {
  let now = 0
  const cache = new DocumentCache(() => now)
  const owner = {}
  const key = (target: string) => ({ owner, target, version: '1' })
  // Units of 12,000 characters: one reply takes two, exactly 24,000, so three stay unread.
  const unfinished = cache.add(key('unfinished'), content(60_000, 5))
  cache.deliver(unfinished, 0)
  for (const name of ['a', 'b', 'c', 'd', 'e']) cache.deliver(cache.add(key(name), content(10)), 0)
  // Delivering again moves a behind e, which leaves b the oldest of five finished documents.
  cache.deliver(cache.find(key('a'))!, 0)
  cache.prune()
  const kept = () => ['unfinished', 'a', 'b', 'c', 'd', 'e'].filter((name) => cache.find(key(name)))
  expect(kept()).toEqual(['unfinished', 'a', 'c', 'd', 'e'])
  // An age of exactly 15 minutes still passes; one millisecond more expires even the unfinished
  // document.
  now = 15 * 60_000
  cache.deliver(cache.find(key('c'))!, 0)
  now += 1
  cache.prune()
  expect(kept()).toEqual(['c'])
  cache.forget(owner)
  expect(kept()).toEqual([])
})

test('a full cache gives up what has been read, but nothing that is still read', () => {
  const cache = new DocumentCache()
  const add = (target: string) => cache.add({ owner: {}, target, version: '1' }, content(30 * MiB))
  // A reply's first unit goes out whole at any length, so this one is finished and makes room for
  // b.
  cache.deliver(add('read'), 0)
  add('a')
  add('b')
  expect(() => add('c')).toThrow('DOCUMENT_CACHE_FULL: ')
  cache.deliver(cache.add({ owner: {}, target: 'small', version: '1' }, content(10)), 0)
})
