import { z } from 'zod'
import { STARTUP_FAILURE_REASONS, STARTUP_STAGES } from '../launch/startup-contract.ts'

const DAY_MS = 86_400_000
const PLUGIN_ID = /^(?:@[a-z\d][a-z\d._-]{0,63}\/)?[a-z\d][a-z\d._-]{0,127}$/

const milliseconds = z.number().min(0).max(DAY_MS)
const identifier = z.string().regex(/^[A-Za-z\d][A-Za-z\d._:-]{0,127}$/)
const line = z
  .string()
  .min(1)
  .regex(/^[^\0\r\n]+$/)
const stage = z.enum(STARTUP_STAGES)
const rendererStatus = z.enum(['healthy', 'failed', 'timeout'])
const failureReason = z.enum(STARTUP_FAILURE_REASONS)
const shortLine = line.max(128)
const failedRenderer = {
  rendererStatus,
  failureReason,
  pluginCount: z.int().min(0).max(10_000).optional(),
  pluginIds: z.array(z.string().regex(PLUGIN_ID)).max(16).optional(),
}

const EVENTS = z.discriminatedUnion('eventName', [
  event('startup.run.started', { appVersion: shortLine, platform: shortLine, arch: shortLine }),
  event('startup.run.completed', { finalStage: stage, rendererStatus }),
  event('startup.run.failed', { finalStage: stage, failureReason }),
  event('startup.stage.started', {}, stage),
  event('startup.stage.completed', {}, stage),
  event('startup.stage.failed', {}, stage),
  event('renderer.boot.started', {}),
  event('renderer.boot.completed', { rendererStatus }),
  event('renderer.boot.failed', failedRenderer),
  event('renderer.boot.timeout', failedRenderer),
])

/** One thing that has happened in a start. */
export type DesktopLifecycleEvent = z.infer<typeof EVENTS>

/** Reads one event of the evidence; its members come in a fixed order, and nothing else comes with them. */
export function parseDesktopLifecycleEvent(value: unknown): DesktopLifecycleEvent {
  // A start has few events of each kind: compiling a parser for every kind takes longer than it saves.
  return EVENTS.parse(value, { jitless: true })
}

export function isPluginId(text: string): boolean {
  return PLUGIN_ID.test(text)
}

function event<Name extends string, Details extends z.ZodRawShape, Stage extends z.ZodType = z.ZodOptional<z.ZodNever>>(
  eventName: Name,
  details: Details,
  stageId?: Stage,
) {
  return z.object({
    schemaVersion: z.literal(1),
    timestamp: line.refine((text) => !Number.isNaN(Date.parse(text)), 'no date'),
    monotonicMs: milliseconds,
    durationMs: milliseconds.optional(),
    runId: identifier,
    operationId: identifier,
    eventName: z.literal(eventName),
    stageId: (stageId ?? z.never().optional()) as Stage,
    details: z.strictObject(details),
  })
}
