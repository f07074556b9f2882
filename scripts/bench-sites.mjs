// How long a site takes to be saved, beside the same by hand: `git add`, `git commit` and `git push`.
import { execFile } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { devNull, tmpdir } from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'
import { LocalSubprocessRuntime } from '@kestrove-ai/kvr-subprocess-local'
import { Context } from '@kestrove-ai/ravlin'
import { LocalSitesService } from '../src/sites/projects/local-sites.ts'
import { SiteSaveService } from '../src/sites/saving/saves.ts'
import { SiteOwnership } from '../src/sites/sign-in.ts'

const PERSON = ['-c', 'user.name=Mei', '-c', 'user.email=mei@example.test']
const ACCOUNT = { accountId: 'mei', tenantId: 'acme' }
const SITE = {
  id: 'site',
  name: 'site',
  url: 'http://127.0.0.1:4321/',
  port: 4321,
  addedAt: '2026-01-01T00:00:00.000Z',
}

/** For a site with this many new files. */
export async function measureSave(files) {
  Object.assign(process.env, { GIT_CONFIG_GLOBAL: devNull, GIT_CONFIG_NOSYSTEM: '1' })
  const home = mkdtempSync(path.join(tmpdir(), 'velquarin-bench-site-'))
  const host = new Context()
  await host.plugin(LocalSubprocessRuntime)
  try {
    const byHand = await copyWith(files, path.join(home, 'by-hand'))
    const git = await timed(async () => {
      await byHand.git('add', '--all')
      await byHand.git('commit', '--quiet', '--message=Change')
      await byHand.git('push', '--quiet', 'origin', 'main')
    })
    const site = await copyWith(files, path.join(home, 'site'))
    return { git, save: await timed(() => save(host, home, site)) }
  } finally {
    await host.fiber.dispose()
    rmSync(home, { recursive: true, force: true, maxRetries: 3 })
  }
}

async function copyWith(files, folder) {
  const [remoteUrl, root] = ['cloud.git', 'copy'].map((name) => path.join(folder, name))
  const run = (...args) => promisify(execFile)('git', [...PERSON, ...args])
  const git = (...args) => run('-C', root, ...args)
  mkdirSync(folder)
  await run('init', '--quiet', '--bare', '--initial-branch=main', remoteUrl)
  await run('clone', '--quiet', remoteUrl, root)
  await git('commit', '--quiet', '--allow-empty', '--message=First')
  await git('push', '--quiet', 'origin', 'main')
  for (let number = 0; number < files; number += 1) {
    const page = path.join(root, 'src', `section-${number % 100}`)
    mkdirSync(page, { recursive: true })
    writeFileSync(path.join(page, `page-${number}.astro`), `<h1>Page ${number}</h1>\n`.repeat(50))
  }
  return { root, remoteUrl, git }
}

async function save({ subprocess }, home, { root, remoteUrl }) {
  const git = { remoteUrl, branch: 'main', provider: 'gitcode', owner: { ...ACCOUNT, siteId: 'site' } }
  const registry = path.join(home, 'local-sites.json')
  writeFileSync(registry, JSON.stringify({ version: 1, sites: [{ ...SITE, root, git }] }))
  const ownership = new SiteOwnership(
    () => ({ ...ACCOUNT, isCurrent: () => true }),
    async () => [],
  )
  const bootstrap = { gitExecutable: await subprocess.resolveExecutable('git'), pathDirs: [] }
  const none = undefined
  const runtime = { subprocess, bootstrap }
  const sites = new LocalSitesService(registry, fetch, none, none, runtime, none, none, none, ownership)
  const saves = new SiteSaveService(sites, async () => 'Change')
  await saves.start(root, 'session')
  for (;;) {
    const { state, message } = await saves.inspect(root)
    if (state === 'saved') return
    if (state !== 'running') throw new Error(message)
    await new Promise((resolve) => setTimeout(resolve, 10))
  }
}

async function timed(work) {
  const began = performance.now()
  await work()
  return Math.round(performance.now() - began)
}
