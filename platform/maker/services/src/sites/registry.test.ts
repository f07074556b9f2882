/*
 * Installs the visual editor from running services with the real package managers, then asks the
 * same registry with plain requests for its redirects and refusals. Both tests get the services
 * and a temporary folder from one helper, which also signs up their cleanup with the running test.
 * The package managers work inside that folder, and what they unpack there is read back and even
 * loaded.
 */
import { execFile } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'
import { expect, onTestFinished, test, vi } from 'vitest'
import { posixTest } from '../../../../../tests/posix-test.ts'
import { startServices } from '../index.ts'

const NAME = '@velquarin/astro-visual-editor'

test.each(['npm', 'pnpm'])('%s installs an older editor, learns of the newer one and takes it', async (manager) => {
  const { url, folder } = await start()
  const run = async (...args: string[]) => {
    // A cache or store for this run alone, so that no package kept from earlier answers in place
    // of the registry.
    const options = [`--registry=${url}/registry/`, manager === 'npm' ? '--cache=cache' : '--config.store-dir=store']
    const { stdout } = await promisify(execFile)(manager, [...args, ...options], { cwd: folder })
    return stdout
  }
  const installed = () => JSON.parse(readFileSync(path.join(folder, 'node_modules', NAME, 'package.json'), 'utf8'))

  for (const version of ['0.1.0', '1.0.0']) {
    await run(manager === 'npm' ? 'install' : 'add', `${NAME}@${version}`)
    expect(installed()).toMatchObject({ name: NAME, version })
  }
  // With `--json` the version comes as a quoted string, which is why it is parsed.
  const latest = JSON.parse(await run('view', NAME, 'dist-tags.latest', '--json'))
  await run(manager === 'npm' ? 'install' : 'add', `${NAME}@${latest}`)
  expect(installed().version).toBe(latest)
  const { default: editor } = await import(path.join(folder, 'node_modules', NAME, 'lib/index.js'))
  expect(editor({ projectRoot: '/site' }).name).toBe(NAME)
})

posixTest('the latest version has a document of its own, and everything else is with the registry of npm', async () => {
  // This must come before the first request for a foreign package: the registry asks npm for the
  // address once and keeps it. The address has no slash at its end, and the redirect below still
  // has exactly one there.
  vi.stubEnv('npm_config_registry', 'https://registry.example/npm')
  onTestFinished(() => void vi.unstubAllEnvs())
  const { url, fail } = await start()
  const ask = (where: string) => fetch(`${url}/registry/${where}`, { redirect: 'manual' })
  const latest = await ask('@velquarin%2Fastro-visual-editor/latest')
  // Matches 1.1.0 but not 1.0.0, so a former release cannot pass for the latest.
  expect(await latest.json()).toMatchObject({ name: NAME, version: expect.stringMatching(/^1\.[1-9]/) })
  // The `%2f` and the query must come back as they were sent, since names are decoded only to
  // compare them.
  const other = await ask('@some%2fpackage?write=true')
  expect([other.status, other.headers.get('location')]).toEqual([
    307,
    'https://registry.example/npm/@some%2fpackage?write=true',
  ])
  const withoutPrefix = await fetch(`${url}/@some/package/-/package-1.0.0.tgz`, { redirect: 'manual' })
  expect(withoutPrefix.headers.get('location')).toBe('/registry/@some/package/-/package-1.0.0.tgz')
  fail('/registry', { refuse: { status: 503, body: 'down' } })
  expect((await ask(NAME)).status).toBe(503)
})

async function start() {
  const folder = mkdtempSync(path.join(tmpdir(), 'registry-'))
  const services = await startServices()
  // Runs after a failed test too. The services close before the folder goes.
  onTestFinished(async () => {
    await services.close()
    rmSync(folder, { recursive: true, force: true })
  })
  return { ...services, folder }
}
