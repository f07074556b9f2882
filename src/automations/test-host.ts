import { onTestFinished, vi } from 'vitest'
import { testFolder } from '../common/test-folder.ts'
import type { DesktopAutomationSettings } from './schedule.ts'
import { DesktopAutomationSettingsSchema } from './schedule.ts'
import type { ScriptedModel, StoredAutomations } from './scripted-host.ts'
import { startScriptedHost } from './scripted-host.ts'

export { MODEL, testDraft } from './scripted-host.ts'

/** What outlives a host. */
export interface TestHome {
  folder: string
  automations: DesktopAutomationSettings
  /** Why nothing can be written at the moment. */
  failure?: Error
}

export function testHome(): TestHome {
  const folder = testFolder()
  vi.stubEnv('KVR_HOME', folder)
  onTestFinished(() => void vi.unstubAllEnvs())
  return { folder, automations: DesktopAutomationSettingsSchema.parse(undefined) }
}

/** A host that does its tasks until the test ends. */
export async function startTestHost(home: TestHome, model: ScriptedModel = async () => 'Done.') {
  // What other hosts write is known to this one once it writes itself.
  let known = home.automations
  const settings = {
    get: () => known,
    async update(_ns: string, change: (stored: StoredAutomations) => StoredAutomations) {
      if (home.failure) throw home.failure
      home.automations = change(home).automations
      known = home.automations
    },
  }
  const host = await startScriptedHost(home.folder, settings, model)
  onTestFinished(() => host.ctx.fiber.dispose())
  host.automations.startScheduling()
  return host
}
