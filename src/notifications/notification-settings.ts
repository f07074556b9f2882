import type { ConfigOf } from '@kestrove-ai/ravlin'
import { defineConfig, live } from '@kestrove-ai/ravlin'
import { z } from 'zod'
import type { DesktopRuntime } from '../window/desktop-runtime.ts'

const on = z.boolean().default(true)

const fields = {
  /** Without it nothing below counts. */
  enabled: on,
  notifyOnTurnCompletion: on,
  notifyOnTurnFailure: on,
  notifyOnJobCompletion: on,
  notifyOnJobFailure: on,
  /** What has finished gets a card that can be answered, instead of a plain notice. */
  quickReplyOnTurnCompletion: on,
  notifyOnApprovalRequest: on,
  notifyOnQuestion: on,
}

export const DesktopNotificationSettingsSchema = z.object(fields)

export type DesktopNotificationSettings = z.infer<typeof DesktopNotificationSettingsSchema>

type Field = keyof typeof fields
const names = Object.keys(fields) as Field[]

export const Config = defineConfig(eachField((name) => live(fields[name])))

export function currentSettings(config: ConfigOf<typeof Config>): DesktopNotificationSettings {
  return eachField((name) => config[name].get())
}

/** For the notices of automations, which are no part of the plugin. */
const readers = new WeakMap<object, () => DesktopNotificationSettings>()

export function shareSettings(runtime: DesktopRuntime, read: () => DesktopNotificationSettings): () => void {
  readers.set(runtime, read)
  return () => {
    if (readers.get(runtime) === read) readers.delete(runtime)
  }
}

export function settingsOf(runtime: object): DesktopNotificationSettings {
  return readers.get(runtime)?.() ?? DesktopNotificationSettingsSchema.parse({})
}

function eachField<T>(of: (name: Field) => T): Record<Field, T> {
  return Object.fromEntries(names.map((name) => [name, of(name)])) as Record<Field, T>
}
