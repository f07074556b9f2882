import type { ConfigFormState } from '@kestrove-ai/kvr-api-remotes/client'
import type { SlotProps } from '@kestrove-ai/kvr-client'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { DesktopSettingsView } from '../desktop-settings-contract.ts'
import { DesktopSettingsSection } from './DesktopSettingsSection.tsx'
import type { DesktopSettingsApi } from './desktop-settings-api.ts'
import { installDesktopSettingsStyles } from './desktop-settings-styles.ts'
import { desktopSettingsDictionaries } from './texts.ts'

const t: SlotProps['t'] = (key) => (desktopSettingsDictionaries.en as Record<string, string>)[key]!

const named = (name: string, more = {}) => ({
  name,
  exists: true,
  webCapable: true,
  selectable: true,
  deletable: true,
  ...more,
})
const view = (...names: string[]): DesktopSettingsView => ({
  current: 'desktop',
  profiles: [named('desktop'), named('old', { selectable: false, deletable: false }), ...names.map((n) => named(n))],
  market: { requested: 'disabled', effective: 'disabled', legacyDefaulted: true },
})

/** A host that holds these profiles and this memory; each operation can be made to fail. */
function draw(operations: Partial<Record<keyof DesktopSettingsApi, (...args: any[]) => Promise<unknown>>> = {}) {
  const api = {
    read: vi.fn(async () => view('work', 'spare')),
    readGlobalMemory: vi.fn(async () => 'Tea'),
    ...operations,
  } as unknown as DesktopSettingsApi
  const form = createSnapshotStore<ConfigFormState>({ status: 'ready', writable: true, value: { enabled: true } })
  const set = vi.fn(async (field: string, value: unknown) => {
    form.set({ ...form.getSnapshot(), value: { ...form.getSnapshot().value, [field]: value } })
  })
  const place = document.body.appendChild(document.createElement('div'))
  const root = createRoot(place)
  flushSync(() => root.render(<DesktopSettingsSection t={t} api={api} notificationSettings={{ ...form, set }} />))
  const leave = () => {
    flushSync(() => root.unmount())
    place.remove()
  }
  onTestFinished(leave)
  return { set, leave }
}

const radio = (name: string) => page.getByRole('radio', { name: new RegExp(`^${name} `) })
const button = (name: string) => page.getByRole('button', { name, exact: true })
const FAILED = 'This action could not be completed'

beforeEach(() => {
  onTestFinished(installDesktopSettingsStyles())
  // The system's permissions are tried on their own.
  vi.stubGlobal('fetch', async () => Response.json({}))
  vi.spyOn(console, 'warn').mockImplementation(() => undefined)
  onTestFinished(() => {
    vi.unstubAllGlobals()
    vi.restoreAllMocks()
  })
})

test('a chosen profile is announced, and nothing else can be chosen until the application has restarted', async () => {
  const selectProfile = vi
    .fn()
    .mockRejectedValueOnce(new Error('409'))
    .mockResolvedValue({ accepted: true, restartRequired: true })
  const { set } = draw({ selectProfile })
  await expect.element(radio('desktop')).toHaveAttribute('aria-checked', 'true')
  await expect.element(radio('old')).toHaveTextContent('Not compatible with Desktop')
  for (const name of ['desktop', 'old']) await userEvent.click(radio(name), { force: true })
  await userEvent.click(radio('work'))
  await expect.element(page.getByRole('alert').first()).toHaveTextContent(FAILED)

  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  await userEvent.keyboard(' ')
  await expect.element(page.getByText('Velquarin is restarting')).toBeVisible()
  expect(selectProfile.mock.calls).toEqual([['work'], ['work']])
  flushSync(() => void vi.advanceTimersByTime(8000))
  await expect.element(page.getByText('will take effect after Velquarin restarts')).toBeVisible()
  await expect.element(radio('desktop')).toHaveAttribute('aria-checked', 'true')
  await expect.element(radio('work')).toHaveAttribute('aria-disabled', 'true')
  await expect.element(page.getByLabelText('What the model')).toBeDisabled()
  expect(button('Delete').elements()).toEqual([])
  await userEvent.click(page.getByRole('switch', { name: 'Question alerts' }))
  expect(set).toHaveBeenCalledWith('notifyOnQuestion', false)
})

test('profiles are created and deleted by keyboard alone, and never by one key too many', async () => {
  const createProfile = vi
    .fn()
    .mockRejectedValueOnce(new Error('409'))
    .mockResolvedValue(view('work', 'spare', 'new'))
  const deleteProfile = vi.fn().mockRejectedValueOnce(new Error('409')).mockResolvedValue(view('spare'))
  draw({ createProfile, deleteProfile })
  const name = page.getByLabelText('Name of the new Profile')
  await userEvent.type(name, '  {Enter}new {Enter}')
  await expect.element(page.getByRole('alert').first()).toHaveTextContent(FAILED)
  await expect.element(name).toHaveValue('  new ')
  await userEvent.keyboard('{Enter}')
  await expect.element(name).toHaveValue('')
  expect(createProfile.mock.calls).toEqual([['new'], ['new']])
  await expect.element(radio('new')).toHaveAttribute('aria-checked', 'false')

  ;(radio('work').element() as HTMLElement).focus()
  await userEvent.keyboard('{Tab}{Enter}')
  await expect.element(page.getByText('This cannot be undone')).toBeVisible()
  await userEvent.keyboard('{Enter}')
  expect(deleteProfile).not.toHaveBeenCalled()
  await userEvent.keyboard('{Enter}{Shift>}{Tab}{/Shift}{Enter}')
  await expect.element(page.getByRole('alert').first()).toHaveTextContent(FAILED)
  await userEvent.click(button('Delete Profile'))
  await expect.poll(() => radio('work').elements()).toEqual([])
  expect(deleteProfile.mock.calls).toEqual([['work'], ['work']])
})

test('the memory is kept as it was typed until it is saved', async () => {
  const writeGlobalMemory = vi.fn().mockRejectedValueOnce(new Error('500')).mockResolvedValue(undefined)
  const { leave } = draw({ writeGlobalMemory })
  const field = page.getByLabelText('What the model')
  await expect.element(field).toHaveValue('Tea')
  await expect.element(button('Save memory')).toBeDisabled()
  await userEvent.type(field, '\nmore ')
  await userEvent.click(button('Save memory'))
  await expect.element(page.getByText('Your draft is still retained')).toBeVisible()
  await expect.element(page.getByText('9 / 4000')).toBeVisible()
  await userEvent.click(button('Save memory'))
  await expect.element(page.getByText('Global memory saved')).toBeVisible()
  expect(writeGlobalMemory.mock.calls).toEqual([['Tea\nmore '], ['Tea\nmore ']])
  await userEvent.type(field, '!')
  expect(page.getByText('Global memory saved').elements()).toEqual([])
  leave()
  // It is still there after a look at another page of the settings, until it is saved or discarded.
  draw({ readGlobalMemory: async () => 'Tea\nmore ' })
  await expect.element(field).toHaveValue('Tea\nmore !')
  await userEvent.click(button('Discard changes'))
  await expect.element(field).toHaveValue('Tea\nmore ')
  await expect.element(button('Save memory')).toBeDisabled()
})

test('a memory that has changed since it was read is shown, and replaced only by a second save', async () => {
  let memory = 'Tea'
  const operations = {
    readGlobalMemory: async () => memory,
    writeGlobalMemory: async (text: string) => {
      memory = text
    },
  }
  const { leave } = draw(operations)
  const field = page.getByLabelText('What the model')
  await expect.element(field).toHaveValue('Tea')
  await userEvent.type(field, '!')
  leave()
  memory = 'Coffee'
  draw(operations)
  await expect.element(field).toHaveValue('Tea!')
  await userEvent.click(button('Save memory'))
  await expect.element(page.getByText('Coffee', { exact: true })).toBeVisible()
  expect(memory).toBe('Coffee')
  await userEvent.click(button('Save memory'))
  await expect.element(page.getByText('Global memory saved')).toBeVisible()
  expect(memory).toBe('Tea!')
})

test('a memory that can no longer be read is not tried again, and what was typed stays', async () => {
  const readGlobalMemory = vi.fn().mockResolvedValueOnce('Tea').mockRejectedValue(new Error('too long'))
  const { leave } = draw({ readGlobalMemory })
  const field = page.getByLabelText('What the model')
  await userEvent.type(field, '!')
  await userEvent.click(button('Save memory'))
  await expect.element(page.getByText('These settings are currently read-only.')).toBeVisible()
  await expect.element(field).toHaveValue('Tea!')
  leave()
  draw()
  await expect.element(field).toHaveValue('Tea!')
  await userEvent.click(button('Discard changes'))
})

test('what cannot be read is said in its group, and the rest can be used', async () => {
  const read = vi.fn().mockRejectedValueOnce(new Error('500')).mockResolvedValue(view())
  const { set } = draw({ read, readGlobalMemory: () => Promise.reject(new Error('500')) })
  await expect.element(page.getByText('Desktop settings are temporarily unavailable.')).toBeVisible()
  await expect.element(page.getByText('These settings are currently read-only.')).toBeVisible()
  await expect.element(page.getByLabelText('What the model')).toBeDisabled()
  expect(page.getByText(FAILED).elements()).toEqual([])

  const detail = page.getByRole('switch', { name: 'Question alerts' })
  await userEvent.click(page.getByRole('switch', { name: 'Enable Desktop notifications' }))
  await expect.element(detail).toHaveAttribute('aria-disabled', 'true')
  await expect.element(detail).toHaveAttribute('aria-checked', 'true')
  await userEvent.click(detail, { force: true })
  expect(set.mock.calls).toEqual([['enabled', false]])
  set.mockRejectedValueOnce(new Error('disk full'))
  await userEvent.click(page.getByRole('switch', { name: 'Enable Desktop notifications' }))
  await expect.element(page.getByText(FAILED)).toBeVisible()
  await expect.element(page.getByRole('switch', { name: 'Enable' })).toHaveAttribute('aria-checked', 'false')
  await userEvent.click(button('Try again'))
  await expect.element(radio('desktop')).toBeVisible()
})
