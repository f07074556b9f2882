/*
 * Adds a submenu of profiles to the desktop's tray. Labels, check marks and the list are
 * functions, so each call answers from the locale and profile of that moment. Picking an entry
 * hands its name to the profile service, and the last entry asks for a new name in a window of its
 * own. The tray item lives inside an effect, whose returned function removes it.
 */
import type { Context } from '@kestrove-ai/ravlin'
import { type DesktopLocale, desktopTrayLabel } from '../common/native-texts.ts'
import type { DesktopProfileSummary } from './profile-manager.ts'
import type {} from './profile-service.ts'

interface ProfileCommand {
  label(): string
  type?: 'radio'
  enabled?(): boolean
  checked?(): boolean
  invoke(): void | Promise<void>
}

/** What the selector needs of the desktop's window runtime. */
export interface MenuRuntime {
  readonly locale: DesktopLocale
  registerTrayItem(item: {
    group: 'profiles'
    order: number
    label(): string
    invoke(): void
    submenu(): ProfileCommand[]
  }): { dispose(): void }
  openProfileCreateWindow(options: { onSubmit(name: string): Promise<void> }): unknown
}

export const name = 'desktop-profiles'
export const inject = ['desktopRuntime', 'desktopProfiles']

/** A native menu that shows the profiles, switches to another and adds one. */
export function apply(ctx: Context & { desktopRuntime: MenuRuntime }): void {
  const { desktopRuntime: runtime, desktopProfiles: profiles } = ctx

  const choice = (profile: DesktopProfileSummary): ProfileCommand => {
    // Settled when the entry is built, not when it is drawn: a mended profile becomes selectable
    // with the next call of submenu, which builds the entries again.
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

  const addProfile: ProfileCommand = {
    label: () => desktopTrayLabel(runtime.locale, 'addProfile'),
    invoke: async () => {
      await runtime.openProfileCreateWindow({
        onSubmit: async (newName) => {
          // Creation comes first because the selection goes by name. If it throws, nothing is
          // selected and onSubmit rejects.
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
      invoke: () => undefined,
      submenu: () => [...profiles.list().map(choice), addProfile],
    })
    return () => item.dispose()
  }, 'kvr-plugin-desktop: native profile selector')
}
