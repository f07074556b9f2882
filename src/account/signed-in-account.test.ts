import type { VelquarinProvider } from 'kvr-plugin-velquarin-provider'
import { expect, test } from 'vitest'
import { signedInAccount, signedInSession, siteOwnerKey } from './signed-in-account.ts'

function signedIn(user: { id?: string; phone?: string }, expiresAt = '9999-01-01T00:00:00Z') {
  const state = { status: 'authenticated', identity: {} }
  const auth = {
    snapshot: () => ({ status: state.status, tenant: { id: 'shop' }, user }),
    requestIdentity: () => state.identity,
    reportingIdentity: () => ({ accountId: 'a', tenantId: 'shop', token: 't', expiresAt }),
    isCurrentRequest: (identity: object) => identity === state.identity,
  }
  return { state, provider: { auth } as unknown as VelquarinProvider }
}

test('a session holds until the user leaves, another one comes, or its time is over', () => {
  const { state, provider } = signedIn({ id: '7' })
  const session = signedInSession(provider)!
  expect(session).toMatchObject({ accountId: 'a', tenantId: 'shop' })
  expect(session.isCurrent()).toBe(true)
  state.status = 'tenant-selection'
  expect(session.isCurrent()).toBe(false)
  Object.assign(state, { status: 'authenticated', identity: {} })
  expect([session.isCurrent(), signedInSession(provider)!.isCurrent()]).toEqual([false, true])
  const ended = ['2020-01-01', 'never'].map((time) => signedInSession(signedIn({}, time).provider)!.isCurrent())
  expect(ended).toEqual([false, false])
  expect(signedInSession(undefined)).toBeUndefined()
})

test('an account is known by its id, else by its phone', () => {
  const users = [{ id: ' 7 ', phone: '1' }, { id: ' ', phone: ' 1 ' }, { phone: '1' }, {}]
  const providers = users.map((user) => signedIn(user).provider)
  expect(providers.map(signedInAccount)).toEqual(['7', '1', '1', undefined])
  expect(providers.map(siteOwnerKey)).toEqual(['["shop"," 7 "]', '["shop"," "]', '["shop","1"]', '["shop",null]'])
  const { state, provider } = signedIn({ id: '7' })
  state.status = 'signed-out'
  expect([signedInAccount(provider), siteOwnerKey(provider), siteOwnerKey(undefined)]).toEqual(Array(3).fill(undefined))
})
