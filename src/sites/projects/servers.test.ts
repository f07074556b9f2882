/*
 * Drives one site through start, stop, restart, probe and editor update, with a package manager
 * script that spawns a small HTTP server for the site. Each test builds its own project and
 * service with testRunnableSite, adds the folder, acts on the site by its id and mostly reads the
 * result back through `runtime`, which lists the sites anew. The spawned server is a script with a
 * shebang line and an executable bit, which the tests under posixTest rely on.
 */
import { once } from 'node:events'
import { cpSync, renameSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { posixTest } from '../../../tests/posix-test.ts'
import { writeFiles } from '../../common/test-folder.ts'
import { MANIFEST, testRunnableSite } from './test-project.ts'

const LINK = { remoteUrl: 'https://host/shop.git', branch: 'main', provider: 'gitcode' } as const
/**
 * Mostly compared with toEqual, so a port left over from an ended server would fail the test.
 * RUNNING is matched loosely, because a running site also has a port.
 */
const STOPPED = { status: 'stopped', managed: false }
const RUNNING = { status: 'running', managed: true }

posixTest('a site is started once, opened, started anew and stopped', async () => {
  const { service, root, id, runtime } = await testRunnableSite()
  await service.add(root)
  // Both calls go out before either settles, so they meet in the holds under the same id, and both
  // have to answer true.
  expect(await Promise.all([service.start(id), service.start(id)])).toEqual([true, true])
  const first = await runtime()
  expect(first).toMatchObject(RUNNING)
  expect(await service.probe(id)).toMatchObject({ status: 'open', site: { port: first!.port, runtime: RUNNING } })

  expect(await service.restart(id)).toBe(true)
  expect(await runtime()).toMatchObject(RUNNING)
  expect(await Promise.all([service.stop(id), service.stop(id)])).toEqual([true, true])
  expect(await runtime()).toEqual(STOPPED)
  expect(await service.probe(id)).toMatchObject({ status: 'not-running', site: { runtime: STOPPED } })
  expect(await service.stop(id)).toBe(false)
  // An id without a site gives false where a server would be started, and undefined where one is
  // stopped or looked for.
  const unknown = [service.start('x'), service.restart('x'), service.stop('x'), service.probe('x')]
  expect(await Promise.all(unknown)).toEqual([false, false, undefined, undefined])
})

posixTest('the server of a site ends when another one is added in its place', async () => {
  const { service, root, id, runtime } = await testRunnableSite()
  const { site } = await service.add(root)
  await service.start(id)
  await service.registry.persist({ ...site!, git: LINK })
  // The id comes from the path, so the copy gets the id of the folder that was moved away. The old
  // server runs on until the copy is added.
  renameSync(root, `${root}-2026`)
  cpSync(`${root}-2026`, root, { recursive: true })
  expect(await runtime()).toMatchObject(RUNNING)
  expect(await service.add(root)).toMatchObject({ site: { runtime: STOPPED } })
})

test('a server that somebody else runs is used, and left alone', async () => {
  const { service, root, id, runtime } = await testRunnableSite()
  // Encoded twice: first as JSON, then as the string literal that holds this JSON in the page's
  // script.
  const payload = JSON.stringify(JSON.stringify({ projectRoot: root }))
  const page = `meta.name = "kvr-visual-editor"; meta.content = ${payload};`
  const server = createServer((_request, response) => response.end(page)).listen(0, '127.0.0.1')
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  // Port 0 lets the system choose a free port, so the dev script can name it only once the server
  // listens.
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  writeFiles(root, { 'package.json': { ...MANIFEST, scripts: { dev: `astro dev --port ${port}` } } })
  await service.add(root)
  // True without a process of ours, because the probe finds the page open before the process
  // manager is asked to start one.
  expect(await service.start(id)).toBe(true)
  expect(await runtime()).toMatchObject({ status: 'external-running', managed: false, port })
  expect(await service.stop(id)).toBe(false)
  await expect(service.restart(id)).rejects.toThrow('站点由其他程序启动，请在原终端重新启动。')
  expect(await service.probe(id)).toMatchObject({ status: 'open', site: { port } })
})

test('a stop ends a start at any moment', async () => {
  const { service, manager, root, id, runtime } = await testRunnableSite()
  await service.add(root)
  const early = service.start(id)
  // The start has not reached the process manager yet, so there is no server to stop. The start
  // itself still answers true, as one that was given up.
  expect(await service.stop(id)).toBe(false)
  expect(await early).toBe(true)
  expect(await runtime()).toEqual(STOPPED)

  const late = service.start(id)
  // A port in the snapshot shows that the process manager has taken over, so this stop has
  // something to end and answers true.
  await vi.waitFor(() => expect(manager.snapshot(id)).toMatchObject({ status: 'starting', port: expect.anything() }))
  expect(await service.stop(id)).toBe(true)
  expect(await late).toBe(true)
  expect(await runtime()).toEqual(STOPPED)
})

test('a site starts only for the one who has asked', async () => {
  const ask = vi.fn(fetch)
  const { service, account, root, id, runtime } = await testRunnableSite({ ask })
  await service.add(root)
  const changed = 'local site start account changed'
  // The account is checked before anything else, hence no page is asked for.
  await expect(service.start(id, 'li')).rejects.toThrow(changed)
  expect(ask).not.toHaveBeenCalled()
  // The account changes while the probe is waiting, which only the second check, after the probe,
  // can notice.
  ask.mockImplementation(async () => {
    account.current = 'li'
    throw new Error('no server')
  })
  await expect(service.start(id)).rejects.toThrow(changed)
  delete account.current
  await expect(service.start(id)).rejects.toThrow(changed)
  expect(await runtime()).toEqual(STOPPED)
})

const PENDING = '项目依赖已变化，请先确认同步依赖，再启动站点。'
const CHANGED = '站点或依赖状态已变化，请重新检查后再重启。'
const UNFINISHED = '站点正在更新或等待恢复，请先处理编辑器更新。'

// A restart checks the packages itself and refuses with its own words. An unfinished editor update
// passes that check, so the restart gets its refusal from the start it ends with.
test.each([
  ['.vlq-dependency-sync.json', PENDING, CHANGED],
  ['.vlq-editor-update.json', UNFINISHED, UNFINISHED],
  ['pnpm-lock.yaml', PENDING, CHANGED],
  ['a pull', PENDING, CHANGED],
])('a project stays closed because of %s', async (reason, start, restart) => {
  const { service, root, id } = await testRunnableSite()
  await service.add(root)
  await service.dependenciesPending(root)
  if (reason === 'a pull') service.holds.take('pull', root)
  else writeFiles(root, { [reason]: {} })
  await expect(service.start(id)).rejects.toThrow(start)
  await expect(service.restart(id)).rejects.toThrow(restart)
  expect(await service.probe(id)).toMatchObject({ status: 'not-running' })
})

test('a linked site starts only when its repository allows it', async () => {
  const { service, root, id } = await testRunnableSite()
  const { site } = await service.add(root)
  // The service was built without a Git runtime, so a linked site is refused at every way in.
  await service.registry.persist({ ...site!, git: LINK })
  for (const enter of ['start', 'restart', 'probe'] as const) {
    await expect(service[enter](id)).rejects.toThrow('local site git runtime is unavailable')
  }
})

posixTest('an editor update has the site for itself, and sees it run again', async () => {
  // How many more pages `ask` lets through. With 1, the first request is answered and the second
  // one throws.
  let pages = Number.POSITIVE_INFINITY
  const ask: typeof fetch = async (...request) => {
    if (--pages < 0) throw new Error('no page')
    return await fetch(...request)
  }
  const { service, manager, root, id } = await testRunnableSite({ ask })
  await service.add(root)
  await service.start(id)
  const host = service.servers.forUpdates()
  const site = (await host.site(root))!
  expect(await host.site(path.join(root, 'x'))).toBeUndefined()

  // A pull in quite another folder is enough to refuse the update.
  const endPull = service.holds.take('pull', '/elsewhere')
  await expect(host.reserve(site)).rejects.toThrow('站点正在执行另一项操作，请稍后更新。')
  endPull()
  const release = await host.reserve(site)
  await expect(service.start(id)).rejects.toThrow('站点正在更新编辑器，请稍候。')
  await expect(service.stop(id)).rejects.toThrow('站点正在更新编辑器，请在更新弹窗中取消。')
  expect(host.snapshot(site)).toMatchObject(RUNNING)
  await host.stop(site)
  expect(host.snapshot(site)).toEqual(STOPPED)
  expect(await host.start(site)).toMatchObject(RUNNING)

  await host.stop(site)
  // The one page is used up by the readiness check, so the look after the resume fails and the
  // server has to be stopped again.
  pages = 1
  await expect(host.start(site)).rejects.toThrow('更新后站点健康检查未通过，请检查启动错误。')
  expect(manager.snapshot(id)).toEqual(STOPPED)
  release()
  pages = Number.POSITIVE_INFINITY
  expect(await service.start(id)).toBe(true)
})
