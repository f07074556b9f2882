/*
 * Runs the settings client against a real HTTP server on the loopback address, so headers,
 * redirects and JSON parsing are those of the platform's `fetch`. The tests share two variables
 * with the server: a test puts the next reply into `answer`, calls the client, and finds what was
 * sent at the end of `asked`. This works because the calls are awaited one after another; running
 * them at the same time would mix up replies and records. The cases cover the requests, the fields
 * that are dropped and the limits on both sides.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { DesktopSettingsApi } from './desktop-settings-api.ts'
import { createDesktopSettingsApi } from './desktop-settings-api.ts'

const asked: unknown[] = []
let answer: { status?: number; body?: unknown; location?: string } = {}
const server = createServer(async (request, response) => {
  const { method, url, headers } = request
  const body = await text(request)
  // A request with a body is recorded with its content type and parsed JSON, one without with its
  // cache header. `openTerminal` sends `{}`, which is text too, so it takes the longer form.
  asked.push(body ? [method, url, headers['content-type'], JSON.parse(body)] : [method, url, headers['cache-control']])
  const { status = 200, body: content = '', location } = answer
  response.writeHead(status, location ? { location } : {})
  // Strings go out as they are, which lets a case reply with something that isn't JSON.
  response.end(typeof content === 'string' ? content : JSON.stringify(content))
})
let api: DesktopSettingsApi
beforeAll(async () => {
  // Port 0 lets the system pick a free port, which is known only once the server listens; hence
  // the wait before `address()`.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  // The client uses paths without an origin, which `fetch` in Node can't resolve. Only the origin
  // is added; the options pass through unchanged.
  api = createDesktopSettingsApi((path, options) => fetch(`http://127.0.0.1:${port}${path}`, options))
})
afterAll(() => void server.close())

const profile = (name: string, more = {}) => ({
  name,
  exists: true,
  webCapable: true,
  selectable: true,
  deletable: false,
  ...more,
})
const market = { requested: 'disabled', effective: 'kvr-market', legacyDefaulted: true }
/**
 * A valid answer. The failing cases spread it and spoil one field, so the error can come from that
 * field alone.
 */
const view = { current: 'desktop', profiles: [profile('desktop'), profile('web')], market }
const many = (count: number) => Array.from({ length: count }, (_, index) => profile(`p${index}`))

test('each operation has its request, and its answer without what the page didn’t ask for', async () => {
  const json = 'application/json'
  const chosen = { accepted: true, restartRequired: true }
  const extra = { ...view, path: '/home', profiles: view.profiles.map((entry) => ({ ...entry, dir: '/home' })) }
  // Each entry holds the call, the body the server replies with, the expected result and the
  // expected record. The reads ask for 'no-store', which `fetch` sends as the header 'no-cache'.
  const cases: [() => Promise<unknown>, unknown, unknown, unknown[]][] = [
    [() => api.read(), extra, view, ['GET', '/api/desktop/settings', 'no-cache']],
    [() => api.createProfile(' a '), view, view, ['POST', '/api/desktop/profiles/create', json, { name: ' a ' }]],
    [() => api.deleteProfile('a'), view, view, ['POST', '/api/desktop/profiles/delete', json, { name: 'a' }]],
    [
      () => api.selectProfile('a'),
      { ...chosen, targetProfile: 'b' },
      chosen,
      ['POST', '/api/desktop/profiles/select', json, { name: 'a' }],
    ],
    [
      () => api.selectMarket('kvr-market'),
      chosen,
      chosen,
      ['POST', '/api/desktop/market/select', json, { provider: 'kvr-market' }],
    ],
    [() => api.openTerminal(), { accepted: true }, undefined, ['POST', '/api/desktop/terminal/open', json, {}]],
    [
      () => api.readGlobalMemory(),
      { content: 'x'.repeat(4000) },
      'x'.repeat(4000),
      ['GET', '/api/desktop/global-memory', 'no-cache'],
    ],
    [
      () => api.writeGlobalMemory('Tea'),
      { accepted: true },
      undefined,
      ['PUT', '/api/desktop/global-memory', json, { content: 'Tea' }],
    ],
  ]
  for (const [ask, body, result, request] of cases) {
    answer = { body }
    expect(await ask()).toEqual(result)
    expect(asked.pop()).toEqual(request)
  }
})

const INVALID_VIEW = 'kvr-plugin-desktop: invalid Desktop settings response'
const INVALID_PROFILE = 'kvr-plugin-desktop: invalid profile settings response'

// Sizes sit one past the limit: 257 profiles, a name of 256 characters, a memory of 4001. The
// memory of 4000 above and the 256 profiles below show that the limit itself still passes.
test.each<[string, keyof DesktopSettingsApi, typeof answer, string]>([
  ['a refusal', 'selectProfile', { status: 409 }, 'kvr-plugin-desktop: Desktop settings request failed (409)'],
  ['no JSON', 'read', { body: '<html>' }, 'kvr-plugin-desktop: Desktop settings response was not JSON'],
  ['a redirect', 'read', { status: 302, location: '/api/desktop/settings' }, 'fetch failed'],
  ['a list', 'read', { body: [] }, INVALID_VIEW],
  ['too many profiles', 'read', { body: { ...view, profiles: many(257) } }, INVALID_VIEW],
  ['a strange market', 'read', { body: { ...view, market: { ...market, requested: 'x' } } }, INVALID_VIEW],
  ['a profile without a name', 'read', { body: { ...view, profiles: [profile('')] } }, INVALID_PROFILE],
  ['a long name', 'read', { body: { ...view, profiles: [profile('n'.repeat(256))] } }, INVALID_PROFILE],
  [
    'a profile twice',
    'createProfile',
    { body: { ...view, profiles: [profile('a'), profile('a')] } },
    'kvr-plugin-desktop: duplicate profile in settings response',
  ],
  [
    'half an acceptance',
    'selectProfile',
    { body: { accepted: true } },
    'kvr-plugin-desktop: invalid Desktop restart response',
  ],
  [
    'an acceptance with a note',
    'openTerminal',
    { body: { accepted: true, note: '' } },
    'kvr-plugin-desktop: invalid Desktop action response',
  ],
  [
    'a long memory',
    'readGlobalMemory',
    { body: { content: 'x'.repeat(4001) } },
    'kvr-plugin-desktop: invalid global memory response',
  ],
])('%s is a failure', async (_, operation, next, message) => {
  // One argument serves each operation: those that take a name get 'a', and those without
  // parameters ignore it. The cast is needed because the parameter types differ.
  answer = next
  await expect(api[operation]('a' as never)).rejects.toThrow(message)
})

test('256 profiles are shown', async () => {
  answer = { body: { ...view, profiles: many(256) } }
  expect((await api.read()).profiles).toHaveLength(256)
})
