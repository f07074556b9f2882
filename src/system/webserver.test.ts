/*
 * Checks how the desktop's web server finds a port when the one it was given cannot be had. Helper
 * servers occupy runs of ports on the loopback address, the plugin is started on the first of
 * them, and the tests look at the port it reports or the error it ends with.
 */
import { randomInt } from 'node:crypto'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { Context } from '@kestrove-ai/ravlin'
import { afterEach, expect, test } from 'vitest'
import { DesktopWebServer } from './webserver.ts'

const blockers: Server[] = []
const root = new Context()
root.logger.exporter({ export: () => undefined })

/**
 * Taking the servers out of the list first lets this run again after a failed search for ports
 * without closing one twice.
 */
const release = () => Promise.all(blockers.splice(0).map((server) => new Promise((resolve) => server.close(resolve))))
afterEach(release)

test('a port in use is passed over, and the server reports the one it got', async () => {
  const { blocked, free } = await blockedRun(3)
  const fiber = await root.plugin(DesktopWebServer, { host: '127.0.0.1', port: blocked })
  expect(root.webServer.port).toBe(free)
  expect((await fetch(`http://127.0.0.1:${free}/nowhere`)).status).toBe(404)
  await fiber.dispose()
  await expect(fetch(`http://127.0.0.1:${free}/`)).rejects.toThrow()
})

test('the search ends with the last bind error after 33 ports or at the last port', async () => {
  // 33 ports are the first one and 32 moves, so the last attempt is at `blocked + 32`, and its
  // error is the one that comes out.
  const { blocked } = await blockedRun(33)
  await expect(root.plugin(DesktopWebServer, { host: '127.0.0.1', port: blocked })).rejects.toMatchObject({
    code: 'EADDRINUSE',
    port: blocked + 32,
  })
  // If this fails because another program holds the port, it is in use all the same, which is what
  // the next lines need.
  await block(65535).catch(() => undefined)
  await expect(root.plugin(DesktopWebServer, { host: '127.0.0.1', port: 65535 })).rejects.toMatchObject({
    code: 'EADDRINUSE',
    port: 65535,
  })
  expect(root.get('webServer')).toBeUndefined()
})

test('a port that only the administrator may open is left to him', async () => {
  // Where the tests run as the administrator, they don't for a moment.
  const user = process.geteuid?.()
  if (user === 0) process.seteuid!(65534)
  // The user is restored even if the start fails, so later tests do not run with fewer rights. The
  // request goes to the reported origin because the system may have chosen the port.
  const fiber = await root.plugin(DesktopWebServer, { host: '127.0.0.1', port: 80 }).finally(() => {
    if (user === 0) process.seteuid!(0)
  })
  expect((await fetch(`${root.webServer.origin}/nowhere`)).status).toBe(404)
  await fiber.dispose()
})

// Even `localhost` is refused: the host must be exactly 127.0.0.1.
test.each(['0.0.0.0', 'localhost'])('it does not listen on %s', async (host) => {
  await expect(root.plugin(DesktopWebServer, { host, port: 0 })).rejects.toThrow(
    'kvr-plugin-desktop: Desktop WebServer requires a loopback host',
  )
})

/** Occupies `length` ports in a row; `free` is the first one after them. */
async function blockedRun(length: number): Promise<{ blocked: number; free: number }> {
  for (;;) {
    // Below the ports that systems choose, where a busy machine has no long gaps.
    const first = randomInt(12_000, 30_000)
    try {
      for (let port = first; port < first + length; port += 1) await block(port)
      const free = await block(first + length)
      // Binding the port after the run proved it free. It is the last in the list, so `pop` closes
      // that one and leaves the run occupied.
      await new Promise((resolve) => blockers.pop()!.close(resolve))
      return { blocked: first, free }
    } catch {
      // Someone else holds one of them; look elsewhere.
      await release()
    }
  }
}

async function block(port: number): Promise<number> {
  const server = createServer()
  // A failed bind arrives as an event, not as an exception. The server joins the list after this,
  // so `release` gets none that never listened.
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(port, '127.0.0.1', resolve)
  })
  blockers.push(server)
  return (server.address() as AddressInfo).port
}
