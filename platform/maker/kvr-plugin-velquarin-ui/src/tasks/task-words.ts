import type { Translate } from '@kestrove-ai/kvr-client'
import { language } from '../pages/language.ts'
import type { TaskSchedule } from './tasks-api.ts'
import type { Texts } from './texts.ts'

/** What is needed to say when something runs. */
export type ScheduleTexts = Pick<Texts, 'hourly' | 'daily' | 'weekdays' | 'weekly' | 'monthly' | 'every' | 'day'>

/** When a task runs, such as "Every 2 weeks · Mon, Wed · 09:00". */
export function scheduleWords(t: Translate<ScheduleTexts>, schedule: TaskSchedule): string {
  const { kind, customUnit, dayOfMonth, time } = schedule
  const isHourly = kind === 'hourly'
  const hasWeekdays = kind === 'weekly' || customUnit === 'weeks'
  return [
    rhythmWords(t, schedule),
    hasWeekdays && weekdayList(schedule.weekdays),
    customUnit === 'months' && t('day', { n: dayOfMonth }),
    isHourly ? time.slice(-3) : time,
    foreignTimezone(schedule),
  ]
    .filter(Boolean)
    .join(' · ')
}

export function momentWords(instant: string): string {
  return new Intl.DateTimeFormat(language(), {
    weekday: 'short',
    day: 'numeric',
    month: 'short',
    hour: '2-digit',
    minute: '2-digit',
    // As the schedule beside it.
    hourCycle: 'h23',
  }).format(new Date(instant))
}

/** 1 is Monday. */
export function weekdayName(day: number, weekday: 'short' | 'long' = 'short'): string {
  // The year 2024 began on a Monday.
  return new Intl.DateTimeFormat(language(), { weekday, timeZone: 'UTC' }).format(Date.UTC(2024, 0, day))
}

function weekdayList(days: readonly number[]): string {
  return new Intl.ListFormat(language()).format(days.map((day) => weekdayName(day)))
}

export function ownTimezone(): string {
  return new Intl.DateTimeFormat().resolvedOptions().timeZone
}

/** The zone of the clock that a schedule goes by, where that is not the user's. */
export function foreignTimezone({ timezone }: TaskSchedule): string | undefined {
  return timezone === ownTimezone() ? undefined : timezone
}

const DAILY = { days: 'daily', weeks: 'weekly', months: 'monthly' }

function rhythmWords(t: Translate<ScheduleTexts>, { kind, customUnit, interval }: TaskSchedule): string {
  if (kind !== 'hourly' && kind !== 'custom') return t(kind)
  const units = kind === 'hourly' ? 'hours' : (customUnit ?? 'days')
  if (interval === 1) return t(units === 'hours' ? 'hourly' : DAILY[units])
  const unit = units.slice(0, -1)
  return t('every', {
    span: new Intl.NumberFormat(language(), { style: 'unit', unit, unitDisplay: 'long' }).format(interval),
  })
}
