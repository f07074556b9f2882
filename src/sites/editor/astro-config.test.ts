/*
 * Runs the configuration writer on real files in temporary site folders, then imports what it
 * wrote, so the main checks judge the object that results and not just the text. `testSite`
 * prepares such a folder, with stubs in place of the two packages that a configuration imports.
 * Successful writes are followed by a second run that must answer false, since a finished file has
 * to be recognised as finished. Refusals are checked by their message and by what is left on disk.
 */
import { chmodSync, readdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import { posixTest } from '../../../tests/posix-test.ts'
import { testFolder } from '../../common/test-folder.ts'
import { ensureAstroVisualEditorConfig, isAstroVisualEditorConfigSource } from './astro-config.ts'

/**
 * Spelled out here instead of imported, so that a changed marker makes a test fail instead of
 * changing along with it.
 */
const MARKER = '/* velquarin:astro-visual-editor-config:v1 */'
const IMPORT = `import astroVisualEditor from '@velquarin/astro-visual-editor'\n`
const DEFINE = `import { defineConfig as define, other } from "astro/config"\n`
/**
 * The blanks around the dot are valid code that the check must accept. They also differ from the
 * call that the block writes, so `text.includes(CALL)` finds only a project's own call.
 */
const CALL = 'astroVisualEditor({ projectRoot: import . meta.dirname })'
const TEMPORARY = ['**/.*.tmpdir', '**/.*.tmpdir/**']

posixTest('a new site gets a configuration with the editor, once', async () => {
  const site = testSite()
  expect(await ensureAstroVisualEditorConfig(site.root)).toBe(true)
  expect(await site.config()).toEqual({
    devToolbar: { enabled: false },
    vite: { server: { watch: { ignored: TEMPORARY } } },
    integrations: [`editor of ${site.root}`],
  })
  expect(statSync(site.file).mode & 0o777).toBe(0o644)
  const text = site.text()
  expect(await ensureAstroVisualEditorConfig(site.root)).toBe(false)
  expect(site.text()).toBe(text)

  // The file is ready by now, so only the backup globs are added. They go in right behind the
  // opening bracket of `ignored`, which is why they come before the temporary ones below.
  expect(await ensureAstroVisualEditorConfig(site.root, { newProject: true })).toBe(true)
  const backups = ['.vlq-editor-update-*', '.vlq-dependency-sync-*'].flatMap((name) => [`**/${name}`, `**/${name}/**`])
  const { vite } = await site.config()
  expect(vite.server.watch.ignored).toEqual([...backups, ...TEMPORARY])
  expect(await ensureAstroVisualEditorConfig(site.root, { newProject: true })).toBe(false)
})

// The last case has both globs already, but `...more` might replace `watch`, so they prove nothing
// and the file is wrapped. The block filters the two out of the project's list and adds them
// again: `['a', t1, t2]` becomes `['a']` and then `['a', t1, t2]`, without duplicates.
posixTest.each<[string, string, object]>([
  ['an empty list of integrations', `${DEFINE}export default define({ site: 'a', integrations: [] });`, { site: 'a' }],
  [
    'a variable, and a comment with the name',
    `// __vlqBaseConfig\nconst mine = { site: 'a' }\nexport default mine`,
    {},
  ],
  ['a comment behind it', `export default ({ site: 'a' /* "; */ }) // export default\n`, {}],
  [
    'the editor, but also the toolbar',
    `${IMPORT}export default { site: 'a', integrations: [${CALL}], devToolbar: { enabled: true, x: 1 } } // mine\n`,
    { devToolbar: { enabled: false, x: 1 } },
  ],
  [
    'exclusions of its own',
    `const ignored = 'a'\nexport default { vite: { server: { port: 1, watch: { ignored } } } }`,
    { vite: { server: { port: 1, watch: { ignored: ['a', ...TEMPORARY] } } } },
  ],
  [
    'exclusions that may be replaced',
    `${IMPORT}const more = {}
    export default {
      devToolbar: { enabled: false }, integrations: [${CALL}],
      vite: { server: { watch: { ignored: ['a', '**/.*.tmpdir', '**/.*.tmpdir/**'] }, ...more } },
    }`,
    { vite: { server: { watch: { ignored: ['a', ...TEMPORARY] } } } },
  ],
])('a configuration is kept whole within what the editor needs: %s', async (_name, text, expected) => {
  const site = testSite({ 'astro.config.mjs': text.replaceAll('\n', '\r\n') })
  chmodSync(site.file, 0o600)
  const before = await site.config()
  expect(isAstroVisualEditorConfigSource(text)).toBe(false)
  expect(await ensureAstroVisualEditorConfig(site.root)).toBe(true)
  // Later spreads win: defaults first, then what the project said before, then the editor, and
  // last what the case expects to differ. A case with `{}` thus claims that nothing else changed.
  expect(await site.config()).toEqual({
    vite: { server: { watch: { ignored: TEMPORARY } } },
    devToolbar: { enabled: false },
    ...before,
    integrations: [`editor of ${site.root}`],
    ...expected,
  })
  expect(statSync(site.file).mode & 0o777).toBe(0o600)
  // Once each `\r\n` is gone, a remaining `\n` could only come from a block written with the wrong
  // line break.
  expect(site.text().replaceAll('\r\n', '')).not.toContain('\n')
  expect(site.text().match(/^import astroVisualEditor /gm)).toHaveLength(1)
  // The project's own checks would else fail at them.
  for (const line of ['export default __vlqDefineConfig', ...(text.includes(CALL) ? [] : ['astroVisualEditor'])]) {
    expect(site.text()).toMatch(new RegExp(`// @ts-ignore\\r\\n *${line}\\(`))
  }
  // Where the project had the editor, the block only says `__vlqBaseConfig.integrations ?? []`.
  // The check must follow that name back to its `const` to find the call.
  expect(await ensureAstroVisualEditorConfig(site.root)).toBe(false)

  // Two blanks before the brace pick out the block's own toolbar. With the marker present, a
  // broken block is refused, not wrapped a second time.
  site.write(site.text().replace(/enabled: false,\r\n {2}}/, 'enabled: true,\r\n  }'))
  await expect(ensureAstroVisualEditorConfig(site.root)).rejects.toThrow('configuration is incomplete')
})

// In the `...a`, `['a']` and getter cases the call is correct, but what follows might replace
// `integrations`, so it counts as missing. The last text is 1,048,596 bytes, 20 over the limit.
test.each([
  ['export default {}\0', 'contains a null byte'],
  [`${MARKER} export default {}`, 'Managed Astro visual-editor configuration is incomplete'],
  ['export default { a: `b }', 'contains an unterminated string or comment'],
  ['export default {} /* c', 'contains an unterminated string or comment'],
  ['const a = 1', 'must have one supported default export'],
  ['export default 1; export default 2', 'must have one supported default export'],
  ['export default { a: (1] }', 'default export is unbalanced'],
  ['export default { a: 1', 'default export is unbalanced'],
  ['export default {}; run()', 'default export must be the final statement'],
  ['export default /* {} */ ;', 'default export is empty'],
  [`${IMPORT.replace('astro', 'my')}export default {}`, 'uses an unsupported import name'],
  [`${IMPORT}export default {}`, 'is missing its required projectRoot'],
  [
    `${IMPORT}export default { integrations: [astroVisualEditor({ projectRoot: '/' })] }`,
    'missing its required projectRoot',
  ],
  [`${IMPORT}export default { integrations: [${CALL}], ...a }`, 'is missing its required projectRoot'],
  [`${IMPORT}export default { integrations: [${CALL}], ['a']: 1 }`, 'is missing its required projectRoot'],
  [`${IMPORT}export default { integrations: [${CALL}], get integrations() {} }`, 'is missing its required projectRoot'],
  [`${IMPORT}export default defineConfig({ integrations: [${CALL}] })`, 'is missing its required projectRoot'],
  ['const astroVisualEditor = 1\nexport default {}', 'already declares astroVisualEditor'],
  [`//${' '.repeat(1024 * 1024)}\nexport default {}`, 'is not a safe editable file'],
])('a configuration that can’t be understood stays as it is: %#', async (text, refusal) => {
  const site = testSite({ 'astro.config.mjs': text })
  await expect(ensureAstroVisualEditorConfig(site.root)).rejects.toThrow(refusal)
  expect(site.text()).toBe(text)
})

test('no configuration is so made that looking at it takes long', async () => {
  const brackets = 500_000
  // Brackets are paired in one pass and remembered, so each level of nesting costs a lookup and
  // not another scan.
  expect(isAstroVisualEditorConfigSource(`export default ${'('.repeat(brackets)}${')'.repeat(brackets)}`)).toBe(false)
  expect(isAstroVisualEditorConfigSource(`'${"\\'".repeat(brackets)}`)).toBe(false)
  // Index 0 gives the bare name and the others end at 49999, so 50000 is the first free number.
  // The file stays just below the size limit; many more names would get it refused instead.
  const names = Array.from({ length: 50_000 }, (_, index) => `__vlqBaseConfig${index || ''}`)
  const site = testSite({ 'astro.config.mjs': `// ${names.join(' ')}\nexport default {}` })
  await ensureAstroVisualEditorConfig(site.root)
  expect(site.text()).toContain('const __vlqBaseConfig50000 = {}')
})

test('no second configuration comes beside one of another name, and none is written through a link', async () => {
  const site = testSite({ 'astro.config.ts': 'export default {}' })
  await expect(ensureAstroVisualEditorConfig(site.root)).rejects.toThrow('conflicting non-mjs configuration file')
  expect(readdirSync(site.root)).not.toContain('astro.config.mjs')

  const linked = testSite()
  // The target is a small regular file, so only the link itself can cause the refusal.
  symlinkSync(path.join(site.root, 'astro.config.ts'), linked.file)
  await expect(ensureAstroVisualEditorConfig(linked.root)).rejects.toThrow('is not a safe editable file')
  const file = path.join(site.root, 'astro.config.ts')
  await expect(ensureAstroVisualEditorConfig(file)).rejects.toThrow('project root is not a directory')
})

/** A site whose configuration runs as in Astro, with packages that only tell how they were called. */
function testSite(files: Record<string, string> = {}) {
  const module = { type: 'module', exports: { '.': './index.js', './config': './index.js' } }
  const root = testFolder({
    'node_modules/astro/package.json': module,
    'node_modules/astro/index.js': 'export const defineConfig = (config) => config, other = 1',
    'node_modules/@velquarin/astro-visual-editor/package.json': module,
    'node_modules/@velquarin/astro-visual-editor/index.js': `export default ({ projectRoot }) => 'editor of ' + projectRoot`,
    ...files,
  })
  const file = path.join(root, 'astro.config.mjs')
  let version = 0
  return {
    root,
    file,
    text: () => readFileSync(file, 'utf8'),
    write: (text: string) => writeFileSync(file, text),
    // Node keeps a module by its URL, so without a new number each time the import after a write
    // would return the old configuration.
    config: async () => (await import(/* @vite-ignore */ `${pathToFileURL(file)}?${++version}`)).default,
  }
}
