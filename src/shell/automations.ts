import path from 'node:path'
import type {} from '@kestrove-ai/kvr-app-boot'
import { resolveKvrHome } from '@kestrove-ai/kvr-home-paths'
import type { Context, Live } from '@kestrove-ai/ravlin'
import { DesktopAutomationService } from '../automations/automations.ts'
import { createBotMarketApi } from '../automations/bot-market/api.ts'
import { createBotTemplateMarket } from '../automations/bot-market/templates.ts'
import { installAutomationGate } from '../automations/gate-runtime.ts'
import type { DesktopAutomationSettings } from '../automations/schedule.ts'
import { createAutomationTargets, registerDesktopAutomations } from '../automations/service.ts'
import type { FindUnfinished } from '../window/unfinished-work.ts'

/** Recurring tasks for the page, for agents and for other plugins. */
export function offerAutomations(ctx: Context, setting: Live<DesktopAutomationSettings>): DesktopAutomationService {
  const folder = ctx.get('profileContext')?.dir ?? resolveKvrHome()
  const gate = installAutomationGate(ctx, path.join(folder, 'automation-execution-approval.json'))
  const historyFile = path.join(folder, 'automation-history.sqlite')
  const automations = new DesktopAutomationService(ctx, setting, historyFile, gate)
  const targets = createAutomationTargets(() => automations.list())
  ctx.provide('desktopAutomationTargets', targets)
  const market = createBotMarketApi(() => ctx.get('velquarinProvider'))
  ctx.provide('desktopBotTemplateMarket', createBotTemplateMarket(automations, market))
  ctx.effect(() => {
    // The window does not wait for the tasks' history, and comes also where that can't be opened.
    const offered = offerToPlugins(ctx, automations).catch((error) => {
      ctx.logger.error('recurring tasks are not offered to plugins:', error)
    })
    return async () => (await offered)?.()
  }, 'kvr-plugin-desktop: automation service')
  ctx.effect(() => {
    automations.startScheduling()
    return () => automations.close()
  }, 'kvr-plugin-desktop: automation queue')
  ctx.effect(() => ctx.get('desktopRuntime')?.registerUnfinishedWork(findRunning(automations)), 'running tasks')
  return automations
}

/** All that ends a run. A sign-out does, as tasks run for whoever is signed in. */
function findRunning(automations: DesktopAutomationService): FindUnfinished {
  return (_by, locale) =>
    automations
      .running()
      .map(({ title }) => (locale === 'zh' ? `任务“${title}”正在运行。` : `The task “${title}” is running.`))
}

/** Only once it works: a plugin that finds the service counts on it. */
async function offerToPlugins(ctx: Context, automations: DesktopAutomationService): Promise<() => Promise<void>> {
  const list = () => automations.remoteList()
  await automations.ready
  return registerDesktopAutomations(ctx, {
    list,
    async preview(draft) {
      await list()
      return automations.preview(draft)
    },
    create: (draft) => automations.create(draft),
    update: (id, draft, revision) => automations.update(id, draft, revision),
    setEnabled: (id, enabled, revision) => automations.update(id, { enabled }, revision),
    run: (id) => automations.runNow(id),
    async archive(id) {
      await list()
      await automations.archive(id, true)
    },
  })
}
