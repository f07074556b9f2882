/*
 * Starts the settings service on the profile's patch file and provides it to other plugins, then
 * offers it to pages.
 */
import type { Context } from '@kestrove-ai/ravlin'
import type {} from '@kestrove-ai/ravlin-plugin-loader'
import { offerSettings } from './remote.ts'
import { SettingsService } from './settings.ts'

export type { SettingsRow } from './settings.ts'
export type { SettingsService }

declare module '@kestrove-ai/ravlin' {
  interface Services {
    settings: SettingsService
  }
  interface Events {
    /** The settings of one namespace have changed, and live readers see them. */
    'settings/document-updated': (ns: string) => void
  }
}

export const name = 'settings'
export const inject = ['loader', 'profileContext']

export function apply(ctx: Context): void {
  const settings = new SettingsService(ctx, ctx.profileContext.patchPath)
  ctx.provide('settings', settings)
  // `remotes` is not in `inject` above, so the service runs without it and the offer is made once
  // it is there.
  ctx.inject(['remotes'], (child) => offerSettings(child, settings))
}
