import { expect, test, vi } from 'vitest'
import { DesktopMenus } from './tray-menu.ts'

const actions = { productName: 'Velquarin', show: () => undefined, quit: () => undefined }
const labels = (rows: { label?: string; type?: string }[]) => rows.map((row) => row.label ?? row.type)

test('rows stand in their menus, by order, until they are taken away', () => {
  const menus = new DesktopMenus(() => undefined)
  const row = (group: 'status' | 'tools' | 'profiles', order: number, label: string, showInTray?: boolean) =>
    menus.add({ group, order, label: () => label, showInTray })
  expect(labels(menus.tray('en', actions))).toEqual(['Open Velquarin', 'separator', 'Quit'])
  row('tools', 20, 'Export', true)
  row('tools', 10, 'Terminal')
  const removeProfile = row('profiles', 10, 'Profile')
  row('status', 10, 'Update')
  expect(labels(menus.tray('zh', actions))).toEqual([
    '打开 Velquarin',
    'separator',
    'Update',
    'separator',
    'Export',
    'separator',
    '退出',
  ])
  expect(labels(menus.application())).toEqual(['Terminal', 'Export', 'separator', 'Profile'])
  removeProfile()
  expect(labels(menus.application())).toEqual(['Terminal', 'Export'])
})

test('an action runs after the menu has closed, and its failure is only logged', async () => {
  const logError = vi.fn()
  const menus = new DesktopMenus(logError)
  const invoke = vi.fn().mockRejectedValue(new Error('no'))
  menus.add({
    group: 'profiles',
    order: 1,
    label: () => 'P',
    submenu: () => [{ label: () => 'a', type: 'radio', checked: () => true, invoke }],
  })
  const [command] = menus.application()[0]!.submenu!
  expect(command).toMatchObject({ label: 'a', enabled: true, type: 'radio', checked: true })
  command!.click!()
  expect(invoke).not.toHaveBeenCalled()
  await vi.waitFor(() => expect(logError).toHaveBeenCalledWith('kvr-plugin-desktop: tray command failed: no'))
})
