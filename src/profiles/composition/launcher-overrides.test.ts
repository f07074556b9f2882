/*
 * Runs the launcher's overrides against a small made-up profile and looks at the rows that come
 * out. A shared helper merges a test's changes into the minimal rows, asks for the overrides,
 * composes both and returns the result by id along with the ids still enabled. The tests then
 * cover replacement of host plugins, Windows extras, the web server's pinned address, the source
 * of the start-up settings and the compositions that are refused.
 */
import type { LoaderPatch, LoaderRow } from '@kestrove-ai/kvr-app-boot'
import { expect, test } from 'vitest'
import { posixTest } from '../../../tests/posix-test.ts'
import { testFolder } from '../../common/test-folder.ts'
import { launcherOverrides } from './launcher-overrides.ts'
import { composeRows } from './loader-rows.ts'

const host = (name: string) => `@kestrove-ai/kvr-${name}`
const minimal: Record<string, LoaderRow> = Object.fromEntries(
  [
    { id: 'settings', name: host('settings') },
    { id: 'ui-layout', name: host('client-ui-layout') },
    { id: 'ui-message-feedback', name: host('client-ui-message-feedback') },
    { id: 'ui-workspace', name: host('client-ui-workspace') },
    { id: 'ui-sidebar', name: host('client-ui-sidebar') },
    { id: 'ui-conversation', name: host('client-ui-conversation'), disabled: true },
    { id: 'webserver', name: host('webserver'), config: { host: '0.0.0.0', extra: 1 } },
    { id: 'desktop-shell', name: 'kvr-plugin-desktop', config: { mode: 'advanced', kept: 1 } },
  ].map((row) => [row.id, row]),
)

/** The rows that run after the launcher had the last word. */
function launch(
  changes: Record<string, Partial<LoaderRow> | undefined>,
  options: { platform?: NodeJS.Platform; userPatches?: LoaderPatch[]; telemetryDisabled?: string; home?: string } = {},
) {
  // A change replaces the whole row rather than merging into it, and undefined removes the row. So
  // { webserver: { name: undefined } } leaves a web server row without name or configuration.
  const rows = Object.entries({ ...minimal, ...changes }).flatMap(([id, row]) => (row ? [{ id, ...row }] : []))
  // The options are spread last, so a test can replace these defaults. The home is an empty folder
  // unless a test brings its own.
  const overrides = launcherOverrides({
    rows: new Map(rows.map((row) => [row.id, row])),
    platform: 'linux',
    home: testFolder(),
    profileDir: '/profile',
    usesPlatformDefaults: false,
    userPatches: [],
    telemetryDisabled: undefined,
    ...options,
  })
  // The profile's rows go in as one insert and the overrides follow as a second list, which lets
  // them act on rows that already exist.
  const composed = composeRows([{ insert: rows }], overrides.patches)
  const byId = Object.fromEntries(composed.map((row) => [row.id, row]))
  return { ...overrides, rows: byId, enabled: composed.filter((row) => row.disabled !== true).map((row) => row.id) }
}

// POSIX only, since the expected settings document path is written with forward slashes.
posixTest('the desktop brings its own web server', () => {
  const { rows, enabled, mode, port, settingsDocument } = launch({})
  // Inserted rows come after the existing ones, and the conversation appears here although the
  // minimal profile disables it.
  expect(enabled).toEqual(['settings', 'ui-sidebar', 'ui-conversation', 'desktop-shell', 'desktop-webserver'])
  expect(rows['desktop-webserver']).toEqual({
    id: 'desktop-webserver',
    name: 'kvr-plugin-desktop/webserver',
    config: { host: '127.0.0.1', port: 43120 },
  })
  expect(rows['desktop-shell']).toMatchObject({ config: { mode: 'advanced', kept: 1, port: 43120 } })
  // The returned mode differs from the row's 'advanced': no user patch sets a start-up value, so
  // the mode comes from the empty home and its default, while the row keeps the mode it already
  // had.
  expect({ mode, port, settingsDocument }).toEqual({
    mode: 'compatibility',
    port: 43120,
    settingsDocument: '/profile/ravlin.patch.yml',
  })
})

test("host plugins are replaced with their configuration and only when they are the host's", () => {
  const config = { a: 1 }
  const onWindows = { __jsExpr: "process.platform === 'win32'" }
  const { rows, enabled } = launch(
    {
      'plugin-manager': { name: host('plugin-manager'), config },
      subprocess: { name: host('subprocess-local'), config },
      'session-title-llm': { name: host('session-title-first-prompt-llm'), config, disabled: onWindows },
      'product-analytics': { name: 'x' },
      'session-telemetry-otel': { name: 'x' },
    },
    { telemetryDisabled: '1' },
  )
  expect(rows['desktop-plugin-manager']).toMatchObject({ name: 'kvr-plugin-desktop/plugin-manager', config })
  expect(rows['desktop-subprocess']).toMatchObject({ name: 'kvr-plugin-desktop/subprocess', config })
  // The switch of the old row turns into a negated setting, and the new row itself is not disabled
  // by it.
  expect(rows['desktop-session-title']?.config).toEqual({
    a: 1,
    automaticEnabled: { __jsExpr: "!(process.platform === 'win32')" },
  })
  for (const id of [
    'plugin-manager',
    'subprocess',
    'session-title-llm',
    'product-analytics',
    'session-telemetry-otel',
  ]) {
    expect(enabled).not.toContain(id)
  }
  // Three reasons to leave a row alone: a package that is not the host's, a host row that is
  // already off, and telemetry that nobody asked to disable.
  const foreign = launch({
    'plugin-manager': { name: 'mine' },
    subprocess: { name: host('subprocess-local'), disabled: true },
    'session-telemetry-otel': { name: 'x' },
  })
  expect(foreign.enabled).toEqual(expect.arrayContaining(['plugin-manager', 'session-telemetry-otel']))
  expect(foreign.rows).not.toHaveProperty('desktop-subprocess')
})

test('Windows gets its own directory picker and sandbox', () => {
  const sandbox = {
    name: host('pwsh-sandbox'),
    config: { a: 1 },
    disabled: { __jsExpr: "process.platform !== 'win32'" },
  }
  const changes = { 'directory-picker': { name: host('host-directory-picker-auto') }, 'pwsh-sandbox': sandbox }
  // The sandbox's expression is judged for the platform passed in, so this holds on a Linux
  // machine as well: for 'win32' it gives false, the row counts as enabled and is replaced.
  const { rows, enabled } = launch(changes, { platform: 'win32' })
  expect(enabled).toEqual(
    expect.arrayContaining(['desktop-directory-picker-browse-host', 'desktop-directory-picker-browse-surface']),
  )
  expect(enabled).not.toContain('directory-picker')
  // The new row carries the original expression over unchanged, along with the configuration.
  expect(rows['desktop-windows-pwsh-sandbox']).toEqual({
    ...sandbox,
    id: 'desktop-windows-pwsh-sandbox',
    name: 'kvr-plugin-desktop/windows-pwsh-sandbox',
  })
  // For 'darwin' the Windows replacements are skipped altogether, so no row with this id comes
  // into being.
  expect(launch(changes, { platform: 'darwin' }).rows).not.toHaveProperty('desktop-windows-pwsh-sandbox')
})

test('nothing of an earlier web server configuration survives', () => {
  const own = { name: 'kvr-plugin-desktop/webserver', config: { host: '0.0.0.0', extra: 1 } }
  const pinned = { host: '127.0.0.1', port: 43120 }
  // When the web server row already uses the desktop's package, it is pinned in place instead of
  // being replaced by a second row.
  expect(launch({ webserver: own }).rows.webserver).toMatchObject({ disabled: false, config: pinned })
  // toMatchObject would let the leftover `extra` pass; toEqual does not, though it treats a key
  // set to undefined as absent.
  expect(launch({ webserver: own }).rows.webserver?.config).toEqual(pinned)
  // An existing row under the reserved id is reused: it is switched on again and its configuration
  // is pinned, while the host's web server goes off.
  const both = launch({ 'desktop-webserver': { ...own, disabled: true } })
  expect(both.rows['desktop-webserver']).toMatchObject({ disabled: false })
  expect(both.rows['desktop-webserver']?.config).toEqual(pinned)
  expect(both.enabled).not.toContain('webserver')
})

test("the profile's own start-up settings keep the old document out of it", () => {
  const home = testFolder({ 'settings.yaml': 'kvr-desktop:\n  port: 5000' })
  // No user patch sets mode or port here, so the port is taken from the home's settings.yaml.
  expect(launch({}, { home }).port).toBe(5000)
  const shell = { 'desktop-shell': { name: 'kvr-plugin-desktop', config: { mode: 'compatibility', port: 0 } } }
  const broken = testFolder({ 'settings.yaml': '[' })
  // This patch only tells the launcher that the profile decides. The value 0 itself is read from
  // the composed shell row, and the broken YAML is not opened.
  const userPatches = [{ id: 'desktop-shell', config: { port: 0 } }]
  expect(launch(shell, { home: broken, userPatches }).port).toBe(0)
})

// The messages also pin the order of the checks: with both the layout and the web server gone, the
// layout is reported. The directory picker is required on Windows alone, hence the platform in the
// last case.
test.each([
  [{ settings: { name: 'x' } }, 'must use @kestrove-ai/kvr-settings in the settings row'],
  [{ 'ui-layout': undefined, webserver: undefined }, 'must use @kestrove-ai/kvr-client-ui-layout in the ui-layout row'],
  [{ 'ui-sidebar': { name: 'x' } }, 'must use @kestrove-ai/kvr-client-ui-sidebar in the ui-sidebar row'],
  [{ webserver: undefined }, 'has no webserver row'],
  [{ webserver: { name: undefined } }, 'webserver row has no package identity'],
  [{ 'desktop-webserver': { name: 'x' } }, 'reserved desktop-webserver row has a conflicting package identity'],
  [{ 'desktop-shell': undefined }, 'has no desktop-shell row'],
  [{}, 'has no directory-picker row', 'win32' as const],
])('a composition with %j does not start', (changes, message, platform?: NodeJS.Platform) => {
  expect(() => launch(changes, { platform: platform ?? 'linux' })).toThrow(message)
})
