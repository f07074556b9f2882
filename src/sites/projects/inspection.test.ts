/*
 * Tests how a folder is judged: as a site with a name, a port and an address, or by the issues
 * that keep it from being one. Each case writes a project to disk, sometimes removes installed
 * packages from it, and compares what inspect returns. The tables go from faults in the manifest,
 * which end the inspection early, to missing packages, dev scripts and ports. The last tests cover
 * the editor configuration and packages that lie in a parent folder.
 */
import { rmSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { testFolder } from '../../common/test-folder.ts'
import { EDITOR_PACKAGE } from '../editor/version.ts'
import { siteId } from '../paths.ts'
import { inspect, visualEditorConfigured } from './inspection.ts'
import { EDITOR_MANIFEST, MANIFEST, testProject } from './test-project.ts'

/**
 * The spread is shallow, so the new scripts replace all those of MANIFEST. In the same way depends
 * drops each dependency that it isn't given.
 */
const dev = (script: string) => ({ 'package.json': { ...MANIFEST, scripts: { dev: script } } })
const depends = (dependencies: object) => ({ 'package.json': { ...MANIFEST, dependencies } })
/**
 * The file only has to exist to count as naming a package manager.
 */
const PNPM = { 'pnpm-lock.yaml': '' }
const WITHOUT_EDITOR = depends({ astro: '^7.0.0' })

// Name and id must come from the folder behind the link, or the same project could be registered
// twice.
test('a project is a site where its links lead', async () => {
  const root = testProject()
  const link = path.join(testFolder(), 'link')
  symlinkSync(root, link)
  const { site, ...project } = await inspect(link)
  const name = path.basename(root)
  expect(project).toEqual({ canonicalRoot: root, projectName: name, manifestDigest: expect.any(String), issues: [] })
  expect(site).toMatchObject({ id: siteId(root), name, root, port: 4321, url: 'http://127.0.0.1:4321/' })
})

// These end at the manifest, before installed packages are looked at. The padded one is valid
// JSON, but its 2 + 1048576 bytes exceed the limit of 1048576. With "package.json/x" the manifest
// is a folder. The range ">=7.0.0" is refused because it admits 8.0.0 too.
test.each([
  [['missing-package-json'], { 'other.json': '' }],
  [['invalid-package-json'], { 'package.json': [] }],
  [['invalid-package-json'], { 'package.json': '{' }],
  [['invalid-package-json'], { 'package.json': `{}${' '.repeat(2 ** 20)}` }],
  [['invalid-package-json'], { 'package.json/x': '' }],
  [['unsupported-site-framework'], { 'package.json': { peerDependencies: { astro: '^7.0.0' } } }],
  [['unsupported-astro-version'], depends({ astro: '>=7.0.0' })],
  [['unsupported-astro-version'], depends({ astro: 'latest' })],
])('%s', async (issues, files) => {
  expect((await inspect(testFolder(files))).issues).toEqual(issues)
})

// The three places fail at different points: the check for an absolute path, the check for a
// folder, and stat itself.
test('what is no folder is no project', async () => {
  const root = testFolder({ file: '' })
  for (const place of ['relative', path.join(root, 'file'), path.join(root, 'missing')]) {
    expect(await inspect(place)).toEqual({ issues: ['not-directory'] })
  }
})

// The columns are the files, the packages to remove, the expected issues and, where an install
// would mend them all, the package manager and the kind of install. A script or an installed Astro
// of the wrong version rules out an install, so those rows end with the issues.
test.each([
  ['an install mends it', PNPM, ['astro'], ['astro-not-installed'], 'pnpm', 'project'],
  [
    'only the editor lacks',
    { ...WITHOUT_EDITOR, ...PNPM },
    [],
    ['missing-visual-editor-dependency'],
    'pnpm',
    'visual-editor',
  ],
  ['nobody knows with what', {}, [EDITOR_PACKAGE], ['visual-editor-not-installed', 'unsupported-package-manager']],
  [
    'no install here',
    { 'package.json': { ...MANIFEST, packageManager: 'yarn@4.0.0' } },
    ['astro'],
    ['astro-not-installed', 'unsupported-package-manager'],
  ],
  ['more is missing', { ...dev('npm run x'), ...PNPM }, ['astro'], ['missing-dev-script', 'astro-not-installed']],
  [
    'another Astro is there',
    { ...WITHOUT_EDITOR, ...PNPM, 'node_modules/astro/package.json': { version: '8.0.0' } },
    [],
    ['unsupported-astro-version', 'missing-visual-editor-dependency'],
  ],
] as const)('%s', async (_case, files, missing, issues, packageManager?, installKind?) => {
  const root = testProject(files)
  // Without force, rmSync throws when the folder isn't there, so a row can only name packages that
  // testProject has installed.
  for (const name of missing) rmSync(path.join(root, 'node_modules', name), { recursive: true })
  const found = await inspect(root)
  expect([found.issues, found.packageManager, found.installKind]).toEqual([issues, packageManager, installKind])
})

// After "dev" there must be a blank or the end, which rules out "dev|tee" and "develop". With npm
// only exec is accepted, and no path may stand before astro.
test.each([
  ['astro dev --host', true],
  ['cross-env A="x y" B=\'z\' C=1 npx astro dev', true],
  ['astro build && npm exec -- astro dev', true],
  ['pnpm.cmd exec astro.cmd dev|tee log', false],
  ['pnpm.cmd exec astro.cmd dev | tee log', true],
  ['npm run astro dev', false],
  ['astro develop', false],
  ['./node_modules/.bin/astro dev', false],
  // Each of these must not double the time that the next one takes.
  [`${'A="x" '.repeat(60)}other`, false],
])('"%s" runs the dev server of Astro: %s', async (script, isDevServer) => {
  expect((await inspect(testProject(dev(script)))).issues).toEqual(isDevServer ? [] : ['missing-dev-script'])
})

// The first port in the script decides. In "--port 0 --port 4400" the 0 is refused and 4400 is not
// tried, so the default applies. A port in the configuration counts only inside server.
test.each([
  [4400, dev('astro dev --port=4400')],
  [4401, dev('astro dev -p 4401 --port 4402')],
  [4321, dev('astro dev --port 0 --port 4400')],
  [
    4403,
    { ...dev('astro dev --port 99999'), 'astro.config.ts': 'export default { server: { host: true, port: 4403 } }' },
  ],
  [4321, { 'astro.config.mjs': 'export default { port: 4404 }' }],
  [4321, { 'astro.config.mjs/is-no-file': '' }],
])('the port is %s', async (port, files) => {
  expect((await inspect(testProject(files))).site).toMatchObject({ port, url: `http://127.0.0.1:${port}/` })
})

test('a project is fit for the editor by its only configuration', async () => {
  const { ensureAstroVisualEditorConfig } = await import('../editor/astro-config.ts')
  const root = testProject()
  expect(await visualEditorConfigured(root)).toBe(false)
  await ensureAstroVisualEditorConfig(root)
  expect(await visualEditorConfigured(root)).toBe(true)
  // The link makes a second configuration file. Although both have the same fit content, two files
  // are refused.
  symlinkSync('astro.config.mjs', path.join(root, 'astro.config.ts'))
  expect(await visualEditorConfigured(root)).toBe(false)
})

// The shop has no node_modules of its own, so the search climbs from sites/shop by way of sites to
// the workspace.
test('packages are found where Node finds them', async () => {
  const workspace = testFolder({
    'node_modules/astro/package.json': { version: '7.1.0' },
    [EDITOR_MANIFEST]: { version: '1.0.0' },
    'sites/shop/package.json': MANIFEST,
  })
  expect((await inspect(path.join(workspace, 'sites/shop'))).issues).toEqual([])
})
