import type { FileHandle } from 'node:fs/promises'
import { open } from 'node:fs/promises'
import type { SessionEvent, SessionHeader, SessionInfo, SessionLog } from '@kestrove-ai/kvr-session'
import { followSession, newSessionInfo } from '@kestrove-ai/kvr-session'
import type { Logger } from '@kestrove-ai/ravlin'

/** What a log file says. A line that cannot be read is passed over, and the rest still counts. */
export interface StoredLog {
  events: readonly SessionEvent[]
  info: SessionInfo
  /** Where the next line belongs. What follows there is a line that never arrived whole. */
  end: number
  /** The last line, when only its line feed is missing. */
  unfinished: string
}

export function parseLog(bytes: Buffer): StoredLog | undefined {
  const end = bytes.lastIndexOf('\n') + 1
  const rest = bytes.toString('utf8', end)
  const unfinished = parseLine(rest) ? `${rest}\n` : ''
  const lines = (bytes.toString('utf8', 0, end) + unfinished).split('\n')
  const { type, ...header } = parseLine(lines[0]!) ?? {}
  if (type !== 'session' || header.version !== 4 || typeof header.id !== 'string') return undefined
  const events = lines.slice(1).flatMap((line) => (parseLine(line) as SessionEvent | undefined) ?? [])
  const info = events.reduce(followSession, newSessionInfo(header as unknown as SessionHeader))
  return { events, info, end, unfinished }
}

function parseLine(line: string): Record<string, unknown> | undefined {
  try {
    const value = JSON.parse(line)
    return typeof value === 'object' && value !== null ? value : undefined
  } catch {
    return undefined
  }
}

/** A session's log that is open for writing. */
export class LogFile implements SessionLog {
  readonly events: readonly SessionEvent[]
  info: SessionInfo
  /** Bytes of whole lines on the disk. */
  size: number
  unsaved: string | undefined
  /** Settles when the log is closed, which is up to whoever opened it. */
  readonly closed: Promise<void>
  private readonly file: FileHandle
  private readonly logger: Logger
  private waiting: string
  private writing = Promise.resolve(true)
  private readonly markClosed: () => void

  static async create(file: string, header: SessionHeader, events: readonly SessionEvent[], logger: Logger) {
    const info = events.reduce(followSession, newSessionInfo(header))
    const text = [{ type: 'session', ...header }, ...events].map((line) => `${JSON.stringify(line)}\n`).join('')
    const log = new LogFile(await open(file, 'wx+', 0o600), { events, info, end: 0, unfinished: text }, logger)
    if (await log.flush()) return log
    await log.close()
    throw new Error(`the session log ${file} could not be written`)
  }

  static async open(file: string, logger: Logger) {
    const handle = await open(file, 'r+')
    try {
      const bytes = await handle.readFile()
      const stored = parseLog(bytes)
      if (!stored) throw new Error(`the session log ${file} has no readable first line`)
      if (stored.end < bytes.length) await handle.truncate(stored.end)
      return new LogFile(handle, stored, logger)
    } catch (error) {
      await handle.close()
      throw error
    }
  }

  private constructor(file: FileHandle, stored: StoredLog, logger: Logger) {
    this.file = file
    this.events = stored.events
    this.info = stored.info
    this.size = stored.end
    this.waiting = stored.unfinished
    this.logger = logger
    const { promise, resolve } = Promise.withResolvers<void>()
    this.closed = promise
    this.markClosed = resolve
  }

  get header(): SessionHeader {
    return this.info.header
  }

  append(event: SessionEvent): void {
    this.info = followSession(this.info, event)
    this.waiting += `${JSON.stringify(event)}\n`
    void this.write()
  }

  async flush(): Promise<boolean> {
    try {
      if (!(await this.write())) return false
      await this.file.datasync()
      return true
    } catch (error) {
      this.logger.error(`session ${this.header.id} may not be on the disk:`, error)
      return false
    }
  }

  async close(): Promise<void> {
    await this.flush()
    await this.file.close().finally(this.markClosed)
  }

  /** Writes what waits. After a failure it still waits, and the next attempt begins at the same place. */
  private write(): Promise<boolean> {
    this.writing = this.writing.then(async () => {
      try {
        await this.writeWaiting()
        return true
      } catch (error) {
        this.logger.error(`session ${this.header.id} could not be written:`, error)
        return false
      }
    })
    return this.writing
  }

  private async writeWaiting(): Promise<void> {
    while (this.waiting) {
      const text = this.waiting
      const bytes = Buffer.from(text)
      for (let done = 0; done < bytes.length; ) {
        done += (await this.file.write(bytes, done, bytes.length - done, this.size + done)).bytesWritten
      }
      this.size += bytes.length
      this.waiting = this.waiting.slice(text.length)
    }
  }
}
