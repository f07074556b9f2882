import type { Bot } from './bots-file.ts'
import type { Publication } from './templates.ts'

/** What this package reads of a task of the desktop. */
export interface BotTask {
  title: string
  instruction: string
  target: { mode: string; targetId?: string }
  schedule: {
    kind: string
    interval: number
    customUnit?: string
    /** 1 is Monday. */
    weekdays: number[]
    dayOfMonth: number
    time: string
  }
}

/** Everything of a bot that others could get. */
export function publicationOf({ instructions, memories }: Bot, tasks: readonly BotTask[]): Publication {
  return {
    instructions,
    memories,
    tasks: tasks.map(({ title, instruction, schedule }) => ({
      name: title,
      schedule: scheduleWords(schedule),
      action: instruction,
    })),
  }
}

/** The same as the market takes it. */
export function contentOf({ capabilities = [] }: Bot, { instructions, memories, tasks }: Publication) {
  return {
    rolePosition: instructions,
    memories: memories.map((content) => ({ content })),
    skills: capabilities.map((capabilityId) => ({ capabilityId })),
    routines: tasks.map(({ name, schedule, action }) => ({
      routineName: name,
      scheduleDesc: schedule,
      actionDesc: action,
    })),
  }
}

/** In the market's own language, of which a desktop makes times again. */
function scheduleWords({ kind, interval, customUnit, weekdays, dayOfMonth, time }: BotTask['schedule']): string {
  const days = weekdays.map((day) => '一二三四五六日'[day - 1]).join('、')
  if (kind === 'hourly') return `每 ${interval} 小时`
  if (kind === 'daily') return `每天 ${time}`
  if (kind === 'weekdays') return `每个工作日 ${time}`
  if (kind === 'weekly') return `每周${days} ${time}`
  if (customUnit === 'weeks') return `每 ${interval} 周的周${days} ${time}`
  return customUnit === 'months' ? `每 ${interval} 个月的 ${dayOfMonth} 日 ${time}` : `每 ${interval} 天 ${time}`
}
