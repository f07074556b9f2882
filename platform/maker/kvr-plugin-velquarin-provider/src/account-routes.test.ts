/*
 * Runs the provider in a real host against running demo services and talks to it over HTTP, as the
 * page does. `start` builds all of this anew for each test and returns short ways to call the
 * routes, next to the services themselves, so that a test can look at or change both sides. Codes
 * that would go to a phone are read from what the services tell.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { inspect } from 'node:util'
import { HostConnection } from '@kestrove-ai/kvr-connection'
import * as credentials from '@kestrove-ai/kvr-credentials'
import { WebServer } from '@kestrove-ai/kvr-webserver'
import { Context } from '@kestrove-ai/ravlin'
import { startServices } from 'velquarin-services'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import {
  VELQUARIN_ACCOUNT_ROUTE,
  VELQUARIN_AUTH_ROUTE,
  VELQUARIN_LOGIN_BANNER_ROUTE,
  VELQUARIN_LOGIN_LOGO_ROUTE,
  VELQUARIN_USAGE_ROUTE,
  VELQUARIN_WECHAT_LOGIN_ROUTE,
} from './contracts.ts'
import * as plugin from './index.ts'

const PHONE = '13800000001'
const PASSWORD = 'open sesame'

// `start` points the provider at its services through the environment, and the next test has
// others.
afterEach(() => vi.unstubAllEnvs())

/** The provider in a host, as the application's page meets it, beside running services. */
async function start() {
  const home = mkdtempSync(path.join(tmpdir(), 'account-routes-'))
  // Vitest runs these in reverse order: the context ends first, then the services, and the folder
  // goes last.
  onTestFinished(() => rmSync(home, { recursive: true }))
  // Collects the lines of the services, among them the codes they send.
  const told: string[] = []
  const demo = { username: 'tester', password: PASSWORD, phone: PHONE, name: '林晓', organisations: ['晨光'] }
  const services = await startServices({ tell: (line) => told.push(line), demo })
  onTestFinished(() => services.close())
  // Set before the plugins are loaded below, so that the provider starts with this home and these
  // addresses.
  vi.stubEnv('KVR_HOME', home)
  vi.stubEnv('VELQUARIN_BASE_URL', services.url)
  vi.stubEnv('VELQUARIN_WECHAT_URL', services.url)

  const ctx = new Context()
  onTestFinished(() => ctx.fiber.dispose())
  // Gathers log entries and diagnostics in one list, which the last test searches for secrets.
  const logged: unknown[] = []
  ctx.logger.exporter({ export: ({ content }) => void logged.push(...content) })
  ctx.provide('velquarinAuthDiagnostics', { capture: (failure) => void logged.push(failure) })
  for (const each of [WebServer, HostConnection, credentials, plugin]) await ctx.plugin(each)
  const { auth } = ctx.velquarinProvider
  // The provider settles its state after loading. Signing in starts from a known one.
  await vi.waitFor(() => expect(auth.snapshot().status).toBe('signed-out'))

  const { origin } = ctx.webServer
  // Opening the authenticated address yields the cookie that the private routes ask for. Only its
  // name and value are sent back, without the attributes after ";".
  const index = await fetch(ctx.connection.authenticatedUrl(`${origin}/`))
  const cookie = index.headers.get('set-cookie')!.split(';')[0]!
  // A body makes it a POST, even an empty object; without one it is a GET.
  const send = (route: string, body?: object, headers: Record<string, string> = { cookie, origin }) =>
    fetch(origin + route, { method: body ? 'POST' : 'GET', headers, body: body && JSON.stringify(body) })
  const ask = async (route: string, body?: object): Promise<any> => (await send(route, body)).json()
  return {
    services,
    auth,
    logged,
    index: await index.text(),
    send,
    signIn: () => ask(VELQUARIN_AUTH_ROUTE, { action: 'password-login', account: PHONE, password: PASSWORD }),
    usage: () => ask(VELQUARIN_USAGE_ROUTE),
    wechat: (action: string, fields: object = {}) => ask(VELQUARIN_WECHAT_LOGIN_ROUTE, { action, ...fields }),
    // Adds the account and tenant of whoever is signed in, so sign in first. `fields` comes last
    // and can replace them, as a stale page would.
    account: (action: string, fields: object = {}) =>
      ask(VELQUARIN_ACCOUNT_ROUTE, { action, ...auth.reportingPrincipal(), ...fields }),
    // The code is the last six characters of the newest line, so read it before anything else is
    // told.
    lastCode: () => told.at(-1)!.slice(-6),
  }
}

/** Presses the button of WeChat's page, and answers what it hands to the callback. */
async function scan(url: string, nickname: string): Promise<{ state: string; code: string }> {
  expect(await (await fetch(url)).text()).toContain('<button>')
  // The redirect is not followed, since its `location` holds the result and nothing needs to run
  // at that address.
  const { headers } = await fetch(url, { method: 'POST', body: new URLSearchParams({ nickname }), redirect: 'manual' })
  const callback = new URL(headers.get('location')!)
  expect(callback.origin + callback.pathname).toBe(`${new URL(url).origin}/app/app`)
  return Object.fromEntries(callback.searchParams) as { state: string; code: string }
}

test('a new password needs a code of the phone, and ends every sign-in', async () => {
  const { account, auth, services, lastCode, signIn } = await start()
  await signIn()
  const { codes } = services.accounts
  // Both passwords agree unless a test passes another second one.
  const change = (code: string, confirmPassword = 'new-secret') =>
    account('change-password', { code, newPassword: 'new-secret', confirmPassword })
  expect(await account('load')).toEqual({ status: 'ready', profile: { phone: PHONE }, wechat: { status: 'unbound' } })
  // Another tenant than the one signed in is refused, as on a page left open.
  expect(await account('load', { tenantId: 'another' })).toMatchObject({ status: 'error' })
  const sent = await account('request-password-code')
  expect(sent).toEqual({ status: 'code-sent', cooldownUntil: expect.any(String) })
  expect(await account('load')).toMatchObject({ cooldownUntil: sent.cooldownUntil })
  // A second request during the cooldown is refused and sends nothing, so `lastCode` still gives
  // the first code.
  expect(await account('request-password-code')).toMatchObject({ message: expect.stringContaining('频繁') })
  expect(await change('000')).toEqual({ status: 'error', message: '验证码错误，请重新输入。' })
  // The right code with unequal passwords fails and is not used up: it works further down.
  expect(await change(lastCode(), 'other')).toMatchObject({ status: 'error' })
  const { lifetimeMs } = codes
  // With no lifetime, the code already sent counts as expired. Once the value is restored the same
  // code is accepted, so expiry is judged when a code is checked.
  codes.lifetimeMs = 0
  expect(await change(lastCode())).toEqual({ status: 'error', message: '验证码已失效，请重新获取。' })
  codes.lifetimeMs = lifetimeMs
  expect(await change(lastCode())).toEqual({ status: 'password-changed' })
  // Asks the service itself, as the old password must fail there and not just in this host.
  await expect(services.accounts.byPassword(PHONE, PASSWORD)).rejects.toThrow('账号或密码错误')
  expect(await services.accounts.byPassword(PHONE, 'new-secret')).toMatchObject({ phone: PHONE })
  expect(auth.snapshot()).toEqual({ status: 'signed-out', notice: '密码修改成功，请重新登录。' })
})

test('a WeChat that nobody knows signs in with a phone first, and by itself from then on', async () => {
  const { wechat, auth, lastCode } = await start()
  const begin = () => wechat('start', { agreementAccepted: true })
  const qr = await begin()
  expect(qr).toMatchObject({ status: 'qr', state: expect.stringMatching(/^[\w-]{43}$/), expiresAt: expect.any(String) })
  // No code is sent before the WeChat has been scanned and authorized.
  expect(await wechat('send-code', { state: qr.state, phone: PHONE })).toMatchObject({ status: 'error' })
  const callback = await scan(qr.url, '小明')
  const { state } = callback
  // A wrong code does not spend the `state`: the true callback succeeds right after it.
  expect(await wechat('authorize', { state, code: 'guess' })).toMatchObject({ status: 'error' })
  expect(await wechat('authorize', callback)).toEqual({ status: 'phone', state, expiresAt: expect.any(String) })
  // The same callback does not work twice.
  expect(await wechat('authorize', callback)).toMatchObject({ status: 'error' })
  expect(await wechat('send-code', { state, phone: PHONE })).toMatchObject({ status: 'code-sent' })
  expect(await wechat('bind-phone', { state, phone: PHONE, code: '000' })).toMatchObject({ status: 'error' })
  // Neither the scan nor a wrong code has signed anybody in.
  expect(auth.snapshot().status).toBe('signed-out')
  expect(await wechat('bind-phone', { state, phone: PHONE, code: lastCode() })).toEqual({ status: 'continue' })
  const first = auth.requestIdentity()
  expect(auth.snapshot()).toMatchObject({ status: 'authenticated', user: { phone: PHONE } })
  // The WeChat is known by now, so there is no step for a phone.
  expect(await wechat('authorize', await scan((await begin()).url, '小明'))).toEqual({ status: 'continue' })
  // Signing in again gives a new identity, though the user is the same.
  expect(auth.requestIdentity()).not.toEqual(first)

  const dropped = await begin()
  expect(await wechat('cancel', { state: dropped.state })).toEqual({ status: 'cancelled' })
  // WeChat's page still lets the user scan after the cancelling. It is the authorizing that fails
  // and asks for a new start.
  expect(await wechat('authorize', await scan(dropped.url, '小明'))).toMatchObject({ restartRequired: true })
})

test('whoever is signed in binds a WeChat that is nobody else’s', async () => {
  const { account, wechat, lastCode, signIn } = await start()
  // First gives 小红 to another phone's account, so that binding it below meets a conflict.
  const other = await scan((await wechat('start', { agreementAccepted: true })).url, '小红')
  const theirs = { state: other.state, phone: '13911112222' }
  await wechat('authorize', other)
  await wechat('send-code', theirs)
  expect(await wechat('bind-phone', { ...theirs, code: lastCode() })).toEqual({ status: 'continue' })

  await signIn()
  // The binding starts from the account route and needs a signed-in user; the scan is the same as
  // for signing in.
  const begin = async (nickname: string) => scan((await account('start-wechat-binding')).url, nickname)
  expect(await account('authorize-wechat', await begin('小红'))).toMatchObject({ message: '该微信已绑定其他账号。' })
  const callback = await begin('小明')
  const { state } = callback
  // Nobody signs in with what an account has begun.
  expect(await wechat('authorize', callback)).toMatchObject({ restartRequired: true })
  // The phone is the account's own. Signing in by WeChat has the user enter one instead.
  const step = { status: 'wechat-phone', state, phone: PHONE, expiresAt: expect.any(String) }
  expect(await account('authorize-wechat', callback)).toEqual(step)
  expect(await account('request-wechat-code', { state })).toMatchObject({ status: 'code-sent' })
  expect(await account('confirm-wechat-binding', { state, code: '000' })).toMatchObject({ status: 'error' })
  const bound = await account('confirm-wechat-binding', { state, code: lastCode() })
  expect(bound).toEqual({ status: 'wechat-bound', nickname: '小明' })
  expect(await account('load')).toMatchObject({ wechat: { status: 'bound', nickname: '小明' } })
  // Cancelling after the binding is done is no error.
  expect(await account('cancel-wechat-binding', { state })).toEqual({ status: 'cancelled' })
})

test('whoever the service no longer knows is signed out here too', async () => {
  const { usage, auth, services, signIn } = await start()
  await signIn()
  const { accounts } = services
  // Ends the sessions at the service alone. The host learns of it only when its next request is
  // turned down.
  accounts.sessions.closeAll(accounts.byUsername('tester')!.id)
  // Any request would do; what matters is the state it leaves behind.
  await usage()
  expect(auth.snapshot().status).toBe('signed-out')
})

test('the page gets usage, images and the address of the agreements, and nobody else does', async () => {
  const { usage, send, index, services, signIn } = await start()
  // With the cookie but nobody signed in it is 401. Without the cookie, further down, it is 403.
  expect((await send(VELQUARIN_USAGE_ROUTE)).status).toBe(401)
  await signIn()
  expect(await usage()).toMatchObject({ accountBalance: 200, packageDetails: [{ balance: 1234.56 }, {}] })
  expect(index).toContain(`window["__VELQUARIN_PUBLIC_SITE__"]=${JSON.stringify(services.url)}`)
  for (const page of ['/user-service-agreement', '/privacy-policy']) {
    expect(await (await fetch(services.url + page)).text()).toContain('<h1>')
  }
  const images = [VELQUARIN_LOGIN_BANNER_ROUTE, VELQUARIN_LOGIN_LOGO_ROUTE]
  const types = await Promise.all(images.map(async (image) => (await send(image)).headers.get('content-type')))
  expect(types).toEqual(['image/jpeg', 'image/png'])
  // An empty object, because `undefined` would bring back the default headers with the cookie.
  const withoutCookie = {}
  const reads = [VELQUARIN_USAGE_ROUTE, ...images].map((route) => send(route, undefined, withoutCookie))
  const writes = [VELQUARIN_ACCOUNT_ROUTE, VELQUARIN_WECHAT_LOGIN_ROUTE].map((route) => send(route, {}, withoutCookie))
  const answers = await Promise.all([...reads, ...writes])
  expect(answers.map(({ status }) => status)).toEqual([403, 403, 403, 403, 403])
})

test.each([
  ['refuses', { refuse: { status: 503, body: '{"token":"from the service"}' } }, 'error'],
  ['answers nonsense', { refuse: { status: 200, body: '<html>from the service' } }, 'error'],
  ['breaks off', { breakOff: true }, 'error'],
  ['is slow', { delayMs: 100 }, undefined],
])('a service that %s', async (_name, fault, status) => {
  const { services, account, wechat, usage, logged, auth, signIn } = await start()
  // Comes before the fault, which would make the sign-in fail as well.
  await signIn()
  services.fail('/api/', fault)
  // This code was never sent, so the change fails even when the service is merely slow.
  const change = { code: '246810', newPassword: 'my-password', confirmPassword: 'my-password' }
  const answers = await Promise.all([
    account('load'),
    account('start-wechat-binding'),
    wechat('start', { agreementAccepted: true }),
    usage(),
    account('change-password', change),
  ])
  // The slow service still gives the usual answers. Usage has no `status` when it succeeds, hence
  // the bare `undefined` in fourth place.
  const expected = [status ?? 'ready', status ?? 'wechat-qr', status ?? 'qr', status, 'error']
  expect(answers.map((answer) => answer.status)).toEqual(expected)
  // The default depth would shorten nested objects to "[Object]" and could hide a secret in them.
  const said = inspect([logged, answers], { depth: 9 })
  // None of these may reach a log or the page: the token, the code, the password, or the service's
  // own words.
  const secrets = [auth.requestIdentity()!.token, change.code, change.newPassword, 'from the service']
  expect(secrets.filter((secret) => said.includes(secret))).toEqual([])
})
