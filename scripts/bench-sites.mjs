// What the Git of sites costs: how much longer with a lot than with a little, and beside the same by hand.
import { execFile } from 'node:child_process'
import { hash, randomBytes } from 'node:crypto'
import { appendFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { devNull, tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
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

/** For a site with this many new files: one save, the next one with a single change, and the first by hand. */
export async function measureSave(files) {
  return await withSites(async (siteWith) => {
    const byHand = await siteWith(files)
    const git = await timed(async () => {
      await byHand.git('add', '--all')
      await byHand.git('commit', '--quiet', '--message=Change')
      await byHand.git('push', '--quiet', 'origin', 'main')
    })
    const site = await siteWith(files)
    const all = await timed(site.save)
    appendFileSync(path.join(site.root, 'src/section-0/page-0.astro'), 'one more line\n')
    const started = site.processes()
    const one = await timed(site.save)
    return { git, all, one, processes: site.processes() - started }
  })
}

/**
 * The state that a merge is planned on, for sites with so many new files and a replaced photo of so many bytes. A merge
 * looks at it up to seven times, and all but the first find the same files again. Beside it the look that Git itself takes.
 */
export async function measureMergeState(...amounts) {
  return await withSites(async (siteWith) => {
    const sites = []
    for (const { files, photo } of amounts) {
      const site = await siteWith(files)
      writeFileSync(path.join(site.root, 'photo.jpg'), randomBytes(photo))
      sites.push(site)
    }
    // What was written just now might be written again in the same moment, and is read each time.
    await sleep(2500)
    for (const site of sites) await site.state()
    const looks = sites.map(() => ({ states: [], statuses: [] }))
    for (let round = 0; round < 5; round += 1) {
      for (const [index, { git, state }] of sites.entries()) {
        looks[index].states.push(await timed(state))
        looks[index].statuses.push(await timed(() => git('status', '--porcelain', '--untracked-files=all')))
      }
    }
    return looks.map(({ states, statuses }) => ({ state: median(states), git: median(statuses) }))
  })
}

/** Fills the list with sites that are online, each with a repository. Answers whose they are, for the environment. */
export async function writeSites(home, count) {
  const folder = path.join(home, 'bench-sites')
  const sites = Array.from({ length: count }, (_, index) => {
    const root = path.join(folder, `${count}-${index}`)
    const git = { remoteUrl: root, branch: 'main', provider: 'gitcode', owner: { ...ACCOUNT, siteId: `${index}` } }
    return { ...SITE, id: `site-${index}`, name: `Site ${index}`, root, port: SITE.port + index, git }
  })
  for (const { root } of sites) {
    mkdirSync(root, { recursive: true })
    writeFileSync(path.join(root, 'index.html'), 'Hello')
    const git = (...args) => promisify(execFile)('git', ['-C', root, ...PERSON, ...args])
    await git('init', '--quiet', '--initial-branch=main')
    await git('remote', 'add', 'origin', root)
    await git('add', '.')
    await git('commit', '--quiet', '--message=First')
  }
  writeFileSync(path.join(home, 'local-sites.json'), JSON.stringify({ version: 1, sites }))
  // Users are asked about addresses on this computer.
  const trusted = sites.map(({ root }) => [root, [hash('sha256', `remote.origin.url = ${root}`)]])
  writeFileSync(path.join(home, 'trusted-repositories.json'), JSON.stringify(Object.fromEntries(trusted)))
  return {
    VELQUARIN_ACCOUNT_ID: ACCOUNT.accountId,
    VELQUARIN_TENANT_ID: ACCOUNT.tenantId,
    VELQUARIN_GATEWAY_API_KEY: 'key',
    VELQUARIN_BASE_URL: 'http://127.0.0.1:9',
  }
}

/** How many processes of Git it takes to open the list and see which sites have changed. Runs inside the application. */
export async function measureSiteList({ ctx, page }) {
  let processes = 0
  const { spawn } = ctx.subprocess
  ctx.subprocess.spawn = function (spec) {
    processes += 1
    return spawn.call(this, spec)
  }
  await page().runScript(`(async () => {
    const { sites } = await (await fetch('/api/velquarin-local-sites')).json()
    const places = Object.fromEntries(sites.map(({ root }) => [root, { CN: {} }]))
    localStorage.setItem('velquarin.site-places', JSON.stringify(places))
    ;[...document.querySelectorAll('button')].find(({ innerText }) => innerText === 'Sites').click()
  })()`)
  let last = -1
  while (last !== processes) {
    last = processes
    await new Promise((resolve) => setTimeout(resolve, 2000))
  }
  return processes
}

async function withSites(measure) {
  Object.assign(process.env, { GIT_CONFIG_GLOBAL: devNull, GIT_CONFIG_NOSYSTEM: '1' })
  const home = mkdtempSync(path.join(tmpdir(), 'velquarin-bench-site-'))
  const host = new Context()
  await host.plugin(LocalSubprocessRuntime)
  try {
    let count = 0
    return await measure(async (files) => {
      count += 1
      const folder = path.join(home, `${count}`)
      mkdirSync(folder)
      return await openSite(host, folder, await copyWith(files, folder))
    })
  } finally {
    await host.fiber.dispose()
    rmSync(home, { recursive: true, force: true, maxRetries: 3 })
  }
}

async function copyWith(files, folder) {
  const remoteUrl = path.join(folder, 'cloud.git')
  const root = path.join(folder, 'copy')
  const run = (...args) => promisify(execFile)('git', [...PERSON, ...args], { maxBuffer: 2 ** 26 })
  const git = (...args) => run('-C', root, ...args)
  await run('init', '--quiet', '--bare', '--initial-branch=main', remoteUrl)
  await run('clone', '--quiet', remoteUrl, root)
  writeFileSync(path.join(root, 'photo.jpg'), 'small')
  await git('add', '--all')
  await git('commit', '--quiet', '--message=First')
  await git('push', '--quiet', 'origin', 'main')
  for (let number = 0; number < files; number += 1) {
    const page = path.join(root, 'src', `section-${number % 100}`)
    mkdirSync(page, { recursive: true })
    writeFileSync(path.join(page, `page-${number}.astro`), `<h1>Page ${number}</h1>\n`.repeat(50))
  }
  return { root, remoteUrl, git }
}

async function openSite({ subprocess }, folder, { root, remoteUrl, git }) {
  const link = { remoteUrl, branch: 'main', provider: 'gitcode', owner: { ...ACCOUNT, siteId: 'site' } }
  const registry = path.join(folder, 'local-sites.json')
  writeFileSync(registry, JSON.stringify({ version: 1, sites: [{ ...SITE, root, git: link }] }))
  const ownership = new SiteOwnership(
    () => ({ ...ACCOUNT, isCurrent: () => true }),
    async () => [],
  )
  let processes = 0
  const spawn = (spec) => {
    processes += 1
    return subprocess.spawn(spec)
  }
  const bootstrap = { gitExecutable: await subprocess.resolveExecutable('git'), pathDirs: [] }
  const none = undefined
  const runtime = { subprocess: { spawn }, bootstrap, consent: { has: async () => true } }
  const sites = new LocalSitesService(registry, fetch, none, none, runtime, none, none, none, ownership)
  const saves = new SiteSaveService(sites, async () => 'Change')
  const save = async () => {
    await saves.start(root, 'session')
    for (;;) {
      const { state, message } = await saves.inspect(root)
      if (state === 'saved') return
      if (state !== 'running') throw new Error(message)
      await sleep(10)
    }
  }
  return { root, git, save, state: () => sites.integrationSnapshot(root), processes: () => processes }
}

async function timed(work) {
  const began = performance.now()
  await work()
  return Math.round(performance.now() - began)
}

function median(values) {
  return values.toSorted((left, right) => left - right)[Math.floor(values.length / 2)]
}
