/*
 * Checks the choice of identity and the directories with explicit platforms, homes and
 * environments, so the results are the same on each system that runs them.
 */
import { expect, test } from 'vitest'
import {
  defaultDesktopUserDataDirectory,
  desktopAppIdentity,
  desktopLaunchKvrHomeDirectory,
  desktopPlatformUserDataDirectory,
} from './app-identity.ts'

test('only a packaged build with the release name is a release', () => {
  expect(desktopAppIdentity(true, 'Velquarin').development).toBe(false)
  expect(desktopAppIdentity(true, 'Velquarin-dev').development).toBe(true)
  expect(desktopAppIdentity(false, 'Velquarin').productName).toBe('Velquarin-dev')
})

test('directories follow the platform, not the machine that computes them', () => {
  const release = desktopAppIdentity(true, 'Velquarin')
  // On win32 the home is the base and `C:\data` is ignored; on linux, below, the second directory
  // is the base.
  expect(desktopPlatformUserDataDirectory('win32', 'C:\\Users\\a', 'C:\\data', release)).toBe('C:\\Users\\a\\Velquarin')
  expect(desktopPlatformUserDataDirectory('linux', '/home/a', '/home/a/.config', release)).toBe(
    '/home/a/.config/Velquarin',
  )
  // An empty variable counts as unset. No identity is passed, so the development name ends the
  // path.
  expect(defaultDesktopUserDataDirectory('linux', { XDG_CONFIG_HOME: '' }, '/home/a')).toBe(
    '/home/a/.config/Velquarin-dev',
  )
  expect(defaultDesktopUserDataDirectory('linux', { XDG_CONFIG_HOME: '/x' }, '/home/a')).toBe('/x/Velquarin-dev')
  expect(defaultDesktopUserDataDirectory('darwin', {}, '/Users/a')).toBe(
    '/Users/a/Library/Application Support/Velquarin-dev',
  )
})

test('a home that the user set wins, unless it is blank', () => {
  expect(desktopLaunchKvrHomeDirectory('win32', 'C:\\V', { KVR_HOME: '  ' })).toBe('C:\\V\\kvr-home')
  // The value is trimmed before use, and `/v` then plays no part.
  expect(desktopLaunchKvrHomeDirectory('linux', '/v', { KVR_HOME: ' /mine ' })).toBe('/mine')
})
