import { once } from 'node:events'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import net from 'node:net'
import { afterEach, expect, test } from 'vitest'
import type { SystemProxyConfig } from './index.ts'
import { createSystemProxySession, installProxyPolicy, proxyEnvironmentForChild, proxyRouteFor } from './index.ts'

const OFF: SystemProxyConfig = { bypass: [], bypassSimpleHostnames: false }
const TARGET = 'http://service.invalid/stream'
const cleanups: (() => unknown)[] = []
afterEach(async () => {
  for (const clean of cleanups.splice(0).reverse()) await clean()
})

test('requests and new children follow the system proxy at once, loopback never does', async () => {
  const before = proxyRouteFor(TARGET)
  const origin = await listen(http.createServer((_request, response) => response.end('[DONE]')))
  const { proxy, targets } = await startProxy(origin)
  const session = await createSystemProxySession({ ...OFF, httpProxy: proxy, httpsProxy: proxy }, {}, () => {})
  cleanups.push(() => session.dispose())

  expect(await (await fetch(TARGET)).text()).toBe('[DONE]')
  expect(await getText(TARGET)).toBe('[DONE]')
  expect(targets).toEqual(['service.invalid:80', 'service.invalid:80'])
  expect(await (await fetch(origin)).text()).toBe('[DONE]')
  expect(await getText(origin)).toBe('[DONE]')
  expect(targets).toHaveLength(2)
  expect(proxyEnvironmentForChild()).toMatchObject({ HTTP_PROXY: proxy, HTTPS_PROXY: proxy })
  expect(proxyEnvironmentForChild().NO_PROXY).toContain('127.0.0.1')

  await session.update(OFF)
  expect(proxyRouteFor(TARGET)).toEqual({ proxied: false })
  expect({ ...proxyEnvironmentForChild() }).toMatchObject({ HTTP_PROXY: undefined, HTTPS_PROXY: undefined })
  // Git and npm may have a proxy in settings of their own.
  expect(proxyEnvironmentForChild().no_proxy).toContain('127.0.0.1')
  await expect(fetch(TARGET)).rejects.toThrow('fetch failed')

  await session.update({ ...OFF, httpProxy: proxy })
  expect(await (await fetch(TARGET)).text()).toBe('[DONE]')
  expect(proxyRouteFor('https://service.invalid/')).toEqual({ proxied: false })

  await session.dispose()
  await session.dispose()
  expect(proxyRouteFor(TARGET)).toEqual(before)
  expect(proxyEnvironmentForChild()).toEqual({})
  await expect(fetch(TARGET)).rejects.toThrow('fetch failed')
  expect(targets).toHaveLength(3)
})

test('an explicit environment wins over the system and says what goes direct', () => {
  const messages: string[] = []
  const environment = {
    https_proxy: 'http://me:secret@proxy.test:8080',
    HTTP_PROXY: 'socks5://proxy.test',
    NO_PROXY: 'a.test',
  }
  const release = installProxyPolicy({ ...OFF, httpProxy: 'http://other.test/' }, environment, (text) =>
    messages.push(text),
  )
  expect(proxyRouteFor('https://b.test')).toEqual({ proxied: true, proxy: 'http://proxy.test:8080/' })
  expect(proxyRouteFor('http://b.test').proxied).toBe(false)
  expect(proxyRouteFor('https://sub.a.test').proxied).toBe(false)
  expect(proxyEnvironmentForChild().HTTPS_PROXY).toBe(environment.https_proxy)
  expect(messages).toEqual(['proxy: unsupported endpoint ignored; only HTTP and HTTPS proxies are used'])
  release()
  release()
  expect(proxyRouteFor('https://b.test').proxied).toBe(false)
})

test.each([
  ['10.*', 'http://10.1.2.3/', 'http://110.1.2.3/'],
  ['169.254/16', 'http://169.254.9.9/', 'http://169.253.9.9/'],
  ['*.corp.test', 'http://a.corp.test/', 'http://acorp.test/'],
  ['site.test:8080', 'http://site.test:8080/', 'http://site.test/'],
])('the bypass entry %s', (entry, direct, proxied) => {
  const system = { httpProxy: 'http://proxy.test/', bypass: [entry], bypassSimpleHostnames: true }
  cleanups.push(installProxyPolicy(system, {}, () => {}))
  expect([direct, proxied, 'http://intranet/'].map((url) => proxyRouteFor(url).proxied)).toEqual([false, true, false])
})

/** A proxy that leads every request for the one target to the origin. */
async function startProxy(origin: string): Promise<{ proxy: string; targets: string[] }> {
  const targets: string[] = []
  const server = http.createServer((request, response) => {
    targets.push(`${new URL(request.url!).host}:80`)
    response.end('[DONE]')
  })
  server.on('connect', (request, socket) => {
    targets.push(request.url!)
    const upstream = net.connect(Number(new URL(origin).port), '127.0.0.1', () => {
      socket.write('HTTP/1.1 200 Connection Established\r\n\r\n')
      socket.pipe(upstream).pipe(socket)
    })
    cleanups.push(() => upstream.destroy())
    socket.on('error', () => upstream.destroy())
  })
  return { proxy: await listen(server), targets }
}

async function listen(server: http.Server): Promise<string> {
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  cleanups.push(() => {
    server.closeAllConnections()
    server.close()
  })
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
}

async function getText(address: string): Promise<string> {
  const [response] = await once(http.get(address), 'response')
  return (await response.toArray()).join('')
}
