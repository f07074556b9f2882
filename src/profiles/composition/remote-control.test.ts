/*
 * Checks both halves of remote control: how an old bundle list is migrated, and what is left of
 * user patches that touch its row. The cases use the old bridge and the shipped plugin side by
 * side, as either may appear in a profile.
 */
import { expect, test } from 'vitest'
import { migrateRemoteControlSelection, remoteControlUserPatches } from './remote-control.ts'

const REMOTE = 'kvr-plugin-velquarin-remote'
const BRIDGE = '@farline/kvr-bridge-next'
/**
 * True on the tests' `linux`, so a row with this as its `disabled` is off there.
 */
const ON_WINDOWS = { __jsExpr: "process.platform !== 'win32'" }
const bridgeRow = { id: 'farline-bridge-next', name: BRIDGE }

// Columns after the title: bundle list, switched-off bundles, user patches, expected list.
test.each([
  ['a listed bridge', [BRIDGE, 'x', 'x'], [], [], ['x', REMOTE]],
  ['a listed plugin moves to the end', [REMOTE, 'x'], [], [], ['x', REMOTE]],
  ['neither', ['x'], [], [], ['x']],
  ['a bridge that is marked off', [BRIDGE], [BRIDGE], [], []],
  ['a row of the user alone', [], [], [{ insert: [bridgeRow] }], [REMOTE]],
  ['a row that is off on this platform', [], [], [{ insert: [{ ...bridgeRow, disabled: ON_WINDOWS }] }], []],
  ['a bridge that the user switched off', [BRIDGE], [], [{ id: 'farline-bridge-next', disabled: true }], []],
])('%s decides once', (_name, bundles, disabled, userPatches, expected) => {
  expect(migrateRemoteControlSelection({}, bundles, new Set(disabled), userPatches, 'linux')).toEqual(expected)
})

test('a migrated list is the choice of the user', () => {
  const migrated = { kvr: { profile: { desktopRemoteControlMigrated: true } } }
  // Duplicates survive and the plugin keeps its place, unlike in the first migration. The bridge
  // goes without the plugin taking over.
  const keep = (bundles: string[]) => migrateRemoteControlSelection(migrated, bundles, new Set(), [], 'linux')
  expect([keep([BRIDGE, 'x', 'x']), keep([REMOTE, 'x'])]).toEqual([
    ['x', 'x'],
    [REMOTE, 'x'],
  ])
})

test('user patches configure remote control and never switch it', () => {
  const patches = [
    { insert: [{ ...bridgeRow, config: { a: 1 } }, { id: 'x' }] },
    { id: 'farline-bridge-next', name: BRIDGE, disabled: true, config: { b: 2 } },
    { id: REMOTE, name: 'other', disabled: true },
    { id: 'x', disabled: true },
  ]
  // The patch for the plugin's id stays because its name is that of another package.
  const rest = [{ insert: [{ id: 'x' }] }, ...patches.slice(2)]
  expect(remoteControlUserPatches(patches, false)).toEqual(rest)
  expect(remoteControlUserPatches(patches, true)).toEqual([
    rest[0],
    { id: REMOTE, config: { a: 1 } },
    { id: REMOTE, config: { b: 2 } },
    ...patches.slice(2),
  ])
})
