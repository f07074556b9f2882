/*
 * Checks the menus through what they return: labels, order, submenus and click handlers. Plugin
 * rows are registered and taken away again, conversations are passed in with each tray call, and
 * mocks record rebuilds, dispatched actions and logged errors.
 */
import type { MenuItem } from 'desktop-webview'
import { expect, test, vi } from 'vitest'
import type { DesktopTrayConversation } from '../conversations/tray-conversations-contract.ts'
import { DesktopMenus } from './tray-menu.ts'

const nothing = () => undefined
const actions = { productName: 'Velquarin', show: nothing, quit: nothing, dispatch: nothing }
const labels = (rows: readonly MenuItem[]) => rows.map((row) => row.label ?? row.type)
/**
 * With no conversations the tray starts with five fixed rows, two of them the header and its
 * placeholder; what follows comes from registrations, then a separator and the quit row.
 */
const rowsOfPlugins = (rows: readonly MenuItem[]) => labels(rows).slice(5)

test('rows stand in their menus, by order, until they are taken away', () => {
  const rebuild = vi.fn()
  const logError = vi.fn()
  const menus = new DesktopMenus(rebuild, logError)
  const row = (group: 'status' | 'tools' | 'profiles', order: number, label: string, showInTray?: boolean) =>
    menus.register({ group, order, label: () => label, showInTray })
  expect(rowsOfPlugins(menus.tray('en', [], actions))).toEqual(['separator', 'Quit'])
  row('tools', 20, 'Export', true)
  row('tools', 10, 'Terminal')
  const profile = row('profiles', 10, 'Profile')
  row('status', 10, 'Update')
  // This label throws when the menu is built, not at registration. Only its own row is missing
  // from the tray below, and the error is logged.
  menus.register({ group: 'status', order: 20, label: () => JSON.parse('broken') })
  expect(rowsOfPlugins(menus.tray('zh', [], actions))).toEqual([
    'separator',
    'Update',
    'separator',
    'Export',
    'separator',
    '退出',
  ])
  expect(logError).toHaveBeenCalledWith(expect.stringContaining('a menu row could not be built'))
  // Terminal, of order 10, precedes Export, of order 20, though it was registered later. Neither
  // it nor Profile asked for the tray, so both show up only here, while the status row Update is
  // in the tray alone.
  expect(labels(menus.application())).toEqual(['Terminal', 'Export', 'separator', 'Profile'])

  // Drops the calls made so far, so that the two counted below are one refresh and one disposal.
  rebuild.mockClear()
  profile.refresh()
  profile.dispose()
  expect(rebuild).toHaveBeenCalledTimes(2)
  // After disposal both calls do nothing, and the count stays at two.
  profile.refresh()
  profile.dispose()
  expect(rebuild).toHaveBeenCalledTimes(2)
  expect(labels(menus.application())).toEqual(['Terminal', 'Export'])
})

test('the tray offers the latest conversation of three workspaces, and the others below', () => {
  const menus = new DesktopMenus(nothing, nothing)
  const conversation = (sessionId: string, workspaceId: string): DesktopTrayConversation => ({
    sessionId,
    title: `Talk ${sessionId}`,
    workspaceId,
    workspaceTitle: `Room ${workspaceId}`,
    updatedAt: 0,
  })
  const dispatch = vi.fn()
  const recent = (conversations: DesktopTrayConversation[]) =>
    menus.tray('en', conversations, { ...actions, dispatch }).slice(0, -5)

  expect(recent([])).toEqual([
    { type: 'header', label: 'Recent' },
    { label: 'No recent conversations', enabled: false },
  ])
  // The second character names the workspace. 1a, 3b and 4c are the first of theirs and fill the
  // three places; 2a repeats workspace a and 5d comes fourth, so both go under More.
  const rows = recent(['1a', '2a', '3b', '4c', '5d'].map((name) => conversation(name, name[1]!)))
  expect(labels(rows)).toEqual(['Recent', 'Talk 1a — Room a', 'Talk 3b — Room b', 'Talk 4c — Room c', 'More'])
  expect(labels(rows.at(-1)!.submenu!)).toEqual(['Talk 2a — Room a', 'Talk 5d — Room d'])
  rows.at(-1)!.submenu![1]!.click!()
  expect(dispatch).toHaveBeenCalledWith({ type: 'open-session', sessionId: '5d' })
})

test('an action runs after the menu has closed, and its failure is only logged', async () => {
  const logError = vi.fn()
  const menus = new DesktopMenus(nothing, logError)
  const invoke = vi.fn().mockRejectedValue(new Error('no'))
  menus.register({
    group: 'profiles',
    order: 1,
    label: () => 'P',
    submenu: () => [{ label: () => 'a', type: 'radio', checked: () => true, invoke }],
  })
  const [command] = menus.application()[0]!.submenu!
  expect(command).toMatchObject({ label: 'a', enabled: true, type: 'radio', checked: true })
  command!.click!()
  // The click has returned without running the command; the rejection is awaited through the log
  // instead.
  expect(invoke).not.toHaveBeenCalled()
  await vi.waitFor(() => expect(logError).toHaveBeenCalledWith('kvr-plugin-desktop: tray command failed: no'))
})
