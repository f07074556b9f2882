import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { testFolder, writeFiles } from '../common/test-folder.ts'
import { migrateLegacySubagentSettings } from './subagent-settings-migration.ts'

const DEFAULTS = { enabled: false, allowedModels: [] }
const CHOICE = { enabled: true, allowedModels: [{ provider: 'kestrove', model: 'fast' }] }
const legacy = (section: unknown) => JSON.stringify({ 'subagent-model-selection': section })

/** A home and the settings of one of its profiles, as the host keeps them. */
function homeWith(files: Record<string, unknown>) {
  const home = testFolder({ ...files, 'profiles/a/package.json': {}, 'profiles/b/package.json': {} })
  const profile = (name: string) => {
    const row = { ns: 'subagent-model-selection-settings', value: DEFAULTS, user: {}, revision: '1' }
    return {
      row,
      documentPath: path.join(home, 'profiles', name, 'ravlin.patch.yml'),
      describe: () => [{ ...row, ns: 'other' }, row],
      update: async (ns: string, user: object, revision?: string) => {
        expect([ns, revision]).toEqual([row.ns, row.revision])
        Object.assign(row, { user, value: user, revision: '2' })
      },
    }
  }
  const checkpoint = path.join(home, 'desktop-subagent-settings-migration.json')
  const state = () => (existsSync(checkpoint) ? JSON.parse(readFileSync(checkpoint, 'utf8')) : undefined)
  return { home, profile, state }
}

test('the old choice moves once, into the first profile that starts', async () => {
  const { home, profile, state } = homeWith({
    'settings.yaml': 'theme: dark',
    'settings.yaml.imported': legacy(CHOICE),
  })
  const [first, second] = [profile('a'), profile('b')]
  expect(await migrateLegacySubagentSettings(home, first)).toBe(true)
  expect(first.row.value).toEqual(CHOICE)
  expect(state()).toEqual({ profileDocument: first.documentPath, complete: true })
  expect(await migrateLegacySubagentSettings(home, second)).toBe(false)
  expect(second.row.value).toEqual(DEFAULTS)
})

test('what the user has chosen since then stays', async () => {
  const { home, profile, state } = homeWith({ 'settings.yaml': legacy(CHOICE) })
  const settings = profile('a')
  const user = { enabled: false }
  Object.assign(settings.row, { user })
  expect(await migrateLegacySubagentSettings(home, settings)).toBe(false)
  expect(settings.row.user).toBe(user)
  expect(state().complete).toBe(true)
})

test('a move that was interrupted goes on with the next start of the same profile only', async () => {
  const { home, profile, state } = homeWith({ 'settings.yaml': legacy({}) })
  const settings = profile('a')
  const { update } = settings
  settings.update = () => Promise.reject(new Error('disk full'))
  await expect(migrateLegacySubagentSettings(home, settings)).rejects.toThrow('disk full')
  expect(state().complete).toBe(false)
  expect(await migrateLegacySubagentSettings(home, profile('b'))).toBe(false)
  expect(await migrateLegacySubagentSettings(home, { ...settings, update })).toBe(true)
  expect(settings.row.value).toEqual(DEFAULTS)
})

const [route] = CHOICE.allowedModels
test.each([
  ['Invalid legacy subagent model settings', null],
  ['Invalid legacy subagent model settings', { enabled: true }],
  ['Invalid legacy subagent model route', { allowedModels: [{ provider: 'kestrove', model: '' }] }],
  ['Duplicate legacy subagent model route', { allowedModels: [route, { ...route }] }],
])('%s: %j', async (message, section) => {
  const { home, profile, state } = homeWith({ 'settings.yaml': legacy(section) })
  await expect(migrateLegacySubagentSettings(home, profile('a'))).rejects.toThrow(
    `${message}; original file remains unchanged`,
  )
  expect(state()).toBeUndefined()
  writeFiles(home, { 'desktop-subagent-settings-migration.json': { profileDocument: '/a', complete: 'yes' } })
  await expect(migrateLegacySubagentSettings(home, profile('a'))).rejects.toThrow('Invalid subagent settings migration')
})
