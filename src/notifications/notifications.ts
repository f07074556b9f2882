/*
 * Puts together the plugin that reaches a user who is looking elsewhere. It shares the current
 * settings with the runtime, provides two services to other plugins, and starts the followers that
 * turn approval requests, taken pages, jobs and turns into cards or notices. The runtime, the
 * settings getter and the task registry are bundled once and handed to several followers, so they
 * all work with the same state. The registry has to exist before that bundle is built.
 */
import type { ConfigOf, Context } from '@kestrove-ai/ravlin'
import type {} from '../window/desktop-runtime.ts'
import type { AttentionParts } from './attention-requests.ts'
import { askOnCards } from './attention-requests.ts'
import { followJobs } from './job-notices.ts'
import type { DesktopMobilePush } from './mobile-push.ts'
import { createMobilePush } from './mobile-push.ts'
import type { Config } from './notification-settings.ts'
import { currentSettings, shareSettings } from './notification-settings.ts'
import { DESKTOP_NOTIFICATIONS_SETTINGS_NAMESPACE } from './notification-settings-contract.ts'
import { followTakenPages } from './taken-pages.ts'
import { presentTaskNotice } from './task-notice.ts'
import type { DesktopTaskNotifications } from './task-notifications.ts'
import { createTaskNotifications } from './task-notifications.ts'
import { followTurns } from './turn-attention.ts'

export { notifyAutomation } from './job-notices.ts'
export type { DesktopMobilePush, MobilePushNotice, MobilePushResult, MobilePushSender } from './mobile-push.ts'
export { Config, DesktopNotificationSettingsSchema } from './notification-settings.ts'
export { DESKTOP_NOTIFICATIONS_SETTINGS_NAMESPACE } from './notification-settings-contract.ts'
export type { DesktopTaskNotifications, TaskNotice, TaskNotificationOwner } from './task-notifications.ts'

declare module '@kestrove-ai/ravlin' {
  interface Services {
    desktopMobilePush: DesktopMobilePush
    desktopTaskNotifications: DesktopTaskNotifications
  }
}

export const name = DESKTOP_NOTIFICATIONS_SETTINGS_NAMESPACE
export const inject = ['desktopRuntime']

/** Reaches a user who is somewhere else: with cards that can be answered, and with notices of the system. */
export function apply(ctx: Context, config: ConfigOf<typeof Config>): void {
  const { desktopRuntime: runtime } = ctx
  // Asked again at each use, so nothing here holds on to a value read when the plugin started.
  const settings = () => currentSettings(config)
  ctx.effect(() => shareSettings(runtime, settings), 'kvr-plugin-desktop: native notification settings')

  const push = createMobilePush()
  ctx.provide('desktopMobilePush', push)
  // The effect does nothing at its start; it only hands back the cleanup for the adapter made
  // above.
  ctx.effect(() => () => push.dispose(), 'kvr-plugin-desktop: mobile push adapter')

  // The registry knows neither window nor settings: this function binds them, and the signal it
  // passes on joins the provider's lifetime with the caller's own.
  const tasks = createTaskNotifications((notice, signal) => presentTaskNotice({ runtime, settings }, notice, signal))
  ctx.provide('desktopTaskNotifications', tasks)
  ctx.effect(() => () => tasks.dispose(), 'kvr-plugin-desktop: plugin task attention')

  const parts: AttentionParts = { runtime, settings, tasks }
  askOnCards(ctx, parts)
  ctx.effect(() => followTakenPages(ctx, runtime), 'kvr-plugin-desktop: pages that users have taken over')
  // Jobs and sessions are not in `inject` above, so the plugin needs just the runtime to start,
  // and these followers wait for their service.
  ctx.inject(['jobs'], (scope) => {
    scope.effect(() => followJobs(scope, parts), 'kvr-plugin-desktop: background job attention')
  })
  ctx.inject(['sessions'], (scope) => followTurns(scope, parts))
}
