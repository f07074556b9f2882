import { z } from 'zod'
import { DESKTOP_SETTINGS_NAMESPACE } from '../common/desktop-shell-contract.ts'
import { isRecord } from '../common/records.ts'

/** The settings in which the tasks are kept; they belong to the desktop's shell. */
export const DESKTOP_AUTOMATIONS_SETTINGS_NAMESPACE = DESKTOP_SETTINGS_NAMESPACE

/** `runs` is where runs were kept before they had a database. */
export const DesktopAutomationSettingsSchema = z
  .object({ definitions: z.array(z.unknown()).default([]), runs: z.array(z.unknown()).default([]) })
  .prefault({})

export type DesktopAutomationSettings = z.infer<typeof DesktopAutomationSettingsSchema>

/** What a caller says of a task. */
export interface AutomationDraft {
  title: string
  description?: string
  /** What the agent is told at every run. */
  instruction: string
  target: AutomationTarget
  schedule: AutomationSchedule
  notification: 'all' | 'important' | 'fail' | 'none'
  /** A task that is off can still be run by hand. */
  enabled: boolean
  creationMode: 'manual' | 'session'
}

/** A recurring task. Instants are ISO texts in UTC. */
export interface AutomationDefinition extends AutomationDraft {
  id: string
  /** Rises with every change and every claim of a run; a caller names the one that he has seen. */
  revision: number
  nextRunAt: string | null
  createdAt: string
  updatedAt: string
  /** Deleted for the user: it is listed nowhere and never runs. */
  archivedAt: string | null
}

export type AutomationTarget =
  | { mode: 'new_chat'; workspacePath: string; model?: AutomationModel }
  | { mode: 'current_chat'; workspacePath: string; sessionId: string; sessionTitle: string }
  /** An agent that a plugin finds when the task runs. */
  | { mode: 'plugin'; workspacePath: string; provider: string; targetId: string; targetTitle: string }

export interface AutomationModel {
  provider: string
  model: string
  reasoningEffort?: string
}

export interface AutomationSchedule {
  kind: 'hourly' | 'daily' | 'weekdays' | 'weekly' | 'custom'
  /** Hours for "hourly", units for "custom". */
  interval: number
  customUnit?: 'days' | 'weeks' | 'months'
  /** 1 is Monday. */
  weekdays: number[]
  dayOfMonth: number
  /** "HH:mm"; "hourly" takes only the minute. */
  time: string
  /** Without one the schedule follows the machine. */
  timezone: string
  /** From when on it counts. */
  anchorAt: string
}

const HOUR_MS = 3_600_000
const DAY_MS = 24 * HOUR_MS
/** About ten years. */
const MOST_DAYS = 3660

const DRAFT_FIELDS = ['title', 'instruction', 'target', 'schedule', 'notification', 'enabled', 'creationMode']

/** Callers see the message of the first rule that is broken, agents among them. */
export function assertInput(value: unknown): asserts value is AutomationDraft {
  check(isRecord(value), 'invalid automation payload')
  assertComplete(value)
  const { title, description, instruction, target, schedule, notification, enabled, creationMode } = value
  check(hasLength(title, 80), 'title or instruction is invalid')
  check(description === undefined || typeof description === 'string', 'task description must be text')
  check(hasLength(instruction, 1500), 'title or instruction is invalid')
  check(typeof enabled === 'boolean', 'enabled is invalid')
  check(isOneOf(creationMode, ['manual', 'session']), 'creation mode is invalid')
  check(isOneOf(notification, ['all', 'important', 'fail', 'none']), 'notification is invalid')
  check(isRecord(target), 'target or schedule is invalid')
  assertTarget(target)
  check(isRecord(schedule), 'target or schedule is invalid')
  assertSchedule(schedule)
}

/** The form in which drafts are stored and compared. */
export function normalizeInput(draft: AutomationDraft): AutomationDraft {
  const weekdays = [...new Set(draft.schedule.weekdays)].sort((one, other) => one - other)
  return {
    ...draft,
    title: draft.title.trim(),
    instruction: draft.instruction.trim(),
    schedule: { ...draft.schedule, weekdays },
  }
}

/** The first time of the schedule after an instant. */
export function nextRunAt(schedule: AutomationSchedule, after = Date.now()): string {
  const { kind, time, timezone, anchorAt } = schedule
  check(Number.isFinite(after), 'schedule after is invalid')
  check(validAnchor(anchorAt), 'schedule anchor is invalid')
  check(validZone(timezone), 'schedule timezone is invalid')
  const anchor = Date.parse(anchorAt)
  const anchorParts = partsAt(anchor, timezone)
  const [hour, minute] = time.split(':').map(Number)
  if (kind === 'hourly') {
    check(isWithin(minute, 0, 59), 'schedule time is invalid')
    const interval = schedule.interval * HOUR_MS
    const candidate = zonedTimestamp({ ...anchorParts, minute }, timezone)
    const first = candidate > anchor ? candidate : candidate + interval
    const passed = first > after ? 0 : Math.floor((after - first) / interval) + 1
    return instant(first + passed * interval)
  }
  check(hour !== undefined && minute !== undefined, 'schedule time is invalid')
  // Days are counted between midnights of UTC, which no change of a clock moves.
  const anchorDay = midnightOf(anchorParts)
  const start = midnightOf(partsAt(after, timezone))
  for (let day = start; day < start + MOST_DAYS * DAY_MS; day += DAY_MS) {
    if (!isPlanned(schedule, day, anchorDay)) continue
    const candidate = zonedTimestamp({ ...dateOf(day), hour, minute }, timezone)
    if (candidate > after && candidate >= anchor) return instant(candidate)
  }
  throw new Error('could not calculate next run')
}

interface WallClock {
  year: number
  month: number
  day: number
  hour: number
  minute: number
  second: number
}

/** What the clocks of a zone show at an instant. */
export function partsAt(at: number, timezone: string | undefined): WallClock {
  const parts = formatterOf(timezone).formatToParts(at)
  return Object.fromEntries(parts.map(({ type, value }) => [type, Number(value)])) as unknown as WallClock
}

/**
 * When the clocks of a zone show this time. Where they never do, since they are put forward, it is a moment beside the
 * gap; where they do so twice, one of the two.
 */
export function zonedTimestamp(parts: Omit<WallClock, 'second'>, timezone: string | undefined): number {
  const wanted = asUtc({ ...parts, second: 0 })
  let guess = wanted
  for (let pass = 0; pass < 4; pass += 1) {
    const move = wanted - asUtc(partsAt(guess, timezone))
    if (!move) break
    guess += move
  }
  return guess
}

export function validTime(value: unknown): value is string {
  return typeof value === 'string' && /^([01]\d|2[0-3]):[0-5]\d$/.test(value)
}

export function validZone(value: unknown): value is string | undefined {
  try {
    formatterOf(value as string | undefined)
    return true
  } catch {
    return false
  }
}

export function validAnchor(value: unknown): value is string {
  const isInstant = typeof value === 'string' && /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d{1,3})?Z$/.test(value)
  return isInstant && Number.isFinite(Date.parse(value))
}

export function now(): string {
  return instant(Date.now())
}

function assertComplete(value: Record<string, unknown>): void {
  const missing = DRAFT_FIELDS.filter((key) => !Object.hasOwn(value, key))
  if (!missing.length) return
  // Agents know reminders of other programs, and write their words.
  const isForeign = 'prompt' in value || (isRecord(value.schedule) && 'type' in value.schedule)
  const hint = isForeign
    ? ' Use instruction instead of prompt and schedule.kind instead of schedule.type; one-time reminders are not supported by this recurring-task tool.'
    : ''
  throw new Error(`automation draft is incomplete; include all fields: ${missing.join(', ')}.${hint}`)
}

function assertTarget(target: Record<string, unknown>): void {
  const { mode, model } = target
  check(isOneOf(mode, ['new_chat', 'current_chat', 'plugin']), 'target mode is invalid')
  check(hasLength(target.workspacePath), 'target workspace is invalid')
  if (mode === 'current_chat') {
    check(hasLength(target.sessionId) && typeof target.sessionTitle === 'string', 'target session is invalid')
  } else if (mode === 'plugin') {
    const isNamed = hasLength(target.provider) && hasLength(target.targetId) && typeof target.targetTitle === 'string'
    check(isNamed, 'plugin target is invalid')
  } else if (model !== undefined) {
    check(isRecord(model) && hasLength(model.provider) && hasLength(model.model), 'target model is invalid')
  }
}

function assertSchedule(schedule: Record<string, unknown>): void {
  const { kind, customUnit, weekdays } = schedule
  check(isOneOf(kind, ['hourly', 'daily', 'weekdays', 'weekly', 'custom']), 'schedule kind is invalid')
  check(validTime(schedule.time), 'schedule time is invalid')
  check(validZone(schedule.timezone), 'schedule timezone is invalid')
  check(validAnchor(schedule.anchorAt), 'schedule anchor is invalid')
  check(isWithin(schedule.interval, 1, 168), 'schedule interval is invalid')
  check(Array.isArray(weekdays) && weekdays.every((day) => isWithin(day, 1, 7)), 'schedule weekdays are invalid')
  const needsWeekdays = kind === 'weekly' || (kind === 'custom' && customUnit === 'weeks')
  check(!needsWeekdays || weekdays.length, 'schedule weekdays are required')
  check(isWithin(schedule.dayOfMonth, 1, 31), 'schedule day is invalid')
  if (kind === 'custom') check(isOneOf(customUnit, ['days', 'weeks', 'months']), 'custom schedule unit is required')
  else check(customUnit === undefined, 'custom schedule unit is invalid')
}

/** Whether the schedule has a time on this day. */
function isPlanned({ kind, customUnit, interval, ...on }: AutomationSchedule, day: number, anchorDay: number): boolean {
  const weekday = new Date(day).getUTCDay() || 7
  if (kind === 'daily') return true
  if (kind === 'weekdays') return weekday <= 5
  if (kind === 'weekly') return on.weekdays.includes(weekday)
  const days = (day - anchorDay) / DAY_MS
  if (customUnit === 'days') return days >= 0 && days % interval === 0
  if (customUnit === 'weeks') return days >= 0 && Math.floor(days / 7) % interval === 0 && on.weekdays.includes(weekday)
  const [date, first] = [dateOf(day), dateOf(anchorDay)]
  const months = (date.year - first.year) * 12 + date.month - first.month
  return date.day === on.dayOfMonth && months >= 0 && months % interval === 0
}

function check(holds: unknown, message: string): asserts holds {
  if (!holds) throw new Error(message)
}

function hasLength(value: unknown, most = Number.POSITIVE_INFINITY): value is string {
  if (typeof value !== 'string') return false
  const { length } = value.trim()
  return length >= 1 && length <= most
}

function isOneOf(value: unknown, allowed: readonly string[]): boolean {
  return allowed.includes(value as string)
}

function isWithin(value: unknown, least: number, most: number): value is number {
  return Number.isInteger(value) && (value as number) >= least && (value as number) <= most
}

const formatters = new Map<string, Intl.DateTimeFormat>()

/** Making one takes longer than all of its work. */
function formatterOf(timeZone = new Intl.DateTimeFormat().resolvedOptions().timeZone): Intl.DateTimeFormat {
  const known = formatters.get(timeZone)
  if (known) return known
  const formatter = new Intl.DateTimeFormat('en-u-ca-gregory-nu-latn', {
    timeZone,
    hourCycle: 'h23',
    year: 'numeric',
    month: 'numeric',
    day: 'numeric',
    hour: 'numeric',
    minute: 'numeric',
    second: 'numeric',
  })
  formatters.set(timeZone, formatter)
  return formatter
}

function asUtc({ year, month, day, hour, minute, second }: WallClock): number {
  return Date.UTC(year, month - 1, day, hour, minute, second)
}

function midnightOf({ year, month, day }: Pick<WallClock, 'year' | 'month' | 'day'>): number {
  return Date.UTC(year, month - 1, day)
}

function dateOf(day: number): Pick<WallClock, 'year' | 'month' | 'day'> {
  const date = new Date(day)
  return { year: date.getUTCFullYear(), month: date.getUTCMonth() + 1, day: date.getUTCDate() }
}

function instant(at: number): string {
  return new Date(at).toISOString()
}
