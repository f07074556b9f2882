/*
 * Turns what the market says of one bot into a `BotTemplate`, with no request and no change to its
 * input. The caller passes the official skills and packages; what the market itself says in words
 * wins over theirs unless it is empty. Routines part ways by their schedule text: what the pattern
 * can read becomes a planned routine, and the rest is kept as notes. The pattern is also exported
 * through `marketRoutineSchedule`, so texts can be tried without a bot.
 */
import type { BotMarketDetail } from './answers.ts'
import { marketIcon } from './avatar.ts'
import type { BotTemplate, OfficialSkill, TemplatePackage, TemplateRoutine } from './template.ts'

/** A bot of the market in the form of a template. `ownerKey` is the account that has asked for it. */
export function createMarketTemplate(
  detail: BotMarketDetail,
  ownerKey: string,
  officialSkills: readonly OfficialSkill[],
  officialPackages: readonly TemplatePackage[],
): BotTemplate {
  const { id, name, intro, description, role, memories } = detail
  const { iconShape, iconColor } = marketIcon(detail)
  return {
    id,
    version: 1,
    marketOwner: ownerKey,
    name,
    jobTitle: '',
    intro,
    description: intro || description,
    avatar: { shape: iconShape },
    color: iconColor,
    teamPermissions: { createBot: detail.allowCreateBot, createGroup: detail.allowGroupChat },
    instructions: role?.position || description || intro,
    memories: [...memories],
    skills: skillsOf(detail, officialSkills),
    ...routinesOf(detail),
    requiredPackages: packagesOf(detail, officialPackages),
    integrations: [],
  }
}

function skillsOf({ skills }: BotMarketDetail, official: readonly OfficialSkill[]): OfficialSkill[] {
  // An id that isn't official still gives a skill: its `capabilityId` then serves as `skillName`
  // too. Names fall back with `||` because the market may send empty strings.
  return unique(skills, 'capabilityId').map(({ capabilityId, name, description }) => {
    const known = official.find((skill) => skill.capabilityId === capabilityId)
    return {
      capabilityId,
      skillName: known?.skillName ?? capabilityId,
      name: name || known?.name || '官方技能',
      description: description || known?.description || '',
    }
  })
}

function packagesOf({ skillPackages }: BotMarketDetail, official: readonly TemplatePackage[]): TemplatePackage[] {
  const wanted = skillPackages.map(({ capabilityId, name, description }): TemplatePackage => {
    // A match by `capabilityId` goes before one by `packageId`, even if the latter stands earlier
    // in the list.
    const known =
      official.find((one) => one.capabilityId === capabilityId) ??
      official.find((one) => one.packageId === capabilityId)
    if (!known) {
      return { packageId: capabilityId, capabilityId, name: name || '官方技能包', description, unresolved: true }
    }
    return {
      ...known,
      capabilityId: known.capabilityId ?? capabilityId,
      name: name || known.name,
      description: description || known.description,
    }
  })
  // Comes after the lookup, since two different capability ids can lead to the same official
  // package.
  return unique(wanted, 'packageId')
}

/** What no schedule can be made of is left as words. */
function routinesOf({ routines }: BotMarketDetail): Required<Pick<BotTemplate, 'routines' | 'routineNotes'>> {
  const planned: TemplateRoutine[] = []
  const notes: BotMarketDetail['routines'] = []
  // The index counts unreadable routines as well: if the first of two becomes a note, the second
  // is still `market-routine-1`. The key goes into the task's id.
  for (const [index, routine] of routines.entries()) {
    const { name, schedule, action } = routine
    const cadence = marketRoutineSchedule(schedule)
    // As long as a task's title and instruction may be.
    if (!cadence || !name || name.length > 80 || !action || action.length > 1500) notes.push(routine)
    else planned.push({ key: `market-routine-${index}`, name, description: action, content: action, ...cadence })
  }
  return { routines: planned, routineNotes: notes }
}

export type MarketRoutineCadence = Pick<TemplateRoutine, 'weekday' | 'time' | 'workdays' | 'daily'>

const SCHEDULE =
  /^(?:(?<workdays>每个工作日|每工作日|工作日)|(?<daily>每天|每日)|每周(?<weekday>[一二三四五六日天]))\s*(?<hour>[01]?\d|2[0-3]):(?<minute>[0-5]\d)$/

/** Understands texts such as "每个工作日 9:30" and "每周一 10:00". */
export function marketRoutineSchedule(text: string): MarketRoutineCadence | undefined {
  const found = SCHEDULE.exec(text.trim())?.groups
  if (!found) return undefined
  const time = `${found.hour!.padStart(2, '0')}:${found.minute}`
  // `weekday` must be a number, but the flag beside it decides, so the 1 means nothing here.
  if (found.workdays) return { weekday: 1, time, workdays: true }
  if (found.daily) return { weekday: 1, time, daily: true }
  // Both words for Sunday become 日, at index 6, so 7; 一 is at index 0, so 1.
  return { weekday: '一二三四五六日'.indexOf(found.weekday!.replace('天', '日')) + 1, time }
}

/** The last of those with the same key, at the place of the first. */
function unique<Item, Key extends keyof Item>(items: readonly Item[], key: Key): Item[] {
  return [...new Map(items.map((item) => [item[key], item])).values()]
}
