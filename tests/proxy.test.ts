/*
 * Checks that requests from the host, the page and a child process go through the proxy named in
 * the environment, while those to this machine go direct. Two local servers answer with different
 * texts, so the text tells which way a request took. The proxy also notes the Host header of each
 * request it hears, and that list is compared at the end.
 */
import { once } from 'node:events'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { writeFiles } from '../src/common/test-folder.ts'
import { machine } from './desktop.ts'

test('with a proxy in the environment every request takes it, but none to this machine', async () => {
  const asked: (string | undefined)[] = []
  const proxy = await listen('by the proxy', (request) => asked.push(request.headers.host))
  const local = await listen('direct')
  const { home, start } = machine()
  // A desktop with settings of its own for proxies, and none set.
  writeFiles(home, { '.config/kioslaverc': '[Proxy Settings]\nProxyType=0\n' })
  const desktop = await start({
    http_proxy: proxy,
    https_proxy: proxy,
    NO_PROXY: '',
    no_proxy: '',
    XDG_CURRENT_DESKTOP: 'KDE',
    KDE_SESSION_VERSION: '6',
  })
  await desktop.healthy()

  const inHost = (url: string) => desktop.run((_inside, url) => fetch(url).then((answer) => answer.text()), url)
  expect(await inHost('http://host.invalid/')).toBe('by the proxy')
  expect(await inHost(local)).toBe('direct')

  // In no-cors mode the page cannot read the answer, only that one came. Which way it took shows
  // in the hosts that the proxy has heard.
  const inPage = (url: string) =>
    desktop.run(
      ({ page }, url) => page()!.runScript(`fetch('${url}', { mode: 'no-cors' }).then(() => 'answered')`),
      url,
    )
  expect(await inPage('http://page.invalid/')).toBe('answered')
  expect(await inPage(local)).toBe('answered')

  const inChild = (url: string) =>
    desktop.run(
      async ({ ctx }, node, url) => {
        // Node's own fetch heeds the proxy variables only with --use-env-proxy. The option -p also
        // prints the pending promise, so the checks look for the text within the output.
        const child = ctx.get('subprocess')!.spawn({
          argv: [node, '--use-env-proxy', '-p', `fetch('${url}').then((answer) => answer.text()).then(console.log)`],
          cwd: process.cwd(),
          stdio: { stdin: 'ignore', stdout: { maxBytes: 1000 }, stderr: { maxBytes: 1000 } },
          graceMs: 1000,
        })
        await child.done
        return child.collected.stdout!.readFrom(0).text
      },
      process.execPath,
      url,
    )
  expect(await inChild('http://child.invalid/')).toContain('by the proxy')
  expect(await inChild(local)).toContain('direct')
  // A set, since a host may be asked for more than once. The local server's address must not be in
  // it, which proves that no request to this machine took the proxy.
  expect(new Set(asked)).toEqual(new Set(['host.invalid', 'page.invalid', 'child.invalid']))
})

/** Also takes whatever is sent to another address through it. */
async function listen(text: string, hear: (request: http.IncomingMessage) => void = () => undefined): Promise<string> {
  const server = http.createServer((request, response) => {
    hear(request)
    response.end(text)
  })
  server.on('connect', (_request, socket) => {
    socket.write('HTTP/1.1 200 Connection Established\r\n\r\n')
    // Hands the tunnel's socket back to the same server, which then reads the request inside as if
    // it had come directly. So `hear` gets that request with its own Host header, not the CONNECT
    // before it.
    server.emit('connection', socket)
  })
  // Port 0 lets the system pick a free one, which is known only after the listening event.
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
}
