import { z } from 'zod'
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
const NOT_ALWAYS_KNOWN = new Set(['pluginCount', 'pluginIds'])
const PLUGIN_ID = /^(?:@[a-z\d][a-z\d._-]{0,63}\/)?[a-z\d][a-z\d._-]{0,127}$/

const milliseconds = z.number().min(0).max(86_400_000)
const identifier = z.string().regex(/^[A-Za-z\d][A-Za-z\d._:-]{0,127}$/)
const shortLine = z.string().regex(/^[^\0\r\n]{1,128}$/)
const stage = z.enum(STARTUP_STAGES)

// One schema for all: making one for each event would hold up every start.
const Event = z
  .object({
    schemaVersion: z.literal(1),
    timestamp: shortLine.refine((text) => !Number.isNaN(Date.parse(text))),
    monotonicMs: milliseconds,
    durationMs: milliseconds.optional(),
    runId: identifier,
    operationId: identifier,
    eventName: z.enum(Object.keys(EVENTS) as (keyof typeof EVENTS)[]),
    stageId: stage.optional(),
    details: z
      .strictObject({
        appVersion: shortLine,
        platform: shortLine,
        arch: shortLine,
        finalStage: stage,
        rendererStatus: z.enum(['healthy', 'failed', 'timeout']),
        failureReason: z.enum(STARTUP_FAILURE_REASONS),
        pluginCount: z.int().min(0).max(10_000),
        pluginIds: z.array(z.string().regex(PLUGIN_ID)).max(16),
      })
      .partial(),
  })
  .refine(({ eventName, stageId }) => eventName.startsWith('startup.stage.') === (stageId !== undefined))
  .refine(({ eventName, details }) => {
    const named: readonly string[] = EVENTS[eventName]
    const needed = named.filter((name) => !NOT_ALWAYS_KNOWN.has(name))
    return Object.keys(details).every((name) => named.includes(name)) && needed.every((name) => name in details)
  })

/** One thing that has happened in a start. */
export type DesktopLifecycleEvent = z.infer<typeof Event>

/** Reads one event of the evidence; its members come in a fixed order, and nothing else comes with them. */
export function parseDesktopLifecycleEvent(value: unknown): DesktopLifecycleEvent {
  // There are few events in a start: compiling a parser takes longer than it saves.
  return Event.parse(value, { jitless: true })
}

export function isPluginId(text: string): boolean {
  return PLUGIN_ID.test(text)
}
