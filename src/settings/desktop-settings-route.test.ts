/*
 * Sends real requests through the settings handlers to a controller whose profiles live in a test
 * folder and whose other wishes only leave a word in a list. Each test builds its own page with
 * settingsPage, overriding single parts of the bootstrap where it needs a refusal or a failure. It
 * then compares status and body of the answers, and the shared list tells what was done or
 * reported and in which order. A restart runs after the answer, so tests that expect one have to
 * wait for the list to fill.
 */
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { testFolder } from '../common/test-folder.ts'
import { hostWithPage, said } from '../common/test-page.ts'
import type { DesktopMarketProvider } from '../profiles/composition/market-provider-contract.ts'
import {
  canDeleteDesktopProfile,
  createDesktopWebProfile,
  deleteDesktopProfile,
  listDesktopProfiles,
} from '../profiles/profile-manager.ts'
import type { DesktopSettingsBootstrap } from './desktop-settings-controller.ts'
import { DesktopSettingsController } from './desktop-settings-controller.ts'
import { DESKTOP_SETTINGS_HANDLERS } from './desktop-settings-route.ts'

/** The settings page of a host that runs the profile "desktop", and what becomes of its wishes. */
async function settingsPage(more: Partial<DesktopSettingsBootstrap> = {}) {
  // A package.json holding only "{" can't be parsed, so the home starts with one profile that is
  // listed and deletable but can be neither shown nor selected.
  const home = testFolder({ 'profiles/broken/package.json': '{' })
  const running = { home, currentProfileName: 'desktop' }
  // Takes both the effects of the bootstrap and the reported failures, so one comparison proves
  // their order and that nothing else happened.
  const done: string[] = []
  // Stays undefined until a provider is stored. That keeps "disabled by default" apart from
  // "disabled by choice", which legacyDefaulted tells the page.
  let requested: DesktopMarketProvider | undefined
  const controller = new DesktopSettingsController({
    profiles: {
      current: { name: 'desktop', dir: path.join(home, 'profiles', 'desktop') },
      list: () => listDesktopProfiles(home),
      create: (name) => createDesktopWebProfile(home, name),
      canDelete: (name) => canDeleteDesktopProfile(running, name),
      delete: (name) => deleteDesktopProfile(running, name),
    },
    // Array push answers the new length; void drops it, so the callback gives back nothing.
    persistProfileSelection: (name) => void done.push(`chose ${name}`),
    readMarket: () => ({
      requested: requested ?? 'disabled',
      effective: 'disabled',
      legacyDefaulted: requested === undefined,
    }),
    selectMarket: async (provider) => {
      requested = provider
    },
    scheduleRestart: () => void done.push('restart'),
    openTerminal: () => void done.push('terminal'),
    exportDiagnostics: async () => void done.push('diagnostics'),
    openProfileCreator: () => void done.push('creator'),
    // Throws at once instead of answering a rejected promise, so the rollback route must turn a
    // synchronous failure into an answer too.
    prepareProfileRollback: () => {
      throw new Error('no snapshot')
    },
    ...more,
  })
  const report = (operation: string) => void done.push(`failed to ${operation}`)
  // The page's host supplies request, response and origin; the controller and the reporter are
  // added behind them, in the order every handler expects.
  const send = await hostWithPage(
    Object.fromEntries(
      Object.entries(DESKTOP_SETTINGS_HANDLERS).map(([route, handle]) => [
        route,
        (...asked) => handle(...asked, controller, report),
      ]),
    ),
  )
  // Gives the pair of status and parsed body, which the tests compare as a whole.
  const post = (action: string, body: unknown) => said(send(`/api/desktop/${action}`, 'POST', body))
  const view = async () => (await said(send('/api/desktop/settings', 'GET')))[1] as any
  return { post, view, done }
}

test('a profile is created, chosen for the next start, and deleted', async () => {
  const { post, view, done } = await settingsPage()
  const row = (name: string, more = {}) => ({
    name,
    exists: true,
    webCapable: true,
    selectable: true,
    deletable: true,
    ...more,
  })
  // "desktop" and "web" are listed and selectable though they have no folder yet, and neither can
  // be deleted. "desktop" is also the one that runs.
  const before = {
    current: 'desktop',
    profiles: [
      row('desktop', { exists: false, deletable: false }),
      row('web', { exists: false, deletable: false }),
      row('broken', { webCapable: false, selectable: false }),
    ],
    market: { requested: 'disabled', effective: 'disabled', legacyDefaulted: true },
  }
  expect(await view()).toEqual(before)

  // Creating only adds a row: current stays "desktop" and the new profile is not chosen.
  const created = { ...before, profiles: [...before.profiles, row('work')] }
  expect(await post('profiles/create', { name: 'work' })).toEqual([201, created])
  expect(await post('profiles/create', { name: 'work' })).toEqual([409, { error: 'profile could not be created' }])

  // Choosing the running profile succeeds without storing or restarting anything, hence 200 and no
  // entry in the list.
  expect(await post('profiles/select', { name: 'desktop' })).toEqual([200, { accepted: true, restartRequired: false }])
  // Both names are well formed, so they pass the parser and are refused by the controller: 409
  // rather than 400.
  for (const name of ['broken', 'missing']) {
    expect(await post('profiles/select', { name })).toEqual([409, { error: 'profile could not be selected' }])
  }
  // The three entries are the second creation, "broken" and "missing". splice also empties the
  // list, so the wait below sees only what the selection of "work" adds.
  expect(done.splice(0)).toEqual(['failed to create profile', 'failed to select profile', 'failed to select profile'])
  expect(await post('profiles/select', { name: 'work' })).toEqual([202, { accepted: true, restartRequired: true }])
  // The choice must be stored before the restart, or the next start would still find the old one.
  await vi.waitFor(() => expect(done).toEqual(['chose work', 'restart']))

  // A profile chosen for the next start can still be deleted as long as it isn't the running one,
  // and the view is then the same as at the beginning.
  expect(await post('profiles/delete', { name: 'work' })).toEqual([200, before])
  expect(await post('profiles/delete', { name: 'desktop' })).toEqual([409, { error: 'profile could not be deleted' }])
})

test('nothing is chosen, and nothing restarts, when the user wants to keep what runs', async () => {
  const { post, view, done } = await settingsPage({ mayRestart: async () => false })
  await post('profiles/create', { name: 'work' })
  // A declined restart is no failure: the page gets the same answer as for a choice that changes
  // nothing.
  const stayed = [200, { accepted: true, restartRequired: false }]
  expect(await post('profiles/select', { name: 'work' })).toEqual(stayed)
  expect(await post('market/select', { provider: 'community-market' })).toEqual(stayed)
  // Neither "chose work" nor "restart" may appear, and the provider must not have been stored
  // either.
  expect([done, (await view()).market.requested]).toEqual([[], 'disabled'])
})

test('a Market counts from the next start on, also when it is the one that runs', async () => {
  const { post, view, done } = await settingsPage()
  const choose = (provider: string) => post('market/select', { provider })
  // "disabled" already runs, so no restart follows. It is stored all the same, which the view
  // shows by legacyDefaulted turning false.
  expect(await choose('disabled')).toEqual([200, { accepted: true, restartRequired: false }])
  expect((await view()).market).toEqual({ requested: 'disabled', effective: 'disabled', legacyDefaulted: false })
  expect(await choose('kvr-market')).toEqual([202, { accepted: true, restartRequired: true }])
  // requested moves on at once while effective stays, since the controller reads the effective
  // provider only when it is built.
  expect((await view()).market).toEqual({ requested: 'kvr-market', effective: 'disabled', legacyDefaulted: false })
  await vi.waitFor(() => expect(done).toEqual(['restart']))
})

test('a restart that fails when the page has its answer is only told', async () => {
  // Serves as the restart of both requests: as scheduleRestart behind the Market choice, and
  // directly as afterResponse of the rollback.
  const fail = () => Promise.reject(new Error('no'))
  const response = { accepted: true, restartRequired: true, targetProfile: 'web' } as const
  const { post, done } = await settingsPage({
    scheduleRestart: fail,
    prepareProfileRollback: () => ({ response, afterResponse: fail }),
  })
  await post('market/select', { provider: 'kvr-market' })
  expect(await post('profiles/rollback', {})).toEqual([202, response])
  // The Market action has no restart name of its own, so its entry is the operation with "
  // restart" added; the rollback brings its own wording.
  await vi.waitFor(() =>
    expect(done).toEqual([
      'failed to select Market provider restart',
      'failed to restore last-known-good Profile restart',
    ]),
  )
})

test('windows open at once; what can not be done is refused', async () => {
  const { post, done } = await settingsPage()
  expect(await post('terminal/open', {})).toEqual([200, { accepted: true }])
  expect(await post('profiles/create-window', {})).toEqual([200, { accepted: true }])
  expect(await post('diagnostics/export', {})).toEqual([200, { accepted: true }])
  expect(await post('profiles/rollback', {})).toEqual([409, { error: 'last-known-good Profile could not be restored' }])
  // Only the rollback is reported as a failure; the other three leave just their own effect.
  expect(done).toEqual(['terminal', 'creator', 'diagnostics', 'failed to prepare last-known-good Profile restore'])
})

test.each([
  ['profiles/create', { name: 'a/b' }, 'invalid profile creation request'],
  ['profiles/select', { name: 'con.txt' }, 'invalid profile selection request'],
  ['profiles/select', { name: 'work', force: true }, 'invalid profile selection request'],
  ['profiles/delete', { name: '..' }, 'invalid profile deletion request'],
  ['profiles/delete', ['work'], 'invalid profile deletion request'],
  ['market/select', { provider: 'other' }, 'invalid Market selection request'],
  ['terminal/open', { command: 'rm' }, 'invalid terminal request'],
  ['diagnostics/export', [], 'invalid diagnostic export request'],
  ['profiles/create-window', null, 'invalid Profile creator request'],
  ['profiles/rollback', { name: 'work' }, 'invalid Profile rollback request'],
])('%s refuses %j', async (action, body, error) => {
  const { post, done } = await settingsPage()
  // A body the parser refuses gets 400 before the controller is asked, and it is not reported: the
  // list stays empty.
  expect([await post(action, body), done]).toEqual([[400, { error }], []])
})
