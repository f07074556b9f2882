import { z } from 'zod'
import { isRecord } from '../common/records.ts'

/** The settings in which the tasks are kept; they belong to the desktop's shell. */
export const DESKTOP_AUTOMATIONS_SETTINGS_NAMESPACE = 'desktop-shell'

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
