/*
 * Drives the update checker against temporary site folders, first with a served registry and then
 * with an injected request function and clock. `check` turns failures into no answer, while
 * `preflight` says whether an editor is installed and rejects when it changes midway. Both share
 * one remembered registry answer but differ in how old it may be, so several tests call them in
 * turn on one checker.
 */
import { startServices } from 'velquarin-services'
import { expect, onTestFinished, test, vi } from 'vitest'
import { testFolder, writeFiles } from '../../common/test-folder.ts'
import { SiteEditorUpdateChecker } from './newer-version.ts'
import { EDITOR_MANIFEST, EDITOR_UPDATE, editorSite } from './test-editor.ts'
import { EDITOR_PACKAGE } from './version.ts'

test('the registry tells of a newer editor, and a failure is forgotten by the next entry', async () => {
  const services = await startServices()
  onTestFinished(() => services.close())
  vi.stubEnv('npm_config_registry', `${services.url}/registry/`)
  onTestFinished(() => void vi.unstubAllEnvs())
  const root = testFolder(editorSite('npm'))
  const checker = new SiteEditorUpdateChecker()
  const recover = services.fail('/registry', { refuse: { status: 503, body: 'down' } })
  expect(await checker.preflight(root)).toEqual({ installed: true, available: false })
  recover()
  // The 503 was remembered as an unknown version for five minutes, so `check` stays silent
  // although the registry is back. The next `preflight` drops an unknown version whatever its age.
  expect(await checker.check(root)).toBeUndefined()
  expect(await checker.preflight(root)).toEqual({ installed: true, available: true, update: EDITOR_UPDATE })
  expect(await checker.check(root)).toEqual(EDITOR_UPDATE)
})

test('one request serves everybody for an hour, and an entry for five minutes', async () => {
  let now = 0
  const request = vi.fn(async () => Response.json({ name: EDITOR_PACKAGE, version: '1.1.0' }))
  const checker = new SiteEditorUpdateChecker(request, () => now)
  const root = testFolder(editorSite('npm'))
  // Whichever call comes second joins the pending request or uses its answer.
  await Promise.all([checker.check(root), checker.preflight(root)])
  expect(request).toHaveBeenCalledOnce()
  // Exactly 300000 ms is already too old for `preflight`, whose limit is inclusive, while `check`
  // may use a known version until 3600000 ms.
  now = 5 * 60_000
  await checker.check(root)
  expect(request).toHaveBeenCalledOnce()
  await checker.preflight(root)
  expect(request).toHaveBeenCalledTimes(2)
})

test.each<[what: string, answer: () => Response]>([
  ['another package', () => Response.json({ name: 'other', version: '1.1.0' })],
  ['a pre-release', () => Response.json({ name: EDITOR_PACKAGE, version: '1.1.0-beta.1' })],
  ['no JSON', () => new Response('<html>')],
  ['nothing newer', () => Response.json({ name: EDITOR_PACKAGE, version: '1.0.0' })],
])('%s is no update', async (_what, answer) => {
  const checker = new SiteEditorUpdateChecker(async () => answer())
  expect(await checker.check(testFolder(editorSite('npm')))).toBeUndefined()
})

test('only a release of the editor that Node would find counts as installed', async () => {
  const checker = new SiteEditorUpdateChecker(async () => Response.json({ name: EDITOR_PACKAGE, version: '1.1.0' }))
  const isInstalled = async (root: string) => (await checker.preflight(root)).installed
  // `latest` is read as `*`, and the lone hyphen of a range is skipped. `next` and the link are no
  // semver ranges, and a hyphen inside a piece, as in `>=1.0.0-beta`, rules the spec out.
  for (const [spec, expected] of Object.entries({
    latest: true,
    '1.0.0 - 1.2.0 || ^3.0.0': true,
    next: false,
    '>=1.0.0-beta': false,
    'link:../editor': false,
  })) {
    expect([spec, await isInstalled(testFolder(editorSite('npm', spec)))]).toEqual([spec, expected])
  }
  const { 'package.json': manifest, [EDITOR_MANIFEST]: editor } = editorSite('npm')
  // The editor lies two levels above the site, so it is found only by walking up the parent
  // folders.
  const above = testFolder({ [EDITOR_MANIFEST]: editor, 'sites/one/package.json': manifest })
  expect(await isInstalled(`${above}/sites/one`)).toBe(true)
  expect(await isInstalled(testFolder({ 'package.json': manifest }))).toBe(false)
})

test('an editor that changes during the look stops the entry', async () => {
  const root = testFolder(editorSite('npm'))
  const checker = new SiteEditorUpdateChecker(async () => {
    // Writes between the two readings that `preflight` compares: 1.0.0 before the request, 1.0.1
    // after it.
    writeFiles(root, { [EDITOR_MANIFEST]: { name: EDITOR_PACKAGE, version: '1.0.1' } })
    return Response.json({ name: EDITOR_PACKAGE, version: '1.1.0' })
  })
  await expect(checker.preflight(root)).rejects.toThrow('Site dependencies changed during preflight')
})
