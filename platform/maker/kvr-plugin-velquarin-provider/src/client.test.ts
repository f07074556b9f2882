/*
 * Runs a real host and a page's client in one process, joined by HTTP and a web socket.
 * `startHost` loads the plugins and fetches the index page for its cookie and the sign-in state
 * written into it; `openPage` stubs what a browser would supply, connects the socket and applies
 * the client. The tests then change the sign-in from either side and compare what the page sees.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { PageContext } from '@kestrove-ai/kvr-client'
import { HostConnection } from '@kestrove-ai/kvr-connection'
import * as credentials from '@kestrove-ai/kvr-credentials'
import { WebServer } from '@kestrove-ai/kvr-webserver'
import { Context } from '@kestrove-ai/ravlin'
import { DEMO_ACCOUNT, startServices } from 'velquarin-services'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { WebSocket as Client } from 'ws'
import { HostLink } from '../../../host/kvr-client-connection/src/host-link.ts'
import { RemoteDirectory } from '../../../host/kvr-client-connection/src/remote-directory.ts'
import { apply } from './client.ts'
import { VELQUARIN_AUTH_ROUTE, VELQUARIN_AUTH_TRANSPORT_LOGS } from './contracts.ts'
import * as plugin from './index.ts'

afterEach(() => {
  vi.unstubAllEnvs()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

async function startHost() {
  const home = mkdtempSync(path.join(tmpdir(), 'sign-in-page-'))
  // Clean-ups run in reverse order, so the host is disposed before its home directory is deleted.
  onTestFinished(() => rmSync(home, { recursive: true }))
  vi.stubEnv('KVR_HOME', home)
  const host = new Context()
  onTestFinished(() => host.fiber.dispose())
  for (const part of [credentials, WebServer, HostConnection, plugin]) await host.plugin(part)
  const { origin } = host.webServer
  const index = await fetch(host.connection.authenticatedUrl(`${origin}/`))
  // Keeps just the name and value, which end at the first semicolon; the attributes don't belong
  // in a request.
  const cookie = index.headers.get('set-cookie')!.split(';')[0]!
  return { host, origin, cookie, index: await index.text() }
}

/** A page of the host, as far as this package needs one. */
async function openPage() {
  const { host, origin, cookie, index } = await startHost()
  const headers = { origin, cookie }
  // The state stands as JSON in a script of the index page. Without it `given` stays undefined,
  // `apply` returns early and the page gets no `velquarinAuth`.
  const given = /\["__VELQUARIN_AUTH__"\]=(.+?)<\/script>/.exec(index)?.[1]
  vi.stubGlobal('__VELQUARIN_AUTH__', given && JSON.parse(given))
  const send = globalThis.fetch
  // Node's fetch takes no relative address and keeps no cookies, so both are added for paths, as a
  // browser would. Full addresses go out untouched.
  vi.stubGlobal('fetch', (url: string, init?: RequestInit) =>
    url.startsWith('/') ? send(origin + url, { ...init, headers: { ...init?.headers, ...headers } }) : send(url, init),
  )
  const page = new Context('page') as unknown as PageContext
  const directory = new RemoteDirectory(page)
  const socket = () =>
    new Client(`${origin.replace('http', 'ws')}/_kvr/connection`, { headers }) as unknown as WebSocket
  // The type is written out because the callback mentions `link` inside its own initializer, where
  // it can't be inferred.
  const link: HostLink = new HostLink(socket, {
    state: () => undefined,
    host: (info, names) => directory.update(link, info, names),
  })
  onTestFinished(() => link.close())
  apply(page)
  return { host, origin, auth: page.get('velquarinAuth') }
}

test('the page signs in, hears what happens elsewhere, and keeps its snapshot until something changes', async () => {
  const services = await startServices()
  onTestFinished(() => services.close())
  vi.stubEnv('VELQUARIN_BASE_URL', services.url)
  const { host, origin, auth } = await openPage()
  await vi.waitFor(() => expect(auth!.getSnapshot()).toEqual({ status: 'signed-out' }))
  const { username: account, password } = DEMO_ACCOUNT
  const { tenants } = await auth!.request({ action: 'password-login', account, password, agreementAccepted: true })
  const entered = await auth!.request({ action: 'select-tenant', tenantId: tenants![0]!.id })
  expect(entered).toMatchObject({ status: 'authenticated', tenant: tenants![0] })
  // The token stays with the host; the page must not get it in any field.
  expect(JSON.stringify(entered)).not.toContain(host.velquarinProvider.auth.requestIdentity()!.token)
  // `toBe` and not `toEqual`: an answer with equal content must leave the very same object in the
  // store.
  expect(await auth!.refresh()).toBe(entered)

  // Subscribed only now, so the single call counted below is the one for the invalidation.
  const heard = vi.fn()
  auth!.subscribe(heard)
  // Done on the host without any request of the page, which can learn of it only through the
  // watched remote state.
  await host.velquarinProvider.auth.invalidateFromGateway(host.velquarinProvider.auth.requestIdentity()!)
  await vi.waitFor(() => expect(auth!.getSnapshot().status).toBe('signed-out'))
  expect(heard).toHaveBeenCalledOnce()

  // A full address passes the stub without the cookie, so the host refuses it.
  expect((await fetch(origin + VELQUARIN_AUTH_ROUTE)).status).toBe(403)
  const written = vi.spyOn(console, 'error').mockReturnValue()
  await expect(auth!.request({ action: 'unheard-of' })).rejects.toThrow()
  // From here on nobody answers. Both requests reject, but only the second writes to the console:
  // the host did answer the unknown action, and the client logs just those that got no answer.
  await host.fiber.dispose()
  await expect(auth!.request({ action: 'logout' })).rejects.toThrow()
  expect(written.mock.calls).toEqual([[VELQUARIN_AUTH_TRANSPORT_LOGS.POST]])
})

test('without a service the page has no sign-in, and an identity of the environment can’t be changed there', async () => {
  vi.stubEnv('VELQUARIN_BASE_URL', '')
  const { host, auth: none } = await openPage()
  expect([host.velquarinProvider.hasAccounts, none]).toEqual([false, undefined])
  // Puts the real fetch back, so that the second page wraps that one and not the stub of the first
  // page.
  vi.unstubAllGlobals()
  vi.stubEnv('VELQUARIN_ACCOUNT_ID', 'me')
  vi.stubEnv('VELQUARIN_GATEWAY_API_KEY', 'key')
  const { auth } = await openPage()
  // Logging out changes nothing here: the answer still says authenticated, with a warning that the
  // account comes from the launch environment.
  expect(await auth!.request({ action: 'logout' })).toMatchObject({
    status: 'authenticated',
    warning: expect.stringContaining('启动环境'),
  })
})
