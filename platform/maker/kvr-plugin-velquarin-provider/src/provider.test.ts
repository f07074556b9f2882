/*
 * Checks the plugin as other plugins see it when environment variables name the account, and two
 * pure checks from contracts.ts. The signIn helper stubs the environment, applies the plugin to a
 * new context and returns its auth object, whose snapshot and identities the tests compare. The
 * URL tests call their functions directly and need no context.
 */
import { environmentCredential } from '@kestrove-ai/kvr-credentials'
import { Context } from '@kestrove-ai/ravlin'
import { afterEach, expect, test, vi } from 'vitest'
import { resolveVelquarinBaseUrl, VELQUARIN_GATEWAY_API_KEY_REF, validateSocialOAuthOpen } from './contracts.ts'
import * as plugin from './index.ts'

afterEach(() => vi.unstubAllEnvs())

async function signIn(environment: Record<string, string>) {
  // Must come before the plugin is applied, because apply reads the environment once to choose the
  // kind of sign-in.
  for (const [name, value] of Object.entries(environment)) vi.stubEnv(name, value)
  const root = new Context()
  await root.plugin(plugin)
  return root.velquarinProvider.auth
}

test('the environment signs in one account', async () => {
  const auth = await signIn({ VELQUARIN_ACCOUNT_ID: 'me', VELQUARIN_GATEWAY_API_KEY: 'key' })
  const tenant = { id: 'me', name: 'me', roleName: '' }
  expect(auth.snapshot()).toEqual({ status: 'authenticated', user: { id: 'me' }, tenant })
  expect(auth.reportingIdentity()).toMatchObject({ accountId: 'me', tenantId: 'me', token: 'key' })
  expect(auth.reportingPrincipal()).toEqual({ accountId: 'me', tenantId: 'me' })
  // An identity counts as current only with the right token: the same tenant with another token is
  // refused below.
  expect(auth.isCurrentRequest(auth.requestIdentity()!)).toBe(true)
  expect(auth.isCurrentRequest({ token: 'other', tenantId: 'me' })).toBe(false)
  expect(VELQUARIN_GATEWAY_API_KEY_REF).toBe(environmentCredential('VELQUARIN_GATEWAY_API_KEY'))
})

test('without a key nobody is signed in', async () => {
  // An empty key counts as no key, even though the account is named.
  const auth = await signIn({ VELQUARIN_ACCOUNT_ID: 'me', VELQUARIN_GATEWAY_API_KEY: '' })
  expect(auth.snapshot()).toEqual({ status: 'signed-out' })
  expect([auth.requestIdentity(), auth.reportingPrincipal()]).toEqual([undefined, undefined])
})

// Plain http passes for the loopback address but not for a named host, and a trailing slash is cut
// off.
test('only addresses that keep the key private are accepted', () => {
  const resolve = (VELQUARIN_BASE_URL: string) => resolveVelquarinBaseUrl({ VELQUARIN_BASE_URL })
  expect(resolve('https://app.test/base/')).toBe('https://app.test/base')
  expect(resolve('http://127.0.0.1:8080/')).toBe('http://127.0.0.1:8080')
  expect(() => resolve('http://app.test')).toThrow('VELQUARIN_BASE_URL must be an https address')
})

// A refused request gets an error code and no url back; a value that is no object reads as an
// empty platform.
test.each([
  [
    { platform: 'chat', url: 'https://chat.test/login' },
    { accepted: true, platform: 'chat', url: 'https://chat.test/login' },
  ],
  [
    { platform: 'chat', url: 'file:///etc/passwd' },
    { accepted: false, platform: 'chat', errorCode: 'INVALID_URL' },
  ],
  [
    { platform: 'chat', url: 'https://a:b@chat.test' },
    { accepted: false, platform: 'chat', errorCode: 'INVALID_URL' },
  ],
  [null, { accepted: false, platform: '', errorCode: 'INVALID_PLATFORM' }],
])('a request to open %j', (value, answer) => expect(validateSocialOAuthOpen(value)).toEqual(answer))
