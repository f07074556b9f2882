import { Context } from '@kestrove-ai/ravlin'
import { GATEWAY_API_KEY_VARIABLE } from 'kvr-plugin-velquarin-provider/contracts'
import { expect, test, vi } from 'vitest'
import { followWorkbenchSignIn } from './workbench-session.ts'

const REFERENCE = `env:${GATEWAY_API_KEY_VARIABLE}`

/** A host with one account, and a browser that keeps one cookie. */
function host() {
  const ctx = new Context()
  const errors: unknown[] = []
  ctx.logger.exporter({ export: (record) => void errors.push(...record.content) })
  const state = {
    status: 'authenticated',
    expiresAt: '2030-01-01T00:00:00.900Z' as string | undefined,
    identity: {} as object,
    credential: ' a key ',
    /** Runs while the credential is read, and while the cookie is stored. */
    reading: () => {},
    storing: () => {},
  }
  const auth = {
    snapshot: () => ({ status: state.status, expiresAt: state.expiresAt }),
    requestIdentity: () => state.identity,
    isCurrentRequest: (identity: object) => identity === state.identity,
  }
  ctx.provide('velquarinProvider', { auth } as never)
  ctx.provide('credentials', {
    async resolve(reference: string) {
      state.reading()
      return reference === REFERENCE ? { value: state.credential } : undefined
    },
  } as never)
  let cookie: Record<string, unknown> | undefined
  const sync = followWorkbenchSignIn(ctx, {
    async setWebCookie(next) {
      cookie = { ...next }
      state.storing()
    },
    async removeWebCookie(url, name) {
      if (cookie?.url === url && cookie.name === name) cookie = undefined
    },
  })
  return { ctx, state, sync, errors, cookie: () => cookie }
}

test('the cookie carries the credential of the account that is signed in', async () => {
  const { state, sync, cookie } = host()
  expect(await sync()).toBe(true)
  expect(cookie()).toEqual({
    url: 'https://velquarin.invalid',
    name: 'vlq-token',
    value: 'a%20key',
    path: '/',
    secure: true,
    httpOnly: true,
    sameSite: 'none',
    expirationDate: Date.parse('2030-01-01') / 1000,
  })
  state.expiresAt = undefined
  await sync()
  expect(cookie()).toMatchObject({ expirationDate: undefined })
})

type State = ReturnType<typeof host>['state']

test.each<[string, (state: State) => void]>([
  ['no account is signed in', (state) => (state.status = 'signed-out')],
  ['the credential is blank', (state) => (state.credential = ' \n')],
  ['the user leaves while it is read', (state) => (state.reading = () => (state.status = 'signed-out'))],
  ['another user comes while it is stored', (state) => (state.storing = () => (state.identity = {}))],
])('no cookie stays when %s', async (_name, change) => {
  const { state, sync, cookie } = host()
  await sync()
  change(state)
  expect([await sync(), cookie()]).toEqual([false, undefined])
})

test('it follows the credential, in order, and a failure doesn’t hold up the next change', async () => {
  const { ctx, state, sync, errors, cookie } = host()
  state.reading = () => {
    throw new Error('damaged')
  }
  const failed = sync()
  ctx.emit('credentials/reference-updated', REFERENCE)
  await expect(failed).rejects.toThrow('damaged')
  await vi.waitFor(() =>
    expect(errors).toEqual(['kvr-plugin-desktop: failed to synchronize Velquarin workbench cookie: damaged']),
  )
  state.reading = () => {}
  ctx.emit('credentials/reference-updated', 'another')
  expect(cookie()).toBeUndefined()
  ctx.emit('credentials/reference-updated', REFERENCE)
  await vi.waitFor(() => expect(cookie()).toBeDefined())
})
