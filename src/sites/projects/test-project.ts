import { chmodSync } from 'node:fs'
import path from 'node:path'
import { testFolder } from '../../common/test-folder.ts'
import { EDITOR_PACKAGE } from '../editor/version.ts'
import { siteId } from '../paths.ts'
import { testBootstrap, testSiteManager } from '../runtime/test-processes.ts'
import { LocalSitesService } from './local-sites.ts'

export const EDITOR_MANIFEST = `node_modules/${EDITOR_PACKAGE}/package.json`

/** The manifest of a project that can be a site. */
export const MANIFEST = {
  scripts: { dev: 'astro dev' },
  dependencies: { astro: '^7.0.0', [EDITOR_PACKAGE]: '1.0.0' },
}

/** A project that can be added as it is, but for `files`. It has only the manifests of its packages. */
export function testProject(files: Record<string, unknown> = {}): string {
  return testFolder({
    'package.json': MANIFEST,
    'node_modules/astro/package.json': { name: 'astro', version: '7.1.0' },
    [EDITOR_MANIFEST]: { name: EDITOR_PACKAGE, version: '1.0.0' },
    ...files,
  })
}

/** The same with a dev server, whose pages name the project as the visual editor does. It needs no network. */
export function runnableProject(files: Record<string, unknown> = {}): string {
  const packages = {
    '.bin/astro': SERVER,
    'astro/package.json': { name: 'astro', version: '7.1.0' },
    [`${EDITOR_PACKAGE}/package.json`]: { name: EDITOR_PACKAGE, version: '1.0.0' },
  }
  const lock = {
    lockfileVersion: '9.0',
    importers: {
      '.': {
        dependencies: {
          astro: { specifier: '^7.0.0', version: '7.1.0' },
          [EDITOR_PACKAGE]: { specifier: '1.0.0', version: '1.0.0' },
        },
      },
    },
  }
  const placed = Object.entries(packages).flatMap(([name, content]) => [
    [`node_modules/${name}`, content],
    [`registry/${name}`, content],
  ])
  const root = testFolder({ 'package.json': MANIFEST, 'pnpm-lock.yaml': lock, ...Object.fromEntries(placed), ...files })
  for (const folder of ['node_modules', 'registry']) chmodSync(path.join(root, folder, '.bin/astro'), 0o755)
  return root
}

/** Such a project as somebody's site. `account` is who is signed in; pages are asked for by `ask`. */
export async function testRunnableSite({ files = {}, ask = fetch }: { files?: object; ask?: typeof fetch } = {}) {
  const home = testFolder({ 'pnpm.cjs': PACKAGE_MANAGER })
  const manager = await testSiteManager({ bootstrap: testBootstrap(path.join(home, 'pnpm.cjs')) })
  const account: { current?: string } = { current: 'mei' }
  const file = path.join(home, 'local-sites.json')
  const none = undefined
  const service = new LocalSitesService(
    file,
    ask,
    () => manager,
    none,
    none,
    none,
    () => account.current,
  )
  const root = runnableProject({ ...files })
  const runtime = async () => (await service.list())[0]?.runtime
  return { service, manager, account, root, id: siteId(root), runtime }
}

/**
 * In the place of pnpm: it installs what lies in the folder `registry` of such a project, and runs its server. Without
 * that folder an install never ends.
 */
const PACKAGE_MANAGER = `
  const fs = require('node:fs')
  const [command, , ...options] = process.argv.slice(2)
  if (command === 'run') require('node:child_process').spawn('node_modules/.bin/astro', options, { stdio: 'inherit' })
  else if (fs.existsSync('registry')) fs.cpSync('registry', 'node_modules', { recursive: true })
  else setInterval(() => {}, 1000)`

const SERVER = `#!/usr/bin/env node
const port = process.argv[process.argv.indexOf('--port') + 1]
const payload = JSON.stringify(JSON.stringify({ projectRoot: process.cwd() }))
const page = '<script>meta.name = "kvr-visual-editor"; meta.content = ' + payload + ';</script>'
require('node:http').createServer((_request, response) => response.end(page)).listen(port, '127.0.0.1')
`
