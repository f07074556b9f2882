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
  bytes: number
  info: SessionInfo
}

/** Keeps each session in `<root>/<working directory>/<session id>/session.v4.jsonl`. */
export class JsonlPersistence implements SessionPersistence {
  private readonly root: string
  private readonly logger: Logger
  private readonly logs = new Map<string, LogFile>()
  private readonly owned = new Map<string, DatabaseSync>()
  private listed: Promise<Map<string, Listed>> | undefined

  constructor(root: string, logger: Logger) {
    this.root = root
    this.logger = logger
  }

  async list(): Promise<SessionInfo[]> {
    return [...(await this.load())].map(([id, { info }]) => this.logs.get(id)?.info ?? info)
  }

  async create(header: SessionHeader, events: readonly SessionEvent[]): Promise<SessionLog> {
    const id = SessionId(header.id)
    if (await this.locate(id)) throw new Error(`session ${id} exists already`)
    const directory = path.join(this.root, folderName(header.cwd), id)
    await mkdir(directory, { recursive: true, mode: 0o700 })
    await this.claim(id)
    return this.keep(
      await this.orRelease(id, LogFile.create(path.join(directory, LOG_NAME), header, events, this.logger)),
    )
  }

  async open(id: string): Promise<SessionLog> {
    const directory = await this.locate(id)
    if (!directory) throw new Error(`session ${id} does not exist`)
    await this.claim(id)
    return this.keep(await this.orRelease(id, LogFile.open(path.join(directory, LOG_NAME), this.logger)))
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
      throw (error as { errcode?: number }).errcode === SQLITE_BUSY ? new SessionAlreadyOwnedError(id) : error
    }
    this.owned.set(id, lock)
    return () => this.release(id)
  }

  async read(id: string): Promise<string | undefined> {
    const directory = await this.locate(id)
    await this.logs.get(id)?.flush()
    return directory && readIfThere(path.join(directory, LOG_NAME))
  }

  async flush(): Promise<boolean> {
    const answers = await Promise.all([...this.logs.values()].map((log) => log.flush()))
    return answers.every(Boolean)
  }

  async deleteSession(id: string): Promise<void> {
    const directory = await this.locate(id)
    const listed = await this.load()
    if (directory) {
      if (!this.owned.has(id)) await this.claim(id)
      await this.logs.get(id)?.close()
      // Windows removes no file that is open.
      this.release(id)
      await rm(directory, { recursive: true, force: true, maxRetries: 5 })
    }
    listed.delete(id)
  }

  async close(): Promise<void> {
    // Whoever has a log open stops with this service too, and may still have something to write.
    await Promise.all([...this.logs.values()].map((log) => log.closed))
    if (this.listed) await this.writeIndex(await this.listed)
  }

  private async keep(log: LogFile): Promise<SessionLog> {
    const { id } = log.header
    this.logs.set(id, log)
    const listed = await this.load()
    listed.set(id, { bytes: log.size, info: log.info })
    void log.closed.then(() => {
      this.logs.delete(id)
      listed.set(id, { bytes: log.size, info: log.info })
      this.release(id)
    })
    return log
  }

  private async orRelease<T>(id: string, opening: Promise<T>): Promise<T> {
    try {
      return await opening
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
    for (const folder of await folders(this.root)) {
      const directory = path.join(this.root, folder, id)
      if (await exists(directory)) return directory
    }
    return undefined
  }

  private load(): Promise<Map<string, Listed>> {
    this.listed ??= this.scan()
    return this.listed
  }

  /** Reads the logs that have changed since the index was written, and of the others only the size. */
  private async scan(): Promise<Map<string, Listed>> {
    const index = await this.readIndex()
    const found = new Map<string, Listed>()
    let changed = false
    for (const folder of await folders(this.root)) {
      for (const id of await folders(path.join(this.root, folder))) {
        const known = index[id]
        const listed = await this.look(path.join(this.root, folder, id, LOG_NAME), known)
        if (listed?.info.header.id === id) found.set(id, listed)
        changed ||= listed !== known
      }
    }
    if (changed) await this.writeIndex(found)
    return found
  }

  private async look(file: string, known: Listed | undefined): Promise<Listed | undefined> {
    try {
      const { size } = await stat(file)
      if (known?.bytes === size) return known
      const info = parseLog(await readFile(file))?.info
      return info && { bytes: size, info }
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') this.logger.warn(`${file} could not be read:`, error)
      return undefined
    }
  }

  private async readIndex(): Promise<Record<string, Listed | undefined>> {
    try {
      return JSON.parse(await readFile(path.join(this.root, INDEX_NAME), 'utf8')) ?? {}
    } catch {
      return {}
    }
  }

  private async writeIndex(listed: Map<string, Listed>): Promise<void> {
    try {
      const text = JSON.stringify(Object.fromEntries(listed))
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
