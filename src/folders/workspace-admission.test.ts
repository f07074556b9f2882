import type { MessageBoxOptions } from 'desktop-webview'
import { expect, test, vi } from 'vitest'
import type { WindowsVolume } from './windows-volume.ts'
import { DesktopWorkspaceAdmission, directoryDisplayName } from './workspace-admission.ts'

function admission(
  platform: string,
  { volume, locale = 'en' }: { volume?: Partial<WindowsVolume>; locale?: 'en' | 'zh' } = {},
) {
  const showOpenDialog = vi.fn(async () => ({ cancelled: false, paths: ['C:\\work\\Site'] }))
  const showMessageBox = vi.fn(async (_options: MessageBoxOptions) => ({ response: 0 }))
  const logged: string[] = []
  const workspaces = new DesktopWorkspaceAdmission({
    platform,
    canPickDirectory: platform !== 'linux',
    locale: () => locale,
    showOpenDialog,
    showMessageBox,
    logError: (text) => logged.push(text),
    volumeQuery: async () => {
      if (!volume) throw new Error('no such drive')
      return { root: 'E:\\', fileSystem: 'NTFS', driveType: 3, ...volume }
    },
  })
  return { workspaces, showOpenDialog, showMessageBox, logged }
}

test('a folder on a removable disk is the decision of its user, one on an unsuitable disk is not', async () => {
  const removable = admission('win32', { volume: { driveType: 2 } })
  expect(await removable.workspaces.validateDirectory('E:\\work')).toBe(true)
  removable.showMessageBox.mockResolvedValueOnce({ response: 1 })
  expect(await removable.workspaces.validateDirectory('E:\\work')).toBe(false)
  expect(removable.showMessageBox.mock.lastCall![0]).toMatchObject({
    type: 'warning',
    buttons: ['Use This Folder', 'Choose Another Folder'],
    defaultId: 1,
    cancelId: 1,
  })
  expect(removable.logged.filter((_, index) => index % 2)).toEqual([
    'kvr-plugin-desktop: workspace volume decision=confirmed path=E:\\work',
    'kvr-plugin-desktop: workspace volume decision=cancelled path=E:\\work',
  ])

  const lost = admission('win32', { locale: 'zh' })
  expect(await lost.workspaces.validateDirectory('E:\\work')).toBe(false)
  expect(lost.showMessageBox.mock.lastCall![0].message).toBe('当前文件系统 不能安全用作 Velquarin 工作区。')
  const suitable = admission('win32', { volume: {} })
  expect(await suitable.workspaces.validateDirectory('E:\\work')).toBe(true)
  expect([suitable.logged, suitable.showMessageBox.mock.calls]).toEqual([[], []])
})

test('a caller who asks for a folder while another asks shares the answer', async () => {
  const { workspaces, showOpenDialog } = admission('win32')
  const site = { path: 'C:\\work\\Site', name: 'Site' }
  expect(await Promise.all([workspaces.pickDirectory(), workspaces.pickDirectory()])).toEqual([site, site])
  expect(showOpenDialog).toHaveBeenCalledTimes(1)
  showOpenDialog.mockResolvedValueOnce({ cancelled: true, paths: [] })
  expect(await workspaces.pickDirectory()).toBeNull()
  await expect(admission('linux').workspaces.pickDirectory()).rejects.toThrow('picker is unavailable on linux')
  expect([directoryDisplayName('C:\\', 'win32'), directoryDisplayName('/srv/site/', 'linux')]).toEqual(['C:\\', 'site'])
})
