import { once } from 'node:events'
import { existsSync, renameSync, rmSync } from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test, vi } from 'vitest'
import { posixTest } from '../../../tests/posix-test.ts'
import { writeFiles } from '../../common/test-folder.ts'
import { LocalSiteReadinessError } from '../errors.ts'
import { allocateLocalSitePort } from './ports.ts'
import { pageOf, testSite, testSiteManager, uncertainSubprocess } from './test-processes.ts'

const STOPPED = { status: 'stopped', managed: false }

/** The port of a server that is no site. */
async function stranger(): Promise<number> {
  const server = http.createServer((_request, response) => response.end('hello')).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  return (server.address() as AddressInfo).port
}

posixTest('projects of npm and pnpm run at once, each on its own port, and start again after a stop', async () => {
  const manager = await testSiteManager()
  const sites = [testSite(), testSite(undefined, undefined, { 'package-lock.json': '{}' })]
  const runtimes = await Promise.all(sites.map((site) => manager.start(site, pageOf(site))))
  const ports = runtimes.map(({ port }) => port)
  expect(new Set(ports).size).toBe(2)
  expect(runtimes).toEqual(
    ports.map((port) => ({ status: 'running', managed: true, port, url: `http://127.0.0.1:${port}/` })),
  )
  const [first, second] = sites as [(typeof sites)[0], (typeof sites)[0]]
  expect(await manager.start(first, vi.fn())).toBe(runtimes[0])
  expect(manager.decorate(first)).toEqual({ ...first, runtime: runtimes[0] })

  expect(await manager.stop(first.id)).toBe(true)
  expect(manager.snapshot(first.id)).toEqual(STOPPED)
  await expect(fetch(runtimes[0]!.url!)).rejects.toThrow()
  expect(await manager.stop(first.id)).toBe(false)
  expect(await manager.start(first, pageOf(first))).toMatchObject({ status: 'running' })

  await manager.stopAll()
  expect(sites.map(({ id }) => manager.snapshot(id))).toEqual([STOPPED, STOPPED])
  await expect(fetch(runtimes[1]!.url!)).rejects.toThrow()
  await expect(manager.start(second, pageOf(second))).rejects.toThrow('local site process manager is closed')
})

posixTest.each([
  ['its script', { 'package.json': { scripts: { dev: 'NODE_OPTIONS=--no-warnings node dev.js' } } }],
  ['its npm settings', { 'package-lock.json': '{}', '.npmrc': 'node-options=--no-warnings' }],
])('a server proves to be ours although the options of Node are replaced by %s', async (_where, files) => {
  const manager = await testSiteManager()
  const site = testSite(undefined, undefined, files)
  expect(await manager.start(site, pageOf(site))).toMatchObject({ status: 'running' })
})

test('a port that a stranger has, or takes in the last moment, is left to it', async () => {
  const port = await stranger()
  const site = testSite(undefined, port)
  const manager = await testSiteManager()
  expect((await manager.start(site, pageOf(site))).port).not.toBe(port)

  const late = await testSiteManager({
    allocatePort: async (preferred, taken) => (taken.has(port) ? allocateLocalSitePort(preferred, taken) : port),
  })
  const moved = await late.start(site, pageOf(site))
  expect([moved.status, moved.port === port]).toEqual(['running', false])

  const strangers = [port, await stranger(), await stranger()]
  const unlucky = await testSiteManager({
    allocatePort: async (_preferred, taken) => strangers.find((one) => !taken.has(one))!,
  })
  await expect(unlucky.start(site, pageOf(site))).rejects.toThrow('local site port was taken during startup')
  expect(unlucky.snapshot(site.id)).toMatchObject({ status: 'failed', managed: false })
  expect(await (await fetch(`http://127.0.0.1:${port}`)).text()).toBe('hello')
})

const LATE = 'local site did not become ready in time'

test.each([
  ['never listens', 'setInterval(() => {}, 1000)', 100, LATE],
  ['never has its page', undefined, 30_000, `${LATE} (HTTP server started; page/editor readiness timed out)`],
  ['ends', 'console.error("no such theme"); process.exit(3)', 30_000, 'local site process exited with code 3'],
])('a site that %s has failed, and says why until nothing is found of it', async (_name, program, limit, message) => {
  const manager = await testSiteManager({ readinessTimeoutMs: limit, unhealthyTimeoutMs: 100 })
  const site = testSite(program)
  await expect(manager.start(site, async () => undefined)).rejects.toThrow(message)
  const { message: shown, ...state } = manager.snapshot(site.id)
  expect(state).toEqual({ status: 'failed', managed: false })
  expect(shown!.startsWith(message)).toBe(true)
  expect(shown!.includes('no such theme')).toBe(message.includes('exited'))
  manager.observeProbe(site.id, 'not-running', site, undefined)
  expect(manager.snapshot(site.id)).toEqual(STOPPED)
})

test.each([
  ['', /^no editor\n/],
  ["console.error('12:00:00 [ERROR] No such tea\\n  Stack trace:');", /^No such tea\n\nno editor\n/],
])('a page that proves the failure ends the start at once, with its own error first: %s', async (error, message) => {
  const manager = await testSiteManager()
  const site = testSite(`${error}
    const port = process.argv[process.argv.indexOf('--port') + 1]
    require('node:http').createServer((_request, response) => response.end()).listen(port, '127.0.0.1')`)
  const isReady = async () => {
    throw new LocalSiteReadinessError('no editor')
  }
  await expect(manager.start(site, isReady)).rejects.toThrow(message)
})

posixTest('a server that dies later has failed, and its port stays taken until its children are gone', async () => {
  const child = `process.on('SIGTERM', () => {}); console.log('child'); setInterval(() => {}, 1000)`
  const manager = await testSiteManager()
  const site = testSite(`
    const port = process.argv[process.argv.indexOf('--port') + 1]
    require('node:child_process').spawn(process.execPath, ['-e', ${JSON.stringify(child)}], { stdio: 'inherit' })
    require('node:http').createServer((request, response) => {
      if (request.url === '/die') process.exit(7)
      response.end(process.cwd())
    }).listen(port, '127.0.0.1')`)
  const { url, port } = await manager.start(site, pageOf(site))
  await expect(fetch(`${url}die`)).rejects.toThrow()
  const died = () => expect(manager.snapshot(site.id)).toMatchObject({ status: 'failed', managed: true, port })
  await vi.waitFor(died)
  await expect(manager.start(site, pageOf(site))).rejects.toThrow('local site process exited with code 7')
  expect(() => manager.forget(site.id)).toThrow('cannot forget a local site while its process is active')

  const released = () => expect(manager.snapshot(site.id)).toMatchObject({ status: 'failed', managed: false })
  await vi.waitFor(released)
  expect(manager.snapshot(site.id).message).toContain('stdout:\n')
  expect((await manager.start(site, pageOf(site))).status).toBe('running')
})

posixTest('a server ends with its folder', async () => {
  const manager = await testSiteManager()
  const site = testSite()
  const { url } = await manager.start(site, pageOf(site))
  renameSync(site.root, `${site.root}-elsewhere`)
  onTestFinished(() => rmSync(`${site.root}-elsewhere`, { recursive: true }))
  // As a dev server does that still writes its cache.
  writeFiles(site.root, { 'node_modules/.vite/deps/package.json': '' })
  const ended = { status: 'failed', managed: false, message: expect.stringMatching(/^local site folder has gone/) }
  await vi.waitFor(() => expect(manager.snapshot(site.id)).toMatchObject(ended))
  await expect(fetch(url!)).rejects.toThrow()
  await expect.poll(() => existsSync(site.root)).toBe(false)
})

test('a stop ends a start at any moment, and a second start joins the first', async () => {
  const manager = await testSiteManager()
  const site = testSite()
  const early = manager.start(site, pageOf(site))
  expect(manager.snapshot(site.id)).toEqual({ status: 'starting', managed: true })
  expect(await manager.stop(site.id)).toBe(false)
  expect(await early).toEqual(STOPPED)

  const asked = Promise.withResolvers<void>()
  const hanging = () => {
    asked.resolve()
    return new Promise<undefined>(() => {})
  }
  const starts = [manager.start(site, hanging), manager.start(site, pageOf(site))]
  await asked.promise
  expect(await manager.stop(site.id)).toBe(true)
  expect(await Promise.all(starts)).toEqual([STOPPED, STOPPED])
})

test('no server stays when the caller may no longer start the site, before the launch or after it', async () => {
  const manager = await testSiteManager()
  const site = testSite()
  for (const allowed of [0, 1]) {
    let asked = 0
    const authorize = () => {
      if (asked++ === allowed) throw new Error('account changed')
    }
    await expect(manager.start(site, pageOf(site), false, authorize)).rejects.toThrow('account changed')
    expect(manager.snapshot(site.id)).toEqual({ status: 'failed', managed: false, message: 'account changed' })
  }
})

posixTest('a project is held by one at a time: a start, an update or an install', async () => {
  const manager = await testSiteManager()
  const site = testSite()
  const busy = '站点正在执行另一项操作，请稍后更新。'
  const starting = manager.start(site, pageOf(site))
  expect(() => manager.reserveEditorUpdate(site.root)).toThrow(busy)
  await expect(manager.installDependencies(site.root, 'project')).rejects.toThrow('is starting or running')
  await starting

  const release = manager.reserveEditorUpdate(`/${site.root}`)
  expect(() => manager.reserveEditorUpdate(site.root)).toThrow(busy)
  await manager.stopForEditorUpdate(site.id)
  await expect(manager.stopForEditorUpdate(site.id)).rejects.toThrow('无法确认站点进程归属，更新未执行。')
  await expect(manager.start(site, pageOf(site))).rejects.toThrow('dependencies are being installed')
  await expect(manager.installDependencies(site.root, 'project')).rejects.toThrow('此站点正在更新编辑器，请稍候。')
  expect((await manager.resumeAfterEditorUpdate(site, pageOf(site))).status).toBe('running')
  release()
  await expect(manager.resumeAfterEditorUpdate(site, pageOf(site))).rejects.toThrow('编辑器更新不再持有站点操作权。')
  await manager.stop(site.id)

  const installing = manager.installDependencies(site.root, 'project')
  await expect(manager.start(site, pageOf(site))).rejects.toThrow('dependencies are being installed')
  expect(() => manager.reserveEditorUpdate(site.root)).toThrow(busy)
  await installing
  const again = manager.reserveEditorUpdate(site.root)
  release()
  expect(() => manager.reserveEditorUpdate(site.root)).toThrow(busy)
  again()
})

test('probes tell of servers that were started elsewhere, and nothing about a later run', async () => {
  const manager = await testSiteManager()
  const site = testSite()
  manager.observeProbe(site.id, 'open', site, undefined)
  const external = { status: 'external-running', managed: false, port: site.port, url: site.url }
  expect(manager.snapshot(site.id)).toEqual(external)
  manager.observeProbe(site.id, 'not-running', site, 'another run')
  expect(manager.snapshot(site.id)).toEqual(external)
  manager.forget(site.id)
  expect(manager.snapshot(site.id)).toEqual(STOPPED)

  const runtime = await manager.start(site, pageOf(site))
  const runId = manager.getRunId(site.id)!
  expect([undefined, 'another run', runId].map((id) => manager.isProbeCurrent(site.id, id))).toEqual([
    false,
    false,
    true,
  ])
  manager.observeProbe(site.id, 'not-running', site, runId)
  manager.observeProbe(site.id, 'open', { ...site, port: 1, url: 'http://127.0.0.1:1/' }, runId)
  expect(manager.snapshot(site.id)).toBe(runtime)
  expect(JSON.stringify(manager.decorate(site))).not.toContain(runId)
})

test('a process whose end is not certain keeps its site and its port until it is', async () => {
  let isGone = true
  const manager = await testSiteManager({ subprocess: await uncertainSubprocess(() => isGone) })
  const site = testSite()
  const { port } = await manager.start(site, pageOf(site))
  isGone = false
  const unconfirmed = 'local site process tree exit could not be confirmed'
  await expect(manager.stop(site.id)).rejects.toThrow(unconfirmed)
  expect(manager.snapshot(site.id)).toMatchObject({ status: 'failed', managed: true, port, message: unconfirmed })
  await expect(manager.start(site, pageOf(site))).rejects.toThrow(unconfirmed)
  await expect(manager.stopForEditorUpdate(site.id)).rejects.toThrow('站点进程尚未完全退出，请停止后再更新。')
  await expect(manager.stopAll()).rejects.toThrow(unconfirmed)
  isGone = true
  await manager.stopAll()
  expect(manager.snapshot(site.id)).toEqual(STOPPED)
})
