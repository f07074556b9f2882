import type { Context } from '@kestrove-ai/ravlin'
import { messageOf } from '../common/message-of.ts'
import {
  desktopMarketSnapshotWithEffective,
  readDesktopMarketStateForUserData,
  selectDesktopMarketProvider,
} from '../profiles/composition/desktop-market-state.ts'
import type { DesktopMarketProvider } from '../profiles/composition/market-provider-contract.ts'
import type { DesktopSettingsBootstrap } from '../settings/desktop-settings-controller.ts'
import { DesktopSettingsController } from '../settings/desktop-settings-controller.ts'
import type { DesktopRuntime } from '../window/desktop-runtime.ts'

interface DesktopSettingsStart
  extends Pick<DesktopSettingsBootstrap, 'persistProfileSelection' | 'prepareProfileRollback'> {
  userData: string
  runtime: Pick<
    DesktopRuntime,
    'mayInterrupt' | 'requestRestart' | 'openTerminal' | 'exportDiagnostics' | 'openProfileCreateWindow'
  >
  effectiveMarket: DesktopMarketProvider
}

/** Lets the settings page do what only the launcher can. The profiles are there already. */
export function provideDesktopSettings(ctx: Context, start: DesktopSettingsStart): void {
  const { userData, runtime, effectiveMarket, persistProfileSelection, prepareProfileRollback } = start
  const { desktopProfiles: profiles } = ctx
  const controller = new DesktopSettingsController({
    profiles,
    persistProfileSelection,
    prepareProfileRollback,
    readMarket: () => desktopMarketSnapshotWithEffective(readDesktopMarketStateForUserData(userData), effectiveMarket),
    selectMarket: (provider) => selectDesktopMarketProvider(userData, provider),
    mayRestart: () => runtime.mayInterrupt('restart'),
    scheduleRestart: coalescedRestart(ctx, () => runtime.requestRestart()),
    openTerminal: () => runtime.openTerminal(),
    exportDiagnostics: () => runtime.exportDiagnostics(),
    openProfileCreator: () =>
      runtime.openProfileCreateWindow({
        onSubmit: async (name) => {
          profiles.create(name)
          await profiles.select(name)
        },
      }),
  })
  ctx.provide('desktopSettingsController', controller)
}

/** One restart for all settings that change within a turn of the event loop. */
function coalescedRestart(ctx: Context, requestRestart: () => Promise<void>): () => void {
  let pending: NodeJS.Immediate | undefined
  const cancel = () => {
    clearImmediate(pending)
    pending = undefined
  }
  ctx.effect(() => cancel, 'kvr-plugin-desktop: pending Desktop settings restart')
  return () => {
    pending ??= setImmediate(async () => {
      pending = undefined
      try {
        await requestRestart()
      } catch (cause) {
        ctx.logger.error(`kvr-plugin-desktop: failed to restart after Desktop setting change: ${messageOf(cause)}`)
      }
    })
  }
}
