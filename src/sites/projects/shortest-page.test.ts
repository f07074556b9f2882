/*
 * Checks which address is chosen for a set of page files, laid out empty in a folder.
 */
import { expect, test } from 'vitest'
import { testFolder } from '../../common/test-folder.ts'
import { shortestPage } from './shortest-page.ts'

// `[lang]/index` becomes `[lang]/` and then `en/`, but `about-us` wins because it has no brackets.
test.each([
  [['[lang]/index.astro', '[lang]/about.astro', '404.astro'], 'en/'],
  [['[lang]/index.astro', 'about-us.md'], 'about-us'],
  [['[...path].astro', '[lang]/[page].astro', 'feed.xml.ts'], undefined],
])('a project with the pages %j opens at %s', async (pages, address) => {
  const root = testFolder(Object.fromEntries(pages.map((page) => [`src/pages/${page}`, ''])))
  expect(await shortestPage(root)).toBe(address)
})
