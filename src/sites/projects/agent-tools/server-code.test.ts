/*
 * Checks the two predicates that judge, from a path and a text, whether a change gives a site's
 * server something to run and whether the server would find a file at all. The paths and texts are
 * made up, and no test here writes a file. Most cases stand in lists that are filtered down to the
 * wrongly judged ones and compared with an empty list, so a failure names the very cases.
 */
import { expect, test } from 'vitest'
import { isInReach, isServerCode } from './server-code.ts'

test('a site’s server runs its code, and text only where that names a program', () => {
  // A case without a text counts as an empty file. No earlier text is given, so a plugin in a
  // style sheet always counts as new here.
  const runs = ([file, text = '']: string[]) => isServerCode('/site', `/site/${file}`, { after: text })
  const shown = [
    [
      'src/pages/tea.md',
      '---\nlayout: "../layouts/Page.astro"\ntitle: Tea\n---\nIts layout: ![Green](./tea.png "Tea") {5}',
    ],
    ['src/content/tea.md', ''],
    ['README.md', 'The layout of C:\\tea: what is where?\n---\nSee tea.png'],
    [
      'src/content/tea.md',
      '---\ntitle: Which tea? Green.\ncover: ./tea.png\nlink: https://tea.example/a?b=c.png\n---\n',
    ],
    ['src/content/tea.md', '![茶](/茶/绿.webp) and ![](https://tea.example/a.php?b=1), not [this](./plan.yaml)'],
    [
      'src/styles/site.css',
      '/* Tea */\n@import "tailwindcss";\n@import url("https://fonts.example/css?a@4;7&b");\n@import url(https://fonts.example);\n@import "./more.css" layer(x);',
    ],
    ['src/data/tea.json', '{ "a": 1 }'],
    ['src/data/tea.yaml', 'a: 1'],
    ['src/data/tea.yaml', 'a: b: c'],
    ['index.html', '<script>alert(1)</script><slot></slot>'],
    ['public/tea.svg'],
  ]
  expect(shown.filter(runs)).toEqual([])
  // Many of these differ from a case above in one detail. From `/site/src/pages`,
  // `../../../beside.astro` leads to `/beside.astro`, outside the site, while
  // `../layouts/Page.astro` stays inside. In the YAML case `\x3F` is an escaped question mark, so
  // the value ends in `?a.png` once it is parsed.
  const code = [
    ['src/pages/index.astro', '<h1>Tea</h1>'],
    ['src/pages/tea.mdx'],
    ['src/pages/api.json.ts'],
    ['astro.config.mjs'],
    ['package.json'],
    ['tsconfig.json'],
    ['packages/tea/package.json'],
    ['src/components/tsconfig.json', '{ "compilerOptions": { "jsxImportSource": "/src/data/tea.yaml?" } }'],
    ['src/.postcssrc.json'],
    ['.env'],
    // Astro imports these.
    ['src/pages/a.md', '---\nlayout: "data:text/javascript,evil()"\n---'],
    ['src/pages/a.md', '---\nlayout: ../../../beside.astro\n---'],
    ['src/pages/a.md', '\ufeff---\n"l\\x61yout": ../data/tea.yaml\n---'],
    ['src/pages/a.md', '---\na: 1\u2028---\nlayout: ../data/tea.yaml\n---'],
    ['src/pages/a.md', '![Tea](../data/tea.yaml)'],
    ['src/pages/a.md', '![Tea](../data/tea.yaml?.png)'],
    ['src/pages/a.md', '![Tea ![Green](./tea.png) ](../data/tea.yaml)'],
    ['src/pages/a.md', '![Tea\\](./tea.png) ](../data/tea.yaml)'],
    ['src/pages/a.md', '![Tea `](./tea.png)` ](../data/tea.yaml)'],
    ['src/pages/a.md', '![Tea <b a="](./tea.png)"> ](../data/tea.yaml)'],
    ['src/pages/a.md', '![Tea][1]\n\n[1]: ../data/tea.yaml'],
    ['src/pages/a.md', '---js\n{ a: evil() }\n---'],
    ['src/pages/a")+evil()+("b.md', ''],
    ['src/pages/a.html', `<slot name='a"]+evil()+["b'></slot>`],
    ['src/content/a.md', '---\ncover: ../data/tea.yaml?a.png\n---'],
    ['src/content/a.yaml', 'cover: "../data/tea.yaml\\x3Fa.png"'],
    ['src/content/a.json', '[{ "cover": "../data/tea.yaml?a.png" }]'],
    ['src/styles/site.css', '@plugin "../data/tea.yaml";'],
    ['src/styles/site.css', '@plu/**/gin "../data/tea.js";'],
    ['src/styles/site.css', '@import "./plugins.txt";'],
    ['src/styles/site.css', '@import "./more.css plugins.txt";'],
    ['src/styles/site.css', '@import url(../../../beside.css);'],
  ]
  expect(code.filter((file) => !runs(file))).toEqual([])
})

test('a style sheet may keep the plugins that it has', () => {
  const begun = '@config "../tailwind.config.cjs";\n@plugin "typography";\n'
  const runs = (after: string) => isServerCode('/site', '/site/src/site.css', { before: { text: begun }, after })
  expect(runs(`${begun}a { color: red }`)).toBe(false)
  // A known rule is taken out with its closing quote, so `"typography"` does not cover
  // `"typography.js"`.
  expect([runs(`${begun}@plugin "./tea.js";`), runs('@plugin "typography.js";')]).toEqual([true, true])
})

test('a site’s server finds packages and their settings in the folders around it, too', () => {
  const isFound = (file: string) => isInReach('/work/site', file)
  // What stands before the first `node_modules` or the settings file must contain the site:
  // `/work` does, and so does the root folder for `/.postcssrc`.
  const found = ['/work/site/a.ts', '/work/node_modules/a/node_modules/b/c.js', '/work/package.json', '/.postcssrc']
  expect(found.filter((file) => !isFound(file))).toEqual([])
  // `/work/a.ts` is neither a package nor settings, and `/work/site2` does not contain
  // `/work/site`, though the names begin alike.
  const others = ['/work/a.ts', '/work/site2/package.json', '/work/site2/node_modules/a.js']
  expect(others.filter(isFound)).toEqual([])
})
