import { expect, test } from 'vitest'
import { isSafeSiteDirectoryName, repositoryDirectoryName, siteDirectorySlug } from './folder-names.ts'

test('a folder has a name that every system admits', () => {
  const safe = ['网站', 'my site', 'a.b', 'console', 'com10', 'lpt', 'x'.repeat(100)]
  const unsafe = [
    '',
    'x'.repeat(101),
    '.',
    '..',
    '.a',
    'a.',
    'a ',
    'a/b',
    'a\\b',
    'a:b',
    'a\x7f',
    'CON',
    'nul.txt',
    'lpt1',
  ]
  expect(safe.filter((name) => !isSafeSiteDirectoryName(name))).toEqual([])
  expect(unsafe.filter(isSafeSiteDirectoryName)).toEqual([])
})

test.each([
  ['https://host/group/Repo.git', 'Repo'],
  [' git@host:group/repo.git ', 'repo'],
  ['git@host:repo', 'repo'],
  ['https://host/组/网站//', '网站'],
  ['https://host/repo.GIT', 'repo.GIT'],
  ['https://host/.git', undefined],
  ['///', undefined],
])('a clone of %s lies in %s', (repoUrl, name) => {
  expect(repositoryDirectoryName(repoUrl)).toBe(name)
})

test.each([
  ['  My Site & Shop! ', 'my-site-shop'],
  [`${'a'.repeat(99)} b`, `${'a'.repeat(99)}-`],
  ['网站', undefined],
  ['Con', undefined],
])('without an address, "%s" lies in %s', (value, slug) => {
  expect(siteDirectorySlug(value)).toBe(slug)
})
