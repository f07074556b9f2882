/*
 * Defines which lifecycle events exist and checks an unknown value against that definition. Tables
 * of small checks describe the common members and the details; one routine applies either table,
 * and the event name selects which details are allowed. The result is a fresh object with its
 * members in table order, and the first member that does not fit throws an error that names it but
 * not its value.
 */
import { isRecord } from '../common/records.ts'
import type { DesktopStartupFailureReason, DesktopStartupStage } from './startup-contract.ts'
import { STARTUP_FAILURE_REASONS, STARTUP_STAGES } from './startup-contract.ts'

/** What can happen in a start, each with its details. */
const EVENTS = {
  'startup.run.started': ['appVersion', 'platform', 'arch'],
  'startup.run.completed': ['finalStage', 'rendererStatus'],
  'startup.run.failed': ['finalStage', 'failureReason'],
  'startup.stage.started': [],
  'startup.stage.completed': [],
  'startup.stage.failed': [],
  'renderer.boot.started': [],
  'renderer.boot.completed': ['rendererStatus'],
  'renderer.boot.failed': ['rendererStatus', 'failureReason', 'pluginCount', 'pluginIds'],
  'renderer.boot.timeout': ['rendererStatus', 'failureReason', 'pluginCount', 'pluginIds'],
} as const
const PLUGIN_ID = /^(?:@[a-z\d][a-z\d._-]{0,63}\/)?[a-z\d][a-z\d._-]{0,127}$/

type Check = (value: unknown) => boolean
/**
 * The patterns carry no global flag, so test keeps no position between calls and one pattern can
 * serve many values.
 */
const matches =
  (pattern: RegExp): Check =>
  (value) =>
    typeof value === 'string' && pattern.test(value)
const oneOf =
  (values: readonly unknown[]): Check =>
  (value) =>
    values.includes(value)
/**
 * From zero up to one day, both included. NaN fails as well, since each comparison with it is
 * false.
 */
const milliseconds: Check = (value) => typeof value === 'number' && value >= 0 && value <= 86_400_000
const identifier = matches(/^[A-Za-z\d][A-Za-z\d._:-]{0,127}$/)
const shortLine = matches(/^[^\0\r\n]{1,128}$/)
const stage = oneOf(STARTUP_STAGES)

/**
 * The order of the keys is the order of the members in the parsed event, and so in each written
 * line.
 */
const MEMBERS: Readonly<Record<keyof DesktopLifecycleEvent, Check>> = {
  schemaVersion: oneOf([1]),
  // The cast holds because shortLine has already refused whatever is not a string.
  timestamp: (value) => shortLine(value) && !Number.isNaN(Date.parse(value as string)),
  monotonicMs: milliseconds,
  durationMs: milliseconds,
  runId: identifier,
  operationId: identifier,
  eventName: oneOf(Object.keys(EVENTS)),
  stageId: stage,
  details: isRecord,
}
const DETAILS: Readonly<Record<keyof DesktopLifecycleEvent['details'], Check>> = {
  appVersion: shortLine,
  platform: shortLine,
  arch: shortLine,
  finalStage: stage,
  rendererStatus: oneOf(['healthy', 'failed', 'timeout']),
  failureReason: oneOf(STARTUP_FAILURE_REASONS),
  pluginCount: (value) => Number.isInteger(value) && (value as number) >= 0 && (value as number) <= 10_000,
  pluginIds: (value) => Array.isArray(value) && value.length <= 16 && value.every(matches(PLUGIN_ID)),
}
/**
 * These may be missing. A missing member outside this set still goes through its check, where
 * undefined fails.
 */
const NOT_ALWAYS_KNOWN = new Set(['durationMs', 'stageId', 'pluginCount', 'pluginIds'])

/** One thing that has happened in a start. */
export interface DesktopLifecycleEvent {
  schemaVersion: 1
  timestamp: string
  monotonicMs: number
  durationMs?: number
  runId: string
  operationId: string
  eventName: keyof typeof EVENTS
  stageId?: DesktopStartupStage
  details: {
    appVersion?: string
    platform?: string
    arch?: string
    finalStage?: DesktopStartupStage
    rendererStatus?: 'healthy' | 'failed' | 'timeout'
    failureReason?: DesktopStartupFailureReason
    pluginCount?: number
    pluginIds?: string[]
  }
}

/**
 * Reads one event of the evidence; its members come in a fixed order, and nothing else comes with them. By hand, as
 * each start waits for some twenty of them, for which a schema takes a hundredth of a second.
 */
export function parseDesktopLifecycleEvent(value: unknown): DesktopLifecycleEvent {
  const event = membersOf(value, MEMBERS) as unknown as DesktopLifecycleEvent
  const { eventName, stageId, details } = event
  // A stage id is required for the three stage events and refused for the others, so
  // "renderer.boot.started" with one is invalid.
  if (eventName.startsWith('startup.stage.') !== (stageId !== undefined)) throw invalid('stageId')
  const named: readonly string[] = EVENTS[eventName]
  // A detail that belongs to another event is an error here, while an unknown member of the event
  // itself is silently left out by membersOf.
  const other = Object.keys(details).find((name) => !named.includes(name))
  if (other !== undefined) throw invalid(other)
  // Filtering the table, not the details, keeps its order and makes the event's own details
  // compulsory: "startup.run.failed" without failureReason throws, while "renderer.boot.timeout"
  // may lack pluginCount.
  const checks = Object.entries(DETAILS).filter(([name]) => named.includes(name))
  return { ...event, details: membersOf(details, Object.fromEntries(checks)) }
}

function membersOf(value: unknown, checks: Readonly<Record<string, Check>>): Record<string, unknown> {
  if (!isRecord(value)) throw invalid('form')
  // An absent optional member is dropped here, so the result has no key for it instead of an
  // undefined value.
  const present = Object.entries(checks).filter(([name]) => value[name] !== undefined || !NOT_ALWAYS_KNOWN.has(name))
  for (const [name, isValid] of present) if (!isValid(value[name])) throw invalid(name)
  return Object.fromEntries(present.map(([name]) => [name, value[name]]))
}

function invalid(member: string): Error {
  return new Error(`the ${member} of a lifecycle event is invalid`)
}

/**
 * Lets a caller sort out ids beforehand, since a single bad one in pluginIds makes the whole event
 * invalid.
 */
export function isPluginId(text: string): boolean {
  return PLUGIN_ID.test(text)
}
