import { createHash } from 'node:crypto'
import { access, mkdir, readdir, readFile, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import type { SessionEvent, SessionHeader, SessionInfo, SessionLog, SessionPersistence } from '@kestrove-ai/kvr-session'
import { SessionAlreadyOwnedError, SessionId } from '@kestrove-ai/kvr-session'
import type { Logger } from '@kestrove-ai/ravlin'
import { LogFile, parseLog } from './log-file.ts'

const LOG_NAME = 'session.v4.jsonl'
const OWNER_NAME = 'owner.lock'
const INDEX_NAME = 'index.json'
const SQLITE_BUSY = 5

interface Listed {
  folder: string
  bytes: number
  info: SessionInfo
}

/** Keeps each session in `<root>/<working directory>/<session id>/session.v4.jsonl`. */
export class JsonlPersistence implements SessionPersistence {
  private readonly root: string
  private readonly logger: Logger
  private readonly logs = new Map<string, LogFile>()
  private readonly owned = new Map<string, DatabaseSync>()
  /** What was found last, so that only the logs that have changed since are read again. */
  private known: Map<string, Listed> | undefined

  constructor(root: string, logger: Logger) {
    this.root = root
    this.logger = logger
  }

  async list(): Promise<SessionInfo[]> {
    const known = this.known ?? (await this.readIndex())
    const found = new Map<string, Listed>()
    for (const folder of await folders(this.root)) {
      const ids = await folders(path.join(this.root, folder))
      await Promise.all(
        ids.map(async (id) => {
          const listed = await this.look(folder, id, known.get(id))
          if (listed?.info.header.id === id) found.set(id, listed)
        }),
      )
    }
    const first = !this.known
    this.known = found
    if (first && (found.size !== known.size || [...found].some(([id, listed]) => listed !== known.get(id)))) {
      await this.writeIndex()
    }
    return Array.from(found.values(), ({ info }) => info)
  }

  async create(header: SessionHeader, events: readonly SessionEvent[]): Promise<SessionLog> {
    const id = SessionId(header.id)
    if (await this.locate(id)) throw new Error(`session ${id} exists already`)
    const directory = path.join(this.root, folderName(header.cwd), id)
    await mkdir(directory, { recursive: true, mode: 0o700 })
    await this.claim(id)
    const file = path.join(directory, LOG_NAME)
    return this.keep(id, directory, LogFile.create(file, header, events, this.logger))
  }

  async open(id: string): Promise<SessionLog> {
    const directory = await this.locate(id)
    const file = path.join(directory ?? '', LOG_NAME)
    if (!directory || !(await exists(file))) throw new Error('This conversation no longer exists.')
    await this.claim(id)
    return this.keep(id, directory, LogFile.open(file, this.logger))
  }

  /** The lock belongs to the operating system, which frees it when this process dies. */
  async claim(id: string): Promise<() => void> {
    const directory = await this.locate(id)
    if (!directory) return () => undefined
    const lock = new DatabaseSync(path.join(directory, OWNER_NAME))
    try {
      lock.exec('PRAGMA journal_mode = OFF; BEGIN EXCLUSIVE')
    } catch (error) {
      lock.close()
      throw (error as { errcode?: number }).errcode === SQLITE_BUSY ? new SessionAlreadyOwnedError() : error
    }
    this.owned.set(id, lock)
    return () => this.release(id)
  }

  async read(id: string): Promise<string | undefined> {
    const directory = await this.locate(id)
    await this.logs.get(id)?.flush()
    return directory && readIfThere(path.join(directory, LOG_NAME))
  }

  async deleteSession(id: string): Promise<void> {
    const directory = await this.locate(id)
    if (!directory) return
    if (!this.owned.has(id)) await this.claim(id)
    await this.logs.get(id)?.close()
    // Without its log nobody can open the session any more. The lock has to go before the rest,
    // because Windows removes no file that is open.
    await rm(path.join(directory, LOG_NAME), { force: true, maxRetries: 5 })
    this.release(id)
    await rm(directory, { recursive: true, force: true, maxRetries: 5 })
  }

  async close(): Promise<void> {
    // Whoever has a log open stops with this service too, and may still have something to write.
    await Promise.all([...this.logs.values()].map((log) => log.closed))
    if (!this.known) return
    await this.list()
    await this.writeIndex()
  }

  private async keep(id: string, directory: string, opening: Promise<LogFile>): Promise<SessionLog> {
    try {
      const log = await opening
      this.logs.set(id, log)
      void log.closed.then(() => {
        this.logs.delete(id)
        this.known?.set(id, { folder: path.basename(path.dirname(directory)), bytes: log.size, info: log.info })
        this.release(id)
      })
      return log
    } catch (error) {
      this.release(id)
      throw error
    }
  }

  private release(id: string): void {
    this.owned.get(id)?.close()
    this.owned.delete(id)
  }

  private async locate(id: string): Promise<string | undefined> {
    SessionId(id)
    const likely = this.known?.get(id)?.folder
    for (const folder of [...(likely ? [likely] : []), ...(await folders(this.root))]) {
      const directory = path.join(this.root, folder, id)
      if (await exists(directory)) return directory
    }
    return undefined
  }

  private async look(folder: string, id: string, known: Listed | undefined): Promise<Listed | undefined> {
    const log = this.logs.get(id)
    if (log) return { folder, bytes: log.size, info: log.info }
    const file = path.join(this.root, folder, id, LOG_NAME)
    try {
      const { size } = await stat(file)
      if (known?.bytes === size && known.folder === folder) return known
      const info = parseLog(await readFile(file))?.info
      return info && { folder, bytes: size, info }
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') this.logger.warn(`${file} could not be read:`, error)
      return undefined
    }
  }

  private async readIndex(): Promise<Map<string, Listed>> {
    try {
      return new Map(Object.entries(JSON.parse(await readFile(path.join(this.root, INDEX_NAME), 'utf8'))))
    } catch {
      return new Map()
    }
  }

  private async writeIndex(): Promise<void> {
    try {
      const text = JSON.stringify(Object.fromEntries(this.known!))
      await writeFileAtomic(path.join(this.root, INDEX_NAME), text, { mode: 0o600, dirMode: 0o700 })
    } catch (error) {
      this.logger.warn('the index of the sessions could not be written:', error)
    }
  }
}

/** A folder that a person recognises, and that no other working directory shares. */
function folderName(cwd: string | undefined): string {
  if (!cwd) return '_no-cwd'
  const name = path
    .basename(cwd)
    .replace(/[^\w.-]+/g, '-')
    .slice(0, 40)
  return `${name}-${createHash('sha256').update(cwd).digest('hex').slice(0, 12)}`
}

async function folders(directory: string): Promise<string[]> {
  const entries = await readdir(directory, { withFileTypes: true }).catch((error) => {
    if (error.code === 'ENOENT') return []
    throw error
  })
  return entries.filter((entry) => entry.isDirectory()).map((entry) => entry.name)
}

function exists(file: string): Promise<boolean> {
  return access(file).then(
    () => true,
    () => false,
  )
}

async function readIfThere(file: string): Promise<string | undefined> {
  return readFile(file, 'utf8').catch((error) => {
    if (error.code === 'ENOENT') return undefined
    throw error
  })
}
