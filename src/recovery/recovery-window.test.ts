import type { Window } from 'desktop-webview'
import { allWindows, session } from 'desktop-webview'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startWebview } from '../common/test-webview.ts'
import { NATIVE_UI_SCHEME } from '../window/native-page.ts'
import type { RecoveryDesktop } from './recovery-page.ts'
import type { DesktopStartupRecoverySnapshot } from './recovery-page-contract.ts'
import type { DesktopStartupRecoveryWindowOptions } from './recovery-window.ts'
import {
  DesktopStartupRecoveryWindow,
  desktopStartupRecoveryWindowBounds,
  parseDesktopStartupRecoveryAction,
  RECOVERY_PARTITION,
} from './recovery-window.ts'

startWebview()

const bundle = { bundleId: 'bundle-1', packageName: 'broken', status: 'active', owner: 'external', action: 'disable' }
const install = {
  recoveryId: 'install-1',
  packageName: 'broken',
  packageVersion: '1.0.0',
  rollbackAvailable: true,
  retryAvailable: true,
}

/** A hidden recovery window with its page, and what was asked of everything behind it. */
async function open(options: Partial<DesktopStartupRecoveryWindowOptions> = {}, installPhase?: string) {
  const preview = { previewId: 'preview-1', packageName: 'broken', expiresAt: '' }
  const installPreview = { ...preview, packageVersion: '1.0.0', action: 'rollback' } as const
  const snapshot = {
    profileName: 'work',
    bundles: [bundle],
    ...(installPhase && { pendingInstall: { ...install, phase: installPhase } }),
  }
  const controller = {
    snapshot: vi.fn(async () => snapshot as DesktopStartupRecoverySnapshot),
    previewDisable: vi.fn(async () => preview),
    executeDisable: vi.fn(async () => ({ action: 'disable', packageName: 'broken' }) as const),
    previewRollback: vi.fn(async () => installPreview),
    previewRetry: vi.fn(async () => ({ ...installPreview, action: 'retry' }) as const),
    executeInstallAction: vi.fn(async () => {
      const filesSetAside = ['/kept/package.json']
      return { action: 'rollback', packageName: 'broken', status: 'restored', filesSetAside } as const
    }),
  }
  const desktop = { ask: vi.fn(async () => 1), reveal: vi.fn(), openConfiguration: vi.fn() }
  const recovery = new DesktopStartupRecoveryWindow(
    {
      controller,
      locale: 'en',
      failureStage: 'host-boot',
      failureDetail: 'it <b>broke</b>',
      hidden: true,
      exportDiagnostics: async () => '/logs/diagnostics.zip',
      ...options,
    },
    desktop as RecoveryDesktop,
  )
  const before = allWindows()
  const result = recovery.run()
  onTestFinished(() => window.destroy())
  const window = await vi.waitFor(async () => {
    const found = allWindows().find((other) => !before.includes(other))!
    expect(await found.page.runScript('!!document.querySelector("footer a")')).toBe(true)
    return found
  })
  return { recovery, result, window, controller, desktop }
}

const textOf = ({ page }: Window) => page.runScript<string>('document.body.innerText')

/** Activates the control with this text, as soon as it is there. */
async function press({ page }: Window, label: string) {
  const find = `[...document.querySelectorAll('a')].find((link) => link.innerText === ${JSON.stringify(label)})`
  const offered = `!!${find} && !document.querySelector('[inert]')`
  await vi.waitFor(async () => expect(await page.runScript(offered)).toBe(true))
  await page.runScript(`${find}.click()`)
}

async function shows(window: Window, text: string) {
  await vi.waitFor(async () => expect(await textOf(window)).toContain(text))
}

test.each([undefined, 'awaiting-restart'])(
  'a plugin is switched off after a question, and a restart follows (install: %s)',
  async (installPhase) => {
    const { window, controller, result } = await open({}, installPhase)
    expect(await textOf(window)).toMatch(/it <b>broke<\/b>[\s\S]*Restart Velquarin/)
    await press(window, 'Disable')
    await shows(window, 'Disable this plugin?')
    expect(await textOf(window)).not.toContain('Plugin loading')
    await press(window, 'Cancel')
    await press(window, 'Disable')
    await shows(window, 'Disable this plugin?')
    await press(window, 'Disable')
    await shows(window, 'The plugin is now marked disabled. Restart Desktop to apply the change.')
    expect(controller.previewDisable).toHaveBeenCalledWith('bundle-1')
    expect(controller.executeDisable).toHaveBeenCalledExactlyOnceWith('preview-1')
    expect(window.visible).toBe(false)
    await press(window, 'Restart Velquarin')
    expect(await result).toBe('restart')
    expect(window.destroyed).toBe(true)
  },
)

test('an install is taken back only once diagnostics are saved', async () => {
  const exportDiagnostics = vi.fn().mockRejectedValue(new Error('the disk is full'))
  const { window, controller } = await open({ exportDiagnostics }, 'recovery-pending')
  await shows(window, 'the disk is full')
  expect(await textOf(window)).not.toMatch(/Restart Velquarin|base plugin composition/)
  await press(window, 'Restore pre-install configuration')
  await shows(window, 'broken@1.0.0')
  await press(window, 'Restore pre-install configuration')
  await shows(window, 'Diagnostics were not saved, so configuration recovery was not started.')
  expect(controller.executeInstallAction).not.toHaveBeenCalled()

  exportDiagnostics.mockResolvedValue('/logs/diagnostics.zip')
  await press(window, 'Restore pre-install configuration')
  await shows(window, 'The pre-install configuration was restored.')
  expect(await textOf(window)).toContain('/kept/package.json')
})

test('what takes its time before a restore can still be called off', async () => {
  const archive = Promise.withResolvers<string>()
  const { window, controller } = await open({ exportDiagnostics: () => archive.promise }, 'recovery-pending')
  await press(window, 'Restore pre-install configuration')
  await shows(window, 'broken@1.0.0')
  await press(window, 'Restore pre-install configuration')
  await press(window, 'Cancel')
  archive.resolve('/logs/diagnostics.zip')
  await shows(window, 'diagnostics.zip')
  expect(controller.executeInstallAction).not.toHaveBeenCalled()
})

test('a plugin that the failure speaks of stands beside it', async () => {
  const { window } = await open({ isSuspect: (name) => name === 'broken' })
  const text = await textOf(window)
  expect(text).toMatch(/Startup error[\s\S]*Named in the error\s+broken[\s\S]*Disable[\s\S]*Plugin loading/)
  expect(text.match(/Disable/g)).toHaveLength(1)
})

test('every other plugin is switched off after a native question', async () => {
  const disable = vi.fn(async () => '/kept/backup')
  const { window, desktop } = await open({ prepareDisableThirdPartyPlugins: async () => disable })
  desktop.ask.mockResolvedValueOnce(0)
  await press(window, 'Back up and disable third-party plugins')
  await vi.waitFor(() => expect(desktop.ask).toHaveBeenCalledOnce())
  await press(window, 'Disable')
  await shows(window, 'Disable this plugin?')
  await press(window, 'Back up and disable third-party plugins')
  await shows(window, 'The plugin is now marked disabled.')
  expect(await textOf(window)).not.toContain('Disable this plugin?')
  expect(await textOf(window)).toContain('/kept/backup')
  expect(disable).toHaveBeenCalledOnce()
})

test('a start allows one choice of profile; a new one can be made at any time', async () => {
  const switchProfile = vi.fn()
  const openCreator = vi.fn((created: (name: string) => void) => created('new'))
  const list = () => ['work', 'play & 玩'].map((name) => ({ name, current: name === 'work', selectable: true }))
  const profileActions = { token: 'the-token', list, switchProfile, openCreator }
  const { window } = await open({ profileActions, locale: 'zh' })
  await press(window, '切换')
  await shows(window, '配置选择已保存。请重新启动 Velquarin。')
  expect(switchProfile).toHaveBeenCalledExactlyOnceWith('play & 玩', 'the-token')
  expect(await window.page.runScript(`document.querySelector('a[href*="switch-profile"]')`)).toBeNull()
  await press(window, '新增配置')
  await vi.waitFor(async () =>
    expect(await window.page.runScript(`document.querySelector('[role=alert] strong').innerText`)).toBe('new'),
  )
})

test('the page has no way around what is offered', async () => {
  const { window, result, recovery } = await open({ controller: undefined })
  const { url } = window.page
  await window.page.runScript(`location.href = 'https://example.com/'`)
  await window.page.runScript(`location.href = 'kvr-recovery://preview-disable?id=bundle-1'`)
  await shows(window, 'Desktop plugin recovery actions are unavailable for this startup stage.')
  expect(new URL(window.page.url).pathname).toBe(new URL(url).pathname)
  expect(recovery.run()).toBe(result)
  window.close()
  expect(await result).toBe('quit')
})

test('a page that can not be shown leaves the question to somebody else', async () => {
  session(RECOVERY_PARTITION).removeSchemeHandler(NATIVE_UI_SCHEME)
  const window = new DesktopStartupRecoveryWindow({
    locale: 'en',
    failureStage: 'host-boot',
    failureDetail: '',
    hidden: true,
    exportDiagnostics: async () => '',
  })
  expect(await window.run()).toBe('unavailable')
  expect(window.unavailableReason).toBe('ERR_ADDRESS_UNREACHABLE (-109)')
})

test.each([
  [
    { width: 2000, height: 1200 },
    { width: 800, height: 760, minWidth: 680, minHeight: 560 },
  ],
  [
    { width: 700.9, height: 500 },
    { width: 652, height: 452, minWidth: 652, minHeight: 452 },
  ],
  [
    { width: Number.NaN, height: 500 },
    { width: 800, height: 760, minWidth: 680, minHeight: 560 },
  ],
])('on a display with room for %o the window takes %o', async (size, bounds) => {
  const displayAtCursor = () => Promise.reject(new Error('no pointer'))
  const primaryDisplay = async () => ({ workArea: { x: 0, y: 0, ...size } })
  expect(await desktopStartupRecoveryWindowBounds({ displayAtCursor, primaryDisplay })).toEqual(bounds)
})

const withQuery = (action: string, query: object) =>
  `kvr-recovery://${action}?${new URLSearchParams(Object.entries(query))}`
const id = 'a'.repeat(8)

test('an address is an action with exactly what that action needs', () => {
  expect(parseDesktopStartupRecoveryAction('kvr-recovery://quit')).toEqual({ action: 'quit' })
  for (const action of [
    { action: 'preview-disable', id },
    { action: 'confirm-rollback', id: 'a'.repeat(160) },
    { action: 'rollback-last-known-good', id },
    { action: 'switch-profile', id, name: '我的 work&play' },
    { action: 'switch-profile', id, name: 'a'.repeat(255) },
    { action: 'set-file-aside', name: 'settings.yaml' },
  ]) {
    const { action: name, ...query } = action
    expect(parseDesktopStartupRecoveryAction(withQuery(name, query))).toEqual(action)
  }
})

test.each([
  'quit',
  'https://quit',
  'kvr-recovery://quit/',
  'kvr-recovery://quit#now',
  'kvr-recovery://QUIT',
  'kvr-recovery://me@quit',
  'kvr-recovery://quit:80',
  'kvr-recovery://explode',
  withQuery('quit', { id }),
  withQuery('restart', { name: 'work' }),
  'kvr-recovery://preview-disable',
  withQuery('preview-disable', { id: 'a'.repeat(7) }),
  withQuery('preview-disable', { id: 'a'.repeat(161) }),
  `${withQuery('preview-disable', { id })}&id=${id}`,
  withQuery('preview-disable', { id, more: '' }),
  withQuery('switch-profile', { id }),
  withQuery('switch-profile', { id, name: '' }),
  withQuery('switch-profile', { id, name: '../work' }),
  withQuery('switch-profile', { id, name: 'work\n' }),
  withQuery('set-file-aside', { name: '../settings.yaml' }),
  withQuery('switch-profile', { id, name: 'é'.repeat(128) }),
])('%s is no action', (address) => {
  expect(parseDesktopStartupRecoveryAction(address)).toBeUndefined()
})
