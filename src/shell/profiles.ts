import type { Context } from '@kestrove-ai/ravlin'
import { desktopTrayLabel } from '../common/native-texts.ts'
import type { DesktopProfileSummary } from '../profiles/profile-manager.ts'
import type {} from '../profiles/profile-service.ts'
import type { DesktopRuntime } from '../window/desktop-runtime.ts'
import type { DesktopTrayCommand } from '../window/tray-menu.ts'

/** What the selector needs of the desktop's window runtime. */
export type MenuRuntime = Pick<DesktopRuntime, 'locale' | 'registerTrayItem' | 'openProfileCreateWindow'>

export const name = 'desktop-profiles'
export const inject = ['desktopRuntime', 'desktopProfiles']

/** A native menu that shows the profiles, switches to another and adds one. */
export function apply(ctx: Context): void {
  const { desktopRuntime: runtime, desktopProfiles: profiles } = ctx

  const choice = (profile: DesktopProfileSummary): DesktopTrayCommand => {
    const isSelectable = profile.webCapable && profile.problem === undefined
    return {
      label: () =>
        isSelectable ? profile.name : desktopTrayLabel(runtime.locale, 'unavailableForDesktop', profile.name),
      type: 'radio',
      enabled: () => isSelectable,
      checked: () => profile.name === profiles.current.name,
      invoke: () => profiles.select(profile.name),
    }
  }

  const addProfile: DesktopTrayCommand = {
    label: () => desktopTrayLabel(runtime.locale, 'addProfile'),
    invoke: async () => {
      await runtime.openProfileCreateWindow({
        onSubmit: async (newName) => {
          profiles.create(newName)
          await profiles.select(newName)
        },
      })
    },
  }

  ctx.effect(() => {
    const item = runtime.registerTrayItem({
      group: 'profiles',
      order: 10,
      label: () => desktopTrayLabel(runtime.locale, 'profile', profiles.current.name),
      submenu: () => [...profiles.list().map(choice), addProfile],
    })
    return () => item.dispose()
  }, 'kvr-plugin-desktop: native profile selector')
}
