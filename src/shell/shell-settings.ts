import type { ConfigOf, Context } from '@kestrove-ai/ravlin'
import { defineConfig, live } from '@kestrove-ai/ravlin'
import { z } from 'zod'
import { DesktopAutomationSettingsSchema } from '../automations/schedule.ts'
import { DESKTOP_SETTINGS_NAMESPACE } from '../common/desktop-shell-contract.ts'
import { stackOf } from '../common/message-of.ts'
import type { DesktopLocale } from '../common/native-texts.ts'
import { desktopLocaleFromLanguageTag } from '../common/native-texts.ts'
import { DESKTOP_DEFAULT_WEB_PORT } from '../profiles/product-bundles.ts'

export { DESKTOP_SETTINGS_NAMESPACE }

const fields = {
  mode: z.enum(['compatibility', 'advanced']).default('compatibility'),
  port: z.int().min(0).max(65535).default(DESKTOP_DEFAULT_WEB_PORT),
  agentTeamEnabled: z.boolean().default(true),
  logLevel: z.enum(['debug', 'info', 'warn', 'error']).default('info'),
}

export const DesktopSettingsSchema = z.object(fields)

/** The plugin's configuration: settings that follow the document, and window sizes fixed for one host generation. */
export const Config = defineConfig({
  mode: live(fields.mode),
  port: live(fields.port),
  logLevel: live(fields.logLevel),
  agentTeamEnabled: live(fields.agentTeamEnabled),
  automations: live(DesktopAutomationSettingsSchema, { ofHost: true }),
  width: z.int().min(800).default(1280),
  height: z.int().min(600).default(840),
  minWidth: z.int().min(640).default(900),
  minHeight: z.int().min(480).default(640),
})

export type DesktopShellConfig = ConfigOf<typeof Config>

/** What the interface's language setting means for native texts; nothing when the system decides. */
export function desktopLocalePreference(value: unknown): DesktopLocale | undefined {
  const preference = (value as { preference?: unknown } | undefined)?.preference
  return typeof preference === 'string' ? desktopLocaleFromLanguageTag(preference) : undefined
}

/**
 * Asks for a restart when a setting that only counts at the start has changed, once per event-loop turn. Whoever has
 * declined it is asked again after a further change of such a setting, and of no other.
 */
export function watchStartupSettings(
  ctx: Context,
  config: DesktopShellConfig,
  requestRestart: () => Promise<void>,
): () => void {
  const current = () => [config.port.get(), config.mode.get(), config.agentTeamEnabled.get()].join()
  const atStart = current()
  let askedFor: string | undefined
  let pending: NodeJS.Immediate | undefined
  const cancel = () => {
    clearImmediate(pending)
    pending = undefined
  }
  const off = ctx.on('settings/document-updated', (ns) => {
    if (ns !== DESKTOP_SETTINGS_NAMESPACE) return
    if (current() === askedFor) return cancel()
    askedFor = undefined
    if (current() === atStart) return cancel()
    pending ??= setImmediate(async () => {
      pending = undefined
      askedFor = current()
      try {
        await requestRestart()
      } catch (cause) {
        askedFor = undefined
        ctx.logger.error('kvr-plugin-desktop: failed to restart after startup setting change')
        ctx.logger.error(stackOf(cause))
      }
    })
  })
  return () => {
    off()
    cancel()
  }
}
