import { access, mkdir, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { SQLInputValue } from 'node:sqlite'
import { DatabaseSync } from 'node:sqlite'
import { setAside } from 'durable-files'
import { PRIVATE_FILE, PRIVATE_FOLDER } from '../common/private-file.ts'
import { isTextList } from '../common/records.ts'
import type { AutomationDefinition } from './schedule.ts'
import { now } from './schedule.ts'

export interface AutomationRun {
  id: string
  automationId: string
  /** The task's title when the run began. */
  title?: string
  sessionId: string | null
  startedAt: string
  completedAt: string | null
  status: 'running' | 'completed' | 'failed' | 'cancelled'
  /** Why it failed or was cancelled. */
  error: string | null
  /** The planned time; nothing for a run that was started by hand. */
  scheduledAt: string | null
}

export interface AutomationRunPage {
  /** Newest first. */
  runs: AutomationRun[]
  /** Leads to the next page. */
  nextCursor: string | null
}

/** Why a run failed that was at work when its host ended. */
export const RUN_INTERRUPTED = 'automation execution interrupted; dispatch was not replayed'

type Connect = (file: string) => DatabaseSync

const LONGEST_CURSOR = 2048
/** Another application on this home writes for a moment at most. */
const BUSY_MS = 2000

const SCHEMA = `
  PRAGMA journal_mode = WAL;
  PRAGMA synchronous = FULL;
  CREATE TABLE IF NOT EXISTS runs (
    id TEXT PRIMARY KEY,
    automationId TEXT NOT NULL,
    startedAt TEXT NOT NULL,
    sessionId TEXT,
    status TEXT NOT NULL,
    value TEXT NOT NULL
  ) STRICT;
  CREATE TABLE IF NOT EXISTS claims (
    automationId TEXT PRIMARY KEY,
    task TEXT NOT NULL,
    runId TEXT NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS runs_page ON runs (automationId, startedAt DESC, id DESC);
  CREATE INDEX IF NOT EXISTS runs_session ON runs (sessionId);
  CREATE INDEX IF NOT EXISTS runs_status ON runs (status);
`

const INSERT_RUN = 'INSERT INTO runs (id, automationId, startedAt, sessionId, status, value) VALUES (?, ?, ?, ?, ?, ?)'

const FAIL_RUNS = `
  UPDATE runs SET status = 'failed',
    value = json_set(value, '$.status', 'failed', '$.completedAt', ?, '$.error', ?)`

/**
 * What the recurring tasks have done. A claim stands here from before the task's settings say that its time has been
 * used until after they do: whoever finds one later knows that this run never began.
 *
 * A damaged database is set aside for a new one. With a claim that was in it a time may have its run after all, its
 * first: work begins only once the settings say that the time has been used.
 */
export class AutomationHistory {
  readonly #file: string
  readonly #connect: Connect | undefined
  #opening: Promise<DatabaseSync>
  #closed = false

  constructor(file: string, connect?: Connect) {
    this.#file = file
    this.#connect = connect
    this.#opening = open(file, connect)
    // Every operation tells of the failure.
    this.#opening.catch(() => undefined)
  }

  /** Takes over runs that were kept elsewhere: all of them or none. */
  async migrate(runs: readonly AutomationRun[]): Promise<void> {
    if (!runs.length) return
    await this.#transaction((database) => {
      const insert = database.prepare(`${INSERT_RUN} ON CONFLICT (id) DO NOTHING`)
      const find = database.prepare('SELECT automationId FROM runs WHERE id = ?')
      for (const run of runs) {
        insert.run(...columnsOf(run))
        if (find.get(run.id)?.automationId !== run.automationId)
          throw new Error('automation history migration conflict')
      }
    })
  }

  async put(runs: readonly AutomationRun[]): Promise<void> {
    const update = 'UPDATE SET sessionId = excluded.sessionId, status = excluded.status, value = excluded.value'
    await this.#transaction((database) => {
      const put = database.prepare(`${INSERT_RUN} ON CONFLICT (id) DO ${update}`)
      for (const run of runs) put.run(...columnsOf(run))
    })
  }

  /** `task` is what the settings are about to say. */
  async claim(task: AutomationDefinition, run: AutomationRun): Promise<void> {
    await this.#transaction((database) => {
      database.prepare(INSERT_RUN).run(...columnsOf(run))
      const insert = database.prepare('INSERT INTO claims (automationId, task, runId) VALUES (?, ?, ?)')
      insert.run(task.id, JSON.stringify(task), run.id)
    })
  }

  async pendingClaims(): Promise<{ task: AutomationDefinition; runId: string }[]> {
    const claims = await this.#all<{ task: string; runId: string }>('SELECT task, runId FROM claims')
    return claims.map(({ task, runId }) => ({ task: JSON.parse(task), runId }))
  }

  /** The settings say that the time was used. The run of an interrupted claim never began, and never will. */
  async finishClaim(taskId: string, interrupted = false): Promise<void> {
    await this.#transaction((database) => {
      if (interrupted) {
        const fail = database.prepare(`${FAIL_RUNS} WHERE id = (SELECT runId FROM claims WHERE automationId = ?)`)
        fail.run(now(), 'automation claim interrupted before dispatch', taskId)
      }
      database.prepare('DELETE FROM claims WHERE automationId = ?').run(taskId)
    })
  }

  /** There was nothing to claim, so there is no run either. */
  async withdrawClaim(taskId: string): Promise<void> {
    await this.#transaction((database) => {
      database.prepare('DELETE FROM runs WHERE id = (SELECT runId FROM claims WHERE automationId = ?)').run(taskId)
      database.prepare('DELETE FROM claims WHERE automationId = ?').run(taskId)
    })
  }

  /** For the start: nobody works on these runs any more, but for those that another application has in hand. */
  async interruptRunning(isHeld: (runId: string) => boolean = () => false): Promise<void> {
    const running = await this.#all<{ id: string }>("SELECT id FROM runs WHERE status = 'running'")
    const abandoned = running.flatMap(({ id }) => (isHeld(id) ? [] : id))
    if (!abandoned.length) return
    // One may have ended while its lock was looked at.
    const where = "WHERE status = 'running' AND id IN (SELECT value FROM json_each(?))"
    await this.#run(`${FAIL_RUNS} ${where}`, now(), RUN_INTERRUPTED, JSON.stringify(abandoned))
  }

  async removeSession(sessionId: string): Promise<void> {
    const forget = "UPDATE runs SET sessionId = NULL, value = json_set(value, '$.sessionId', NULL) WHERE sessionId = ?"
    await this.#run(forget, sessionId)
  }

  /** The newest run of each of these tasks. */
  async latest(taskIds: readonly string[]): Promise<AutomationRun[]> {
    const newest = 'SELECT id FROM runs WHERE automationId = task.value ORDER BY startedAt DESC, id DESC LIMIT 1'
    const select = `SELECT value FROM runs WHERE id IN (SELECT (${newest}) FROM json_each(?) AS task)`
    const rows = await this.#all<{ value: string }>(select, JSON.stringify(taskIds))
    return rows.map(({ value }) => JSON.parse(value))
  }

  async page(taskId: string, cursor?: string, limit = 20): Promise<AutomationRunPage> {
    if (!Number.isInteger(limit) || limit < 1 || limit > 100) throw new Error('invalid history limit')
    const after = cursor === undefined ? undefined : parseCursor(cursor)
    const older = after ? 'AND (startedAt, id) < (?, ?)' : ''
    const select = `SELECT value FROM runs WHERE automationId = ? ${older} ORDER BY startedAt DESC, id DESC LIMIT ?`
    // One more than asked for tells whether there is another page.
    const rows = await this.#all<{ value: string }>(select, taskId, ...(after ?? []), limit + 1)
    const runs: AutomationRun[] = rows.slice(0, limit).map(({ value }) => JSON.parse(value))
    return { runs, nextCursor: rows.length > limit ? cursorOf(runs.at(-1)!) : null }
  }

  async close(): Promise<void> {
    if (this.#closed) return
    this.#closed = true
    const database = await this.#opening.catch(() => undefined)
    database?.close()
  }

  async #run(statement: string, ...values: SQLInputValue[]): Promise<void> {
    await this.#use((database) => database.prepare(statement).run(...values))
  }

  #all<Row>(statement: string, ...values: SQLInputValue[]): Promise<Row[]> {
    return this.#use((database) => database.prepare(statement).all(...values) as Row[])
  }

  #transaction(work: (database: DatabaseSync) => void): Promise<void> {
    return this.#use((database) => {
      database.exec('BEGIN IMMEDIATE')
      try {
        work(database)
        database.exec('COMMIT')
      } catch (error) {
        // Some failures have rolled it back already.
        if (database.isTransaction) database.exec('ROLLBACK')
        throw error
      }
    })
  }

  async #use<Result>(work: (database: DatabaseSync) => Result): Promise<Result> {
    if (this.#closed) throw new Error('automation history closed')
    const opening = this.#opening
    try {
      return work(await opening)
    } catch (error) {
      const kind = kindOf(error)
      if (this.#closed || kind === undefined) throw error
      // Somebody else may have found it meanwhile.
      if (this.#opening === opening) {
        this.#opening = kind === 'damaged' ? replace(this.#file, opening) : reopen(this.#file, opening, this.#connect)
        this.#opening.catch(() => undefined)
      }
      return work(await this.#opening)
    }
  }
}

/** What another opening can help against. */
function kindOf(error: unknown): 'damaged' | 'lost' | undefined {
  // The lowest byte is the kind of an error: a damaged database, or a file that is none.
  const kind = ((error as { errcode?: number }).errcode ?? 0) & 0xff
  if (kind === 11 || kind === 26) return 'damaged'
  // It can't be read, written or opened: its disk has gone away, and may be back.
  const isLost = kind === 10 || kind === 14 || ['EIO', 'ENOENT'].includes((error as { code?: string }).code ?? '')
  return isLost ? 'lost' : undefined
}

async function replace(file: string, damaged: Promise<DatabaseSync>): Promise<DatabaseSync> {
  await damaged.then((database) => database.close()).catch(() => undefined)
  setAside(file)
  for (const part of [file, `${file}-wal`, `${file}-shm`]) await rm(part, { force: true })
  return open(file)
}

/** Never makes folders in the place where the disk belongs. */
async function reopen(file: string, lost: Promise<DatabaseSync>, connect?: Connect): Promise<DatabaseSync> {
  await lost.then((database) => database.close()).catch(() => undefined)
  await access(path.dirname(file))
  return open(file, connect)
}

async function open(
  file: string,
  connect: Connect = (place) => new DatabaseSync(place, { timeout: BUSY_MS }),
): Promise<DatabaseSync> {
  if (file !== ':memory:') await createDatabaseFile(file)
  const database = connect(file)
  try {
    const { user_version: version } = database.prepare('PRAGMA user_version').get() as { user_version: number }
    if (version !== 0 && version !== 1) throw new Error('unsupported automation history version')
    database.exec(SCHEMA)
    // Each time would be a change, and the start would wait for the disk.
    if (version === 0) database.exec('PRAGMA user_version = 1')
  } catch (error) {
    database.close()
    throw error
  }
  return database
}

/** SQLite itself would let everybody read it. */
async function createDatabaseFile(file: string): Promise<void> {
  await mkdir(path.dirname(file), { recursive: true, mode: PRIVATE_FOLDER })
  try {
    await writeFile(file, '', { flag: 'wx', mode: PRIVATE_FILE })
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
  }
}

function columnsOf(run: AutomationRun) {
  return [run.id, run.automationId, run.startedAt, run.sessionId, run.status, JSON.stringify(run)]
}

function cursorOf({ startedAt, id }: AutomationRun): string {
  return Buffer.from(JSON.stringify([startedAt, id])).toString('base64url')
}

function parseCursor(cursor: string): string[] {
  try {
    const place: unknown = cursor.length <= LONGEST_CURSOR && JSON.parse(Buffer.from(cursor, 'base64url').toString())
    if (isTextList(place) && place.length === 2 && place.every(Boolean)) return place
  } catch {
    // The same as any other text that is no cursor.
  }
  throw new Error('invalid history cursor')
}
