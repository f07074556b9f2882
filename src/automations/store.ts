import { randomUUID } from 'node:crypto'
import { withFileLock } from '@kestrove-ai/kvr-atomic-write'
import type {} from '@kestrove-ai/kvr-settings'
import type { Context, Live } from '@kestrove-ai/ravlin'
import { WriteQueue } from 'durable-files'
import { z } from 'zod'
import type { AutomationRun } from './history.ts'
import { AutomationHistory } from './history.ts'
import { RunLocks } from './run-locks.ts'
import type { AutomationDefinition, DesktopAutomationSettings } from './schedule.ts'
import { DESKTOP_AUTOMATIONS_SETTINGS_NAMESPACE, DesktopAutomationSettingsSchema, nextRunAt, now } from './schedule.ts'

const CLAIM_PATIENCE_MS = 10_000

/**
 * Checks what the code relies on. A task that says more, or something that no longer counts, is still a task. By hand,
 * because every change looks at all tasks, which a schema takes long for.
 */
function isTask(entry: unknown): entry is AutomationDefinition {
  const { id, title, instruction, target, schedule, enabled, revision, nextRunAt, archivedAt } = Object(entry)
  return (
    Boolean(id) &&
    [id, title, instruction, Object(target).mode, Object(schedule).time].every(isText) &&
    [nextRunAt ?? '', archivedAt ?? ''].every(isText) &&
    typeof enabled === 'boolean' &&
    Number.isSafeInteger(revision)
  )
}

function isText(value: unknown): value is string {
  return typeof value === 'string'
}

const StoredRun = z.looseObject({
  id: z.string().min(1),
  automationId: z.string(),
  startedAt: z.string(),
  sessionId: z.string().nullable(),
  status: z.string(),
})

function isRun(entry: unknown): entry is AutomationRun {
  return StoredRun.safeParse(entry).success
}

/**
 * The tasks, which are settings, and their runs, which have a database. All changes of both happen one after another.
 */
export class AutomationStore {
  /** What a former process has left is in order. When that fails, nothing here works until the next start. */
  readonly ready: Promise<void>
  readonly history: AutomationHistory
  readonly locks: RunLocks
  readonly #ctx: Context
  readonly #setting: Live<DesktopAutomationSettings>
  readonly #changed: () => void
  readonly #historyFile: string
  #read: { definitions?: unknown[]; tasks: AutomationDefinition[] } = { tasks: [] }
  readonly #writes = new WriteQueue()
  readonly #unsaved: AutomationRun[] = []
  #saving: Promise<void> | undefined
  isClosed = false

  constructor(ctx: Context, setting: Live<DesktopAutomationSettings>, historyFile: string, changed: () => void) {
    this.#ctx = ctx
    this.#setting = setting
    this.#changed = changed
    this.#historyFile = historyFile
    this.history = new AutomationHistory(historyFile)
    this.locks = new RunLocks(historyFile)
    this.ready = this.#restore()
    // Every operation tells of the failure.
    this.ready.catch(() => undefined)
  }

  /** Newest first. */
  list(includeArchived = false): AutomationDefinition[] {
    const { definitions } = this.#setting.get()
    if (definitions !== this.#read.definitions) {
      this.#read = { definitions, tasks: this.#understood(definitions, isTask, 'tasks') }
    }
    return this.#read.tasks.filter(({ archivedAt }) => includeArchived || !archivedAt)
  }

  find(id: string): AutomationDefinition | undefined {
    return this.list().find((task) => task.id === id)
  }

  assertOpen(): void {
    if (this.isClosed) throw new Error('automations closed')
  }

  /** Runs the work once everything before it has ended. `insert`, `replace` and the claims belong in here. */
  write<T>(work: () => Promise<T>): Promise<T> {
    return this.#writes.run(async () => {
      await this.ready
      this.assertOpen()
      return work()
    })
  }

  /** The same for work with claims. Another application on this home would take one that is being made for a dead one. */
  writeClaims<T>(work: () => Promise<T>): Promise<T> {
    return this.write(() => withFileLock(this.#historyFile, work, { patienceMs: CLAIM_PATIENCE_MS }))
  }

  /** Runs that wait for their turn are written together, as each time the disk is waited for. */
  saveRun(run: AutomationRun): Promise<void> {
    this.#unsaved.push(run)
    this.#saving ??= this.write(() => {
      this.#saving = undefined
      return this.history.put(this.#unsaved.splice(0))
    })
    return this.#saving
  }

  insert(task: AutomationDefinition): Promise<void> {
    // Whoever asked for it may go on with what it is made of.
    const own = structuredClone(task)
    return this.#save(({ definitions }) => ({ definitions: [own, ...definitions] }))
  }

  /** Puts tasks in the place of those with their ids. What could not be understood stays where it is. */
  async replace(...tasks: AutomationDefinition[]): Promise<void> {
    if (!tasks.length) return
    const next = new Map<unknown, unknown>(tasks.map((task) => [task.id, structuredClone(task)]))
    await this.#save(({ definitions }) => ({
      definitions: definitions.map((entry) => next.get((entry as { id?: unknown } | null)?.id) ?? entry),
    }))
  }

  /**
   * Uses up the time at which the task is due, for one run. However many times have passed, this one run stands for
   * them all. A process that dies in here leaves a claim, and no run that anybody begins later. Answers nothing when
   * another application on this home has used the time up already.
   */
  async claim(task: AutomationDefinition): Promise<{ task: AutomationDefinition; run: AutomationRun } | undefined> {
    const revision = task.revision + 1
    const claimed = { ...task, revision, nextRunAt: nextRunAt(task.schedule), updatedAt: now() }
    const run = newRun(task, task.nextRunAt)
    await this.history.claim(claimed, run)
    let isOurs = false
    await this.#save(({ definitions }) => {
      const stored = definitions.find((entry) => Object(entry).id === task.id) as AutomationDefinition | undefined
      // A deleted task has its revision still, but no next time.
      isOurs = stored?.revision === task.revision && stored.nextRunAt === task.nextRunAt
      return { definitions: definitions.map((entry) => (isOurs && entry === stored ? claimed : entry)) }
    })
    if (isOurs) await this.history.finishClaim(task.id)
    else await this.history.withdrawClaim(task.id)
    return isOurs ? { task: claimed, run } : undefined
  }

  /** Nobody knows how far these have come, so their time counts as used. */
  async recoverClaims(): Promise<void> {
    for (const { task } of await this.history.pendingClaims()) {
      // One that was deleted meanwhile stays deleted.
      const stored = this.find(task.id)
      if (stored?.revision === task.revision - 1) await this.replace(task)
      await this.history.finishClaim(task.id, true)
    }
  }

  async close(): Promise<void> {
    this.isClosed = true
    await this.ready.catch(() => undefined)
    await this.#writes.idle()
    await this.history.close()
    await this.locks.releaseAll()
  }

  async #restore(): Promise<void> {
    const { runs } = this.#setting.get()
    if (runs.length) {
      await this.history.migrate(this.#understood(runs, isRun, 'runs'))
      await this.#save(() => ({ runs: [] }))
    }
    await withFileLock(this.#historyFile, async () => {
      await this.recoverClaims()
      await this.history.interruptRunning((id) => this.locks.isHeld(id))
      this.locks.removeAbandoned()
    })
  }

  /** Starts from what is stored at that moment: another application on this home may have tasks too. */
  async #save(change: (stored: DesktopAutomationSettings) => Partial<DesktopAutomationSettings>): Promise<void> {
    await this.#ctx.settings.update(DESKTOP_AUTOMATIONS_SETTINGS_NAMESPACE, ({ automations }) => {
      const stored = DesktopAutomationSettingsSchema.parse(automations)
      return { automations: { ...stored, ...change(stored) } }
    })
    this.#changed()
  }

  #understood<T>(entries: unknown[], isUsable: (entry: unknown) => entry is T, what: string): T[] {
    const found = entries.filter(isUsable)
    const others = entries.length - found.length
    if (others) this.#ctx.logger.warn(`desktop automations: ${others} of the stored ${what} could not be understood`)
    return found
  }
}

export function newRun(task: AutomationDefinition, scheduledAt: string | null): AutomationRun {
  return {
    id: `run_${randomUUID()}`,
    automationId: task.id,
    title: task.title,
    sessionId: task.target.mode === 'current_chat' ? task.target.sessionId : null,
    startedAt: now(),
    completedAt: null,
    status: 'running',
    error: null,
    scheduledAt,
  }
}
