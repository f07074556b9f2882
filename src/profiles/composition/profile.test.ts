/*
 * Composes whole profiles in temporary home folders and checks the resulting rows, layers, Market
 * and files. homeWith lays out a desktop profile with its own bundles, compose writes the marks
 * and prepares the profile, and rowsOf turns the patches into rows by id. The cases go from a
 * fresh home through the order of patches, marks and Markets to what happens to the manifest on
 * disk.
 */
import { readFileSync } from 'node:fs'
import path from 'node:path'
import type { LoaderRow } from '@kestrove-ai/kvr-app-boot'
import { withFileLock } from '@kestrove-ai/kvr-atomic-write'
import { expect, test } from 'vitest'
import { testFolder, writeFiles } from '../../common/test-folder.ts'
import { bundleMarkFiles } from '../plugins/disabled-bundles.ts'
import { DESKTOP_BASE_BUNDLES } from '../product-bundles.ts'
import { DEFAULT_DESKTOP_MARKET_SNAPSHOT } from './desktop-market-state.ts'
import { composeRows, rowConfig } from './loader-rows.ts'
import type { DesktopMarketProvider } from './market-provider-contract.ts'
import { type PreparedDesktopProfile, prepareDesktopProfile } from './profile.ts'

interface Start {
  name?: string
  market?: DesktopMarketProvider
  /** What the user, and what a recovery, switched off. */
  off?: string[]
  /**
   * Goes into a different file than "off", since the two kinds of marks follow different rules.
   */
  recovered?: string[]
}

/**
 * Writes both mark files on each call, with empty lists if nothing is given. A second call on the
 * same home therefore replaces the marks of the first.
 */
function compose(home: string, { name = 'desktop', market = 'disabled', off, recovered }: Start = {}) {
  const marks = (disabledBundles: string[] = []) => ({ version: 1, profiles: [{ profileName: name, disabledBundles }] })
  writeFiles(home, {
    'user/plugin-management/state.json': marks(off),
    'user/startup-recovery/state.json': marks(recovered),
  })
  const [own, recovery] = bundleMarkFiles(path.join(home, 'user'))
  const selection = { ...DEFAULT_DESKTOP_MARKET_SNAPSHOT, requested: market }
  return prepareDesktopProfile(undefined, home, 'linux', name, own, selection, recovery)
}

/**
 * Holds top-level rows only; a row inside a group has to be looked up through its group.
 */
const rowsOf = ({ patches }: Pick<PreparedDesktopProfile, 'patches'>): Record<string, LoaderRow> =>
  Object.fromEntries(composeRows(patches).map((row) => [row.id, row]))

/** A profile with bundles of its own, each with one patch file. */
function homeWith(bundles: Record<string, string>, files: Record<string, unknown> = {}): string {
  const at = (name: string) => `profiles/desktop/node_modules/${name}`
  // The order of the keys in "bundles" becomes the order in the manifest. "files" is spread last,
  // so a case can replace one of the files made here.
  return testFolder({
    'profiles/desktop/package.json': { kvr: { profile: { bundles: Object.keys(bundles) } } },
    ...Object.fromEntries(
      Object.entries(bundles).flatMap(([name, patch]) => [
        [`${at(name)}/package.json`, { name, version: '1.0.0', kvr: { bundle: { patch: 'patch.yml' } } }],
        [`${at(name)}/patch.yml`, patch],
      ]),
    ),
    ...files,
  })
}

test('a fresh home gets the whole product', async () => {
  const home = testFolder()
  const prepared = await compose(home)
  const dir = path.join(home, 'profiles', 'desktop')
  expect(prepared.profile.layers.map((layer) => layer.packageName)).toEqual(DESKTOP_BASE_BUNDLES)
  expect(prepared).toMatchObject({
    homeDir: home,
    rootConfig: path.join(dir, 'ravlin.yml'),
    settingsDocument: path.join(dir, 'ravlin.patch.yml'),
    mode: 'compatibility',
    port: 43120,
    added: [],
    skippedOptionalEntries: [],
    market: { requested: 'disabled', effective: 'disabled' },
    profileContext: { name: 'desktop', dir, home, startedBundles: DESKTOP_BASE_BUNDLES },
  })
  expect(prepared).not.toHaveProperty('marketFailure')
  // The root configuration is an empty list; the rows come from the prepared patches.
  expect(readFileSync(prepared.rootConfig, 'utf8')).toBe('[]\n')
  expect(rowsOf(prepared)).toMatchObject({
    'desktop-shell': { name: 'kvr-plugin-desktop', config: { mode: 'compatibility', port: 43120 } },
    'desktop-webserver': { config: { host: '127.0.0.1', port: 43120 } },
    bot: { name: '@velquarin/vlq-qz-bot' },
  })
  // Reading again without a candidate has to give what the start composed.
  expect(prepared.profileContext.readPatches()).toEqual(prepared.patches)
  // Candidate patches are tried without being written to a file: the port goes from 43120 to 8080
  // in this answer only.
  const candidate = [{ id: 'desktop-shell', config: { port: 8080 } }]
  const proposed = prepared.profileContext.readPatches({ patches: candidate })
  expect(rowsOf({ patches: proposed })['desktop-shell']?.config).toMatchObject({ port: 8080 })
})

test('later bundles, the profile, the machine and the launcher win in this order', async () => {
  // Each layer sets the keys that a later one should take over. The bundle writes all three, the
  // profile overwrites "own" and "machine", and the machine overwrites "machine", so each key ends
  // with the name of its winner.
  const set = (by: string) => `- id: desktop-shell\n  config: { bundle: ${by}, own: ${by}, machine: ${by} }`
  const home = homeWith(
    { b: '# nothing\n\n', a: set('bundle') },
    {
      'profiles/desktop/ravlin.patch.yml': '- id: desktop-shell\n  config: { own: profile, machine: profile, port: 1 }',
      'ravlin.patch.yml': '- id: desktop-shell\n  config: { machine: machine }\n  disabled: true',
    },
  )
  const shell = rowsOf(await compose(home))['desktop-shell']
  // The machine's patch says "disabled: true", yet the shell stays on because the launcher has the
  // last word there. The port is 1 and not 43120, so a port set by the profile holds.
  expect(shell).toMatchObject({
    disabled: false,
    config: { bundle: 'bundle', own: 'profile', machine: 'machine', port: 1 },
  })
})

test('what runs beside the product is known, also when a patch written by hand brings it', async () => {
  // "off" is inserted and then disabled by a later patch, so it must not be listed as added.
  // Bundle "b" is listed by its name although its patch file is empty.
  const own = '- insert: [{ id: mine, name: /mine.js }, { id: off, name: /off.js }]\n- { id: off, disabled: true }'
  const home = homeWith({ b: '' }, { 'profiles/desktop/ravlin.patch.yml': own })
  expect((await compose(home)).added).toEqual(['b', '/mine.js'])
})

test('whoever changes the patches that one composition gave changes no other', async () => {
  const mine = '- id: desktop-shell\n  config:\n    mine:\n      a: 1\n'
  const { patches, profileContext } = await compose(homeWith({}, { 'profiles/desktop/ravlin.patch.yml': mine }))
  // A deep copy taken before the change, to compare both sides with.
  const given = structuredClone(patches)
  // Changes a nested object on purpose: a shallow copy of the patches would still share it.
  Object.assign(rowConfig(rowsOf({ patches })['desktop-shell']).mine as object, { a: 2 })
  // Proves that the change did reach the patches; otherwise the next check would pass without
  // testing anything.
  expect(patches).not.toEqual(given)
  expect(profileContext.readPatches()).toEqual(given)
})

/**
 * One bundle of the user and one of the product, marked together in each case.
 */
const MARKED = ['x', 'kvr-plugin-browser']

// The last column says whether "x" loads. The user's mark counts when a Market is requested, even
// though the community package is missing from this home; with "disabled" it is ignored. A
// recovery's mark counts without a Market.
test.each<[string, Start, boolean]>([
  ["the user's mark", { off: MARKED, market: 'community-market' }, false],
  ["the user's mark that no Market can take back", { off: MARKED }, true],
  ["a recovery's mark", { recovered: MARKED }, false],
])('%s decides about a bundle of the user, never about the product', async (_name, start, loads) => {
  const prepared = await compose(homeWith({ x: '- insert: [{ id: x, name: x }]' }), start)
  expect(Object.hasOwn(rowsOf(prepared), 'x')).toBe(loads)
  // The product's bundle was marked as well and must start all the same.
  expect(prepared.profileContext.startedBundles).toContain('kvr-plugin-browser')
  expect(prepared.profile.skippedBundles).toEqual(
    loads ? [] : [{ packageName: 'x', reason: 'Disabled by Desktop profile selection or startup recovery' }],
  )
})

const community = 'kvr-community-market'
/**
 * The default row has exactly the two keys that validateKvrMarketBundlePatches allows; the case
 * with "config" has three and is refused.
 */
const market = (row = '{ id: kvr-market, name: kvrmarket }') => ({ kvrmarket: `- insert: [${row}]` })

// The columns are title, requested Market, bundles, the machine's patch and part of the expected
// failure. In the first case the Market rows are cut without a failure, because composeMarket
// answers a "disabled" request before it looks at conflicts.
test.each<[string, DesktopMarketProvider, Record<string, string>, string, string | undefined]>([
  ['none', 'disabled', market(), '- insert: [{ id: community-market, name: x }]', undefined],
  ['the community Market', 'community-market', { [community]: '' }, '', undefined],
  ['the first-party Market', 'kvr-market', market(), '', undefined],
  ['a missing package', 'community-market', {}, '', `cannot resolve selected Market package ${community}: `],
  ['a missing bundle', 'kvr-market', {}, '', 'cannot resolve package "kvrmarket"'],
  [
    'more than one row',
    'kvr-market',
    market('{ id: kvr-market, name: kvrmarket, config: {} }'),
    '',
    'must insert exactly',
  ],
  [
    'a patch that speaks for a Market',
    'community-market',
    { [community]: '' },
    '- id: kvr-market',
    'conflicting Market',
  ],
])('Market: %s', async (_name, requested, bundles, patch, failure) => {
  const prepared = await compose(homeWith(bundles, { 'ravlin.patch.yml': patch }), { market: requested })
  const effective = failure ? 'disabled' : requested
  expect(prepared.market).toMatchObject({ requested, effective })
  expect(prepared.marketFailure ?? '').toContain(failure ?? '')
  // Needed beside the check above, which any text passes when no failure is expected.
  expect(prepared.marketFailure === undefined).toBe(failure === undefined)
  // The row ids of the Markets equal the provider names, so the ids found can be compared with the
  // effective provider directly.
  const rows = Object.keys(rowsOf(prepared)).filter((id) => id.endsWith('-market'))
  expect(rows).toEqual(effective === 'disabled' ? [] : [effective])
})

test('a client package that only another profile has does not stop the start', async () => {
  // Only "gone" is left out. "kept" has an ordinary name that the filter does not look up, and the
  // name 5 is no text, so the filter must pass it by without failing.
  const patch = '- insert: [{ id: gone, name: "@me/kvr-client-ui-gone" }, { id: kept, name: x }, { id: odd, name: 5 }]'
  const home = testFolder({ 'ravlin.patch.yml': patch })
  const prepared = await compose(home)
  expect(prepared.skippedOptionalEntries).toEqual([{ id: 'gone', name: '@me/kvr-client-ui-gone' }])
  expect(rowsOf(prepared)).toHaveProperty('kept')
  expect(rowsOf(prepared)).not.toHaveProperty('gone')
})

test('other profiles start with the product too, but only those that exist', async () => {
  const home = testFolder()
  const web = await compose(home, { name: 'web' })
  // All base bundles start here too, although the stored manifest checked below lists only two.
  expect(web.profileContext.startedBundles).toEqual(DESKTOP_BASE_BUNDLES)
  expect(JSON.parse(readFileSync(path.join(web.profile.dir, 'package.json'), 'utf8')).kvr.profile).toEqual({
    bundles: ['@kestrove-ai/kvr-base', '@kestrove-ai/kvr-web-app'],
    desktopRemoteControlMigrated: true,
    desktopAgentTeamEnabled: false,
  })
  // "constructor" is a property that plain objects inherit, so a lookup that does not ask for own
  // keys would take it for a profile.
  for (const name of ['gone', 'constructor']) {
    await expect(compose(home, { name })).rejects.toThrow(`kvr-plugin-desktop: profile "${name}" does not exist`)
  }
})

test('a look at other patches changes nothing of the profile', async () => {
  const home = testFolder()
  const { profile, profileContext } = await compose(home)
  // As a plugin install leaves it, before the next start has put it in order.
  const manifest = { kvr: { profile: { bundles: ['@kestrove-ai/kvr-web-app'] } } }
  writeFiles(profile.dir, { 'package.json': manifest })
  expect(profileContext.readPatches()).not.toEqual([])
  // Compares the text and not the parsed value, so even a mere reformatting of the file would
  // show.
  expect(readFileSync(path.join(profile.dir, 'package.json'), 'utf8')).toBe(JSON.stringify(manifest))
})

test('a bundle that is switched off while a start brings the manifest up to date stays off', async () => {
  const home = homeWith({ x: '[]', y: '[]' })
  const file = path.join(home, 'profiles/desktop/package.json')
  // Holding the lock keeps the start from writing its manifest until the list has been changed
  // under it.
  const start = await withFileLock(file, async () => {
    // It has read the manifest when this returns, and waits for its turn to write.
    const starting = compose(home)
    // Takes "x" out of the list while the start still has the older manifest with both bundles.
    writeFiles(home, { 'profiles/desktop/package.json': { kvr: { profile: { bundles: ['y'] } } } })
    // The promise is wrapped in an object because an async function waits for a promise it
    // returns. The start waits for this lock, so returning it bare would leave both waiting for
    // each other.
    return { starting }
  })
  await start.starting
  // "x" must not come back from the older copy, while the base bundles are still added before "y".
  expect(JSON.parse(readFileSync(file, 'utf8')).kvr.profile.bundles).toEqual([...DESKTOP_BASE_BUNDLES, 'y'])
})

test('what was a bundle once leaves the list', async () => {
  const schedule = '@kestrove-ai/kvr-experimental-schedule-bundle'
  const home = homeWith({ [community]: '', [schedule]: '' })
  const { profile } = await compose(home)
  const manifest = JSON.parse(readFileSync(path.join(profile.dir, 'package.json'), 'utf8'))
  // The schedule bundle lives on as a switch that is on; the community Market just leaves the
  // list.
  expect(manifest.kvr.profile).toMatchObject({ bundles: DESKTOP_BASE_BUNDLES, desktopScheduleEnabled: true })
  // Both are still reported as skipped, because that list is worked out from the manifest as it
  // was found.
  expect(profile.skippedBundles.map((bundle) => bundle.packageName)).toEqual([community, schedule])
})
