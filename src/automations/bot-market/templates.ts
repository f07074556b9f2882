/*
 * Finds templates, has bots prepared from them and turns their routines into tasks. Built-in
 * templates are looked up by exact id and version, while market bots are first converted by
 * `prepareRemote` and then given to `importRemote`. Both imports run the caller's `prepare` in the
 * async context that was captured when this module was loaded. Seeding needs no record of its own,
 * because each task's id is derived from the bot, the template and the routine.
 */
import { AsyncLocalStorage } from 'node:async_hooks'
import { hash } from 'node:crypto'
import type { DesktopAutomationService } from '../automations.ts'
import type { AutomationSchedule } from '../schedule.ts'
import { now } from '../schedule.ts'
import type { BotMarketDetail } from './answers.ts'
import type { BotMarketApi } from './api.ts'
import { history, templates } from './catalog.ts'
import { createMarketTemplate } from './published-bot.ts'
import type { BotTemplate, OfficialSkill, TemplatePackage, TemplateRoutine } from './template.ts'

export type { BotMarketDetail } from './answers.ts'

/**
 * Tells the type checker of the service; nothing is registered at run time by this.
 */
declare module '@kestrove-ai/ravlin' {
  interface Services {
    desktopBotTemplateMarket: BotTemplateMarket
  }
}

/** The service `desktopBotTemplateMarket`: what the plugin of the bots makes bots of. */
type BotTemplateMarket = ReturnType<typeof createBotTemplateMarket>

type Version = Pick<BotTemplate, 'id' | 'version'>

/** Runs work apart from whoever asks for it: bots and tasks outlive the call, and so must not belong to it. */
const detached = AsyncLocalStorage.snapshot()

export function createBotTemplateMarket(
  automations: Pick<DesktopAutomationService, 'create' | 'archiveTemplateRoutines'>,
  remote: BotMarketApi,
) {
  function find(id: string, version: number): BotTemplate | undefined {
    // Both id and version have to match. An unknown version gives undefined, never the newest one
    // instead.
    return [...templates, ...history].find((template) => isVersion(template, { id, version }))
  }

  function get(id: string, version: number): BotTemplate {
    const template = find(id, version)
    if (!template) throw new Error('模板不存在或版本已变更，请重新打开模板市场。')
    return template
  }

  return {
    remote,
    find,
    get,

    /** The current templates, and the old ones of bots that are there already. */
    list(imported: readonly Version[] = []): BotTemplate[] {
      // Filtering the history, rather than mapping the imported versions, lists an old template
      // once even if several bots have it, and skips versions that nobody knows.
      return [...templates, ...history.filter((template) => imported.some((one) => isVersion(template, one)))]
    },

    async import<Result>(
      id: string,
      version: number,
      prepare: (template: BotTemplate) => Result,
    ): Promise<Awaited<Result>> {
      // Runs before `prepare`, so an unknown version rejects with nothing made.
      const template = get(id, version)
      return await detached(() => prepare(template))
    },

    prepareRemote(
      detail: BotMarketDetail,
      ownerKey: string,
      skills: readonly OfficialSkill[],
      packages: readonly TemplatePackage[] = [],
    ): BotTemplate {
      return createMarketTemplate(detail, ownerKey, skills, packages)
    },

    async importRemote<Result>(
      template: BotTemplate,
      prepare: (template: BotTemplate) => Result,
    ): Promise<Awaited<Result>> {
      // The template comes from the caller because market bots are not in the lists that `get`
      // searches.
      return await detached(() => prepare(template))
    },

    /** Makes a task of each routine, once and for all: a second call makes only what is missing. */
    async seedRoutines(template: BotTemplate, bot: { id: string; name: string }, tableUrl?: string): Promise<void> {
      const { timeZone: timezone } = new Intl.DateTimeFormat().resolvedOptions()
      // One after the other: if a task fails, those before it stay and those after it are not
      // tried. Calling again with the same template and bot goes on from there, as the ids are the
      // same.
      for (const routine of template.routines) {
        const { name: title, description, content } = routine
        // Content of nothing but spaces counts as missing, and the description becomes the
        // instruction.
        const steps = content?.trim() || description
        const draft = {
          title,
          description,
          instruction: tableUrl ? `${steps}\n${tableUrl}` : steps,
          target: {
            mode: 'plugin',
            provider: 'vlq-qz-bot',
            targetId: bot.id,
            targetTitle: bot.name,
            workspacePath: '/',
          },
          schedule: scheduleOf(routine, timezone),
          enabled: true,
          notification: 'important',
          creationMode: 'manual',
        }
        await automations.create(draft, { templateTaskId: taskIdOf(template, bot.id, routine) })
      }
    },

    archiveRoutines(botId: string): Promise<void> {
      return detached(() => automations.archiveTemplateRoutines(botId))
    },
  }
}

function isVersion({ id, version }: Version, other: Version): boolean {
  return id === other.id && version === other.version
}

function scheduleOf({ daily, workdays, weekday, time }: TemplateRoutine, timezone: string): AutomationSchedule {
  const always = { interval: 1, dayOfMonth: 1, time, timezone, anchorAt: now() }
  // The order matters: `daily` wins over `workdays`, and both over `weekday`, which market
  // routines set to 1 even where it doesn't count.
  if (daily) return { kind: 'daily', weekdays: [1, 2, 3, 4, 5, 6, 7], ...always }
  if (workdays) return { kind: 'weekdays', weekdays: [1, 2, 3, 4, 5], ...always }
  return { kind: 'weekly', weekdays: [weekday], ...always }
}

/** Always the same for a routine of a bot, so that it is never made twice. */
function taskIdOf({ id, version }: BotTemplate, botId: string, { key, name }: TemplateRoutine): string {
  // JSON keeps the parts apart, so `ab` and `c` can't give the same text as `a` and `bc`. A new
  // template version gives new ids, and so does a new name where there is no key.
  const parts = JSON.stringify([botId, id, version, key ?? name])
  return `auto_template_${hash('sha256', parts)}`
}
