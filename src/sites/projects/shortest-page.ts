import { readdir } from 'node:fs/promises'
import path from 'node:path'

/** The shortest address of a project's pages, as seen from its first one. Nothing where none can be told from its files. */
export async function shortestPage(root: string): Promise<string | undefined> {
  const files = await readdir(path.join(root, 'src', 'pages'), { recursive: true }).catch(() => [])
  const pages = files
    .map((file) => file.replaceAll(path.sep, '/'))
    .filter((file) => /\.(?:astro|mdx?|html)$/.test(file) && !NO_PAGE.test(file))
    .map((file) => file.replace(/\.\w+$/, '').replace(/(^|\/)index$/, '$1'))
    .filter(Boolean)
    .sort((one, other) => one.length - other.length || one.localeCompare(other))
  // Where every page has a part that gets its name only when it is asked for, the first one is mostly the language.
  return [...pages, ...pages.map((page) => page.replace(/^\[\w+\]/, 'en'))].find((page) => !page.includes('['))
}

/** Files that are left out, and what is shown of errors. */
const NO_PAGE = /(?:^|\/)_|^(?:404|500)\./
