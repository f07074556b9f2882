import { expect, test } from 'vitest'
import { findClashes } from './letter-case.ts'

test('among thousands of changed files those that share a name are found at once', { timeout: 5_000 }, async () => {
  const changed = Array.from({ length: 10_000 }, (_, page) => `Pages/${page}.html`)
  const known = ['INDEX.html', 'Other.html', 'index.html', 'other.html', ...changed]
  expect(await findClashes(async () => known.join('\0'), [...changed, 'index.html'])).toEqual([
    'INDEX.html',
    'index.html',
  ])
})

test('a file and a folder can be one name to the disk, too', async () => {
  const known = ['About', 'Pages/a', 'about/x', 'pages/b']
  expect(await findClashes(async () => known.join('\0'), ['About', 'pages/b'])).toEqual(['About', 'about/x'])
})
