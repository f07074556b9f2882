/*
 * Starts the update lifecycle with what the desktop runtime offers and opens private routes
 * through which the page can read and steer it. One GET route returns a snapshot; the POST routes
 * each call one step of the same lifecycle owner, so page and tray work on shared state. The
 * lifecycle also gets a callback that asks an optional market service about plugin updates. It has
 * to be started before the routes, which close over it, and it is disposed together with the
 * context.
 */
import type { ConfigOf, Context } from '@kestrove-ai/ravlin'
import { defineConfig } from '@kestrove-ai/ravlin'
import { z } from 'zod'
import { messageOf } from '../common/message-of.ts'
import { answerPrivateRequest, parseEmptyRequest, registerPrivateRoute } from '../common/private-route.ts'
import type { DesktopUpdateLifecycleOwner } from '../updates/update-lifecycle.ts'
import { MAX_TIMER_DELAY_MS, startDesktopUpdateLifecycle } from '../updates/update-lifecycle.ts'
import { UPDATE_NOTICES } from '../updates/update-notices.ts'
import type { DesktopUpdateInstallAnswer, PluginUpdateStatus } from '../updates/updates-contract.ts'
import { desktopUpdatesPaths } from '../updates/updates-contract.ts'
import type {} from '../window/desktop-runtime.ts'

export const name = 'desktop-updates'
export const inject = ['desktopRuntime', 'webServer', 'connection']

/**
 * One minute, then one hour below, in milliseconds; both go to the lifecycle as its policy.
 */
export const AUTOMATIC_UPDATE_INITIAL_DELAY_MS = 60_000
export const AUTOMATIC_UPDATE_INTERVAL_MS = 3_600_000
const MAX_UPDATES_BODY_BYTES = 4096

export const Config = defineConfig({
  requestTimeoutMs: z.int().min(1).max(MAX_TIMER_DELAY_MS).default(15_000),
})

/** Looks for newer releases, now and then, from the tray's menu and from the page, and says how far they are. */
export function apply(ctx: Context, { requestTimeoutMs }: ConfigOf<typeof Config>): void {
  const { desktopRuntime: runtime } = ctx
  const lifecycle = startDesktopUpdateLifecycle({
    adapter: runtime.updates,
    checkPluginUpdates: (signal) => checkPluginUpdates(ctx, signal),
    policy: {
      initialDelayMs: AUTOMATIC_UPDATE_INITIAL_DELAY_MS,
      intervalMs: AUTOMATIC_UPDATE_INTERVAL_MS,
      requestTimeoutMs,
    },
    // A function and not a value, so that each call reads the locale the runtime has by then.
    locale: () => runtime.locale,
    registerTrayItem: (item) => runtime.registerTrayItem(item),
  })
  ctx.effect(() => () => lifecycle.dispose(), 'kvr-plugin-desktop: automatic updates and their tray command')
  serveUpdates(ctx, lifecycle)
}

function serveUpdates(ctx: Context, lifecycle: DesktopUpdateLifecycleOwner): void {
  const { desktopRuntime: runtime } = ctx
  const report = (cause: unknown) => ctx.logger.error(`kvr-plugin-desktop: update request failed: ${messageOf(cause)}`)
  const body = { maxBytes: MAX_UPDATES_BODY_BYTES, parse: parseEmptyRequest, invalid: 'invalid update request' }
  // Registers one path for one method. A POST is held to a body of at most 4096 bytes that
  // `parseEmptyRequest` accepts, a GET names no body at all. `run` may return a value or a
  // promise, as it is awaited either way.
  const serve = (method: 'GET' | 'POST', path: string, message: string, run: () => unknown) =>
    registerPrivateRoute(ctx, path, `kvr-plugin-desktop: updates route ${path}`, (...asked) =>
      answerPrivateRequest(...asked, {
        [method]: {
          body: method === 'POST' ? body : undefined,
          run: async () => ({ value: await run() }),
          failure: { status: 500, message },
          report,
        },
      }),
    )
  const { updates, check, download, cancel, install } = desktopUpdatesPaths
  serve('GET', updates, 'desktop updates unavailable', () => lifecycle.snapshot())
  serve('POST', check, 'update check could not be completed', () => lifecycle.checkNow())
  serve('POST', download, 'update download could not be started', () => lifecycle.downloadNow())
  serve('POST', cancel, 'update download could not be cancelled', () => lifecycle.cancelDownload())
  // Lives outside the handler, so it outlasts the request: after one accepted install, later
  // requests get `{ accepted: true }` without another question or a second install. A refusal
  // leaves it false, and the next request asks afresh.
  let accepted = false
  serve('POST', install, 'update install could not be started', async (): Promise<DesktopUpdateInstallAnswer> => {
    // Once the application is about to end, nobody can be asked whether it may.
    accepted ||= (await runtime.mayInterrupt('restart')) && (await lifecycle.installNow())
    // A refused install also carries the current snapshot, so the page can show where the update
    // stands without a second request.
    return accepted ? { accepted } : { accepted, view: lifecycle.snapshot() }
  })
}

/** The Market's own, where it is installed. */
interface MarketUpdates {
  check(signal: AbortSignal): Promise<{
    status: PluginUpdateStatus | 'unavailable'
    packageName: string
    version: string
  }>
}

/**
 * Gives undefined when there is nothing to tell (no market, or one that is unavailable), 'error'
 * when the check threw, and otherwise the market's own status.
 */
async function checkPluginUpdates(ctx: Context, signal: AbortSignal): Promise<PluginUpdateStatus | undefined> {
  // Fetched with `get` and left out of `inject`, because the plugin has to work without a market
  // too.
  const market: MarketUpdates | undefined = ctx.get('communityMarketUpdates')
  if (!market) return undefined
  try {
    const { status, packageName, version } = await market.check(signal)
    const { locale, updates } = ctx.desktopRuntime
    // The signal may have been aborted while the market was answering; then the status is still
    // returned, but nobody is notified.
    if (status === 'waiting-restart' && !signal.aborted)
      updates.notify(UPDATE_NOTICES[locale].pluginUpdated(packageName, version))
    return status === 'unavailable' ? undefined : status
  } catch (cause) {
    // An error after an abort is the expected end of a cancelled check, so it is not logged.
    if (!signal.aborted) ctx.logger.error(`kvr-plugin-desktop: plugin update failed: ${messageOf(cause)}`)
    return 'error'
  }
}
