import type { FileHandle, open } from 'node:fs/promises'
import path from 'node:path'
import type { Sentence } from '@kestrove-ai/kvr-api-remotes'
import { writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import type { AnswerUnderWay, SessionEvent, SessionHeader, SessionInfo, SessionLog } from '@kestrove-ai/kvr-session'
import { followSession, newSessionInfo } from '@kestrove-ai/kvr-session'
import type { Logger } from '@kestrove-ai/ravlin'
import { AnswerFile } from './answer-file.ts'
import type { StoredLog } from './stored-log.ts'
import { parseLog } from './stored-log.ts'

/** How soon a log that could not be written is tried again when nobody writes to it. */
const RETRY_MS = 5_000
/** What systems say of a file whose disk was pulled out, or whose server restarted. */
const DEAD_HANDLE = ['EIO', 'ENXIO', 'ENODEV', 'ESTALE', 'EBADF', 'ENOTCONN']
/** Whoever may not write to a conversation, on Windows because another program reads it, can read it all the same. */
const READ_ONLY = ['EACCES', 'EPERM', 'EROFS', 'EBUSY']
export const ANSWER_NAME = 'answer.jsonl'

/** What a log needs of whoever opens it. */
export interface LogOwner {
  logger: Logger
  openFile: typeof open
  /** Takes the session again, after its disk went away and came back. */
  claimAgain(): Promise<void>
  /** The log is closed; lets the session go. */
  end(log: LogFile): Promise<void>
}

interface OpenedLog {
  file: string
  handle: FileHandle
  stored: StoredLog
}

/** A session's log that is open for writing. */
export class LogFile implements SessionLog {
  readonly events: readonly SessionEvent[]
  info: SessionInfo
  /** Bytes of whole lines on the disk. */
  size: number
  unsaved: string | undefined
  onUnsaved: (() => void) | undefined
  /** Settles when the log is closed, which is up to whoever opened it. */
  readonly closed: Promise<void>
  readonly interrupted: AnswerUnderWay | undefined
  readonly #answer: AnswerFile
  readonly #file: string
  readonly #owner: LogOwner
  #handle: FileHandle
  /** The disk has gone away, or the file was read-only: however that ends, this handle never writes. */
  #isLost: boolean
  #waiting: string
  #writing = Promise.resolve(true)
  #retry: NodeJS.Timeout | undefined
  #isClosing = false
  readonly #markClosed: () => void

  /** The log appears whole or not at all. */
  static async create(
    file: string,
    { header, events }: { header: SessionHeader; events: readonly SessionEvent[] },
    owner: LogOwner,
  ): Promise<LogFile> {
    const info = events.reduce(followSession, newSessionInfo(header))
    const lines = [{ type: 'session', ...header }, ...events].map((line) => Buffer.from(`${JSON.stringify(line)}\n`))
    const bytes = Buffer.concat(lines)
    await writeFileAtomic(file, bytes, { mode: 0o600 })
    const stored = { events, info, end: bytes.length, unfinished: '' }
    const answer = answerOf(file, owner)
    // There is one when a damaged log is written anew.
    const interrupted = await answer.read()
    const { handle, isLost } = await openLog(file, owner)
    return new LogFile({ file, handle, stored }, answer, { owner, interrupted, isLost })
  }

  /** Answers nothing when the first line is damaged. */
  static async open(file: string, owner: LogOwner): Promise<LogFile | undefined> {
    const { handle, isLost } = await openLog(file, owner)
    try {
      const bytes = await handle.readFile()
      const stored = parseLog(bytes, (problem) => owner.logger.warn(`${file}: ${problem}`))
      if (!stored) {
        await handle.close()
        return undefined
      }
      if (stored.end < bytes.length && !isLost) await handle.truncate(stored.end)
      const answer = answerOf(file, owner)
      return new LogFile({ file, handle, stored }, answer, { owner, interrupted: await answer.read(), isLost })
    } catch (error) {
      await handle.close()
      throw error
    }
  }

  private constructor(
    { file, handle, stored }: OpenedLog,
    answer: AnswerFile,
    { owner, interrupted, isLost }: { owner: LogOwner; interrupted?: AnswerUnderWay; isLost: boolean },
  ) {
    this.#isLost = isLost
    this.#answer = answer
    this.interrupted = interrupted
    this.#file = file
    this.#handle = handle
    this.#owner = owner
    this.events = stored.events
    this.info = stored.info
    this.size = stored.end
    this.#waiting = stored.unfinished
    const { promise, resolve } = Promise.withResolvers<void>()
    this.closed = promise
    this.#markClosed = resolve
  }

  get header(): SessionHeader {
    return this.info.header
  }

  append(event: SessionEvent): void {
    if (this.#isClosing) {
      this.#owner.logger.error(`session ${this.header.id} is closed and takes no ${event.type}`)
      return
    }
    this.#waiting += `${JSON.stringify(event)}\n`
    this.info = followSession(this.info, event)
    const stored = this.flush()
    if (event.type !== 'assistant/message') return
    const { id } = event.data.message
    void stored.then((isStored) => isStored && this.#answer.forget(id))
  }

  keepAnswer(answer: AnswerUnderWay): void {
    if (!this.#isClosing) this.#answer.keep(answer)
  }

  project(projections: SessionInfo['projections']): void {
    this.info = { ...this.info, projections }
  }

  flush(): Promise<boolean> {
    this.#writing = this.#writing.then(() => this.#writeWaiting())
    return this.#writing
  }

  async close(): Promise<void> {
    this.#isClosing = true
    if (!(await this.flush())) this.#owner.logger.error(`session ${this.header.id} ends without its last events`)
    await this.#answer.close()
    try {
      await this.#handle.close()
    } catch (error) {
      // A handle that is dead already has nothing left to lose.
      if (!this.#isLost) throw error
    } finally {
      await this.#owner.end(this)
      this.#markClosed()
    }
  }

  /** What could not be written still waits, and the next attempt begins at the same place. */
  async #writeWaiting(): Promise<boolean> {
    clearTimeout(this.#retry)
    try {
      if (this.#isLost && this.#waiting) await this.#openAgain()
      while (this.#waiting) {
        const text = this.#waiting
        const bytes = Buffer.from(text)
        for (let done = 0; done < bytes.length; ) {
          done += (await this.#handle.write(bytes, done, bytes.length - done, this.size + done)).bytesWritten
        }
        await this.#handle.datasync()
        this.size += bytes.length
        this.#waiting = this.#waiting.slice(text.length)
      }
      this.#setUnsaved(undefined)
      return true
    } catch (error) {
      this.#isLost ||= DEAD_HANDLE.includes((error as NodeJS.ErrnoException).code ?? '')
      if (!this.unsaved) this.#owner.logger.error(`session ${this.header.id} could not be written:`, error)
      // While the disk is away the first reason says more than what fails on the way back.
      if (!this.#isLost || !this.unsaved) this.#setUnsaved(reasonOf(error as NodeJS.ErrnoException))
      if (!this.#isClosing) this.#retry = setTimeout(() => void this.flush(), RETRY_MS).unref()
      return false
    }
  }

  async #openAgain(): Promise<void> {
    await this.#handle.close().catch(() => undefined)
    await this.#owner.claimAgain()
    this.#handle = await this.#owner.openFile(this.#file, 'r+')
    const { size } = await this.#handle.stat()
    // An older state of the disk: what is missing is nowhere any more, and a gap would cost the rest too.
    if (size < this.size) throw new Error('the file has become shorter')
    this.#isLost = false
  }

  #setUnsaved(reason: string | undefined): void {
    if (this.unsaved === reason) return
    this.unsaved = reason
    this.onUnsaved?.()
  }
}

async function openLog(file: string, { openFile }: LogOwner): Promise<{ handle: FileHandle; isLost: boolean }> {
  try {
    return { handle: await openFile(file, 'r+'), isLost: false }
  } catch (error) {
    if (!READ_ONLY.includes((error as NodeJS.ErrnoException).code ?? '')) throw error
    return { handle: await openFile(file, 'r'), isLost: true }
  }
}

function answerOf(log: string, { logger }: LogOwner): AnswerFile {
  return new AnswerFile(path.join(path.dirname(log), ANSWER_NAME), logger)
}

export function reasonOf({ code, message }: NodeJS.ErrnoException): Sentence {
  if (code === 'ENOSPC') return 'The disk is full.'
  if (code === 'EDQUOT') return 'Your share of the disk is full.'
  return `Its file cannot be written (${code ?? message}).`
}
