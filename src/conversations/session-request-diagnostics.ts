/*
 * Writes a filtered JSON line for each accepted observation into a file per session, and reads
 * those lines back with a verdict on how complete they are. Recording, reading and deleting share
 * one queue, so a snapshot reflects the records made before it and no two jobs touch the files at
 * once. A write mends a torn end, rotates a full file and then appends. Failed writes and refused
 * records are remembered in memory by session, and a snapshot combines that with what it finds on
 * disk.
 */
import { hash } from 'node:crypto'
import { appendFile, lstat, open, readdir, readFile, rename, rm, truncate } from 'node:fs/promises'
import path from 'node:path'
import { WriteQueue } from 'durable-files'
import { makePrivateFolder, PRIVATE_FILE } from '../common/private-file.ts'
import { isMissing } from '../common/regular-file.ts'

export const SEGMENT_BYTES = 4 * 1024 * 1024
/** More than any line has. */
const TAIL_BYTES = 8192
/**
 * Counts records that are queued or being written, over all sessions together.
 */
const MAX_PENDING_RECORDS = 1024
const MAX_REMEMBERED_SESSIONS = 1024
/** Tasks begin thousands of sessions a week, and nobody asks how the requests of the oldest fared. */
const MAX_FILES = 2000
const MAX_SESSION_ID = 256
const MAX_TEXT = 256
const LINE_FEED = 0x0a

/**
 * An allowlist: a field of an observation that is named neither here nor below is dropped, so a
 * new one has to be added before it is written.
 */
const TEXTS = [
  'policy',
  'requestId',
  'sessionId',
  'provider',
  'model',
  'purpose',
  'time',
  'phase',
  'measurement',
  'outcome',
  'failureCode',
  'providerRequestId',
]
const NUMBERS = [
  'imageOccurrences',
  'retainedImageOccurrences',
  'offloadedImageOccurrences',
  'uniqueRetainedImages',
  'duplicateRetainedOccurrences',
  'sourceImageBytes',
  'projectedImageBytes',
  'projectedImageBase64Bytes',
  'singleImageTargetMisses',
  'singleImageTargetBytes',
  'observationTargetBase64Bytes',
  'nativeOffloadBoundBase64Bytes',
  'preparationMs',
  'firstContentMs',
  'streamFirstContentMs',
  'elapsedMs',
  'failureStatus',
]

type Observation = Readonly<Record<string, unknown>>

/** What is known of a session's requests to models. */
export interface RequestDiagnostics {
  /** One JSON object a line, oldest first. */
  content: string
  /**
   * The first and last of these mean nothing is known to be lost, with and without content; the
   * middle two mean something is, again with and without content.
   */
  status: 'available' | 'partial' | 'unavailable' | 'not_recorded'
  /** Something older is gone. */
  historyTruncated: boolean
  writesFailed: boolean
  queueOverflow: boolean
}

/**
 * Keeps how each session's requests to models fared, never what was in them: the newest in one file, which becomes the
 * one before it when it is full. Its caller waits for nothing and hears of no failure.
 */
export class SessionRequestDiagnostics {
  readonly #directory: string
  readonly #segmentBytes: number
  /**
   * Both sets live in memory, so a restart forgets which sessions had trouble. They are bounded by
   * remember.
   */
  readonly #failed = new Set<string>()
  readonly #overflowed = new Set<string>()
  /** How many there are, once that was looked at. */
  #files: number | undefined
  #waiting = 0
  readonly #queue = new WriteQueue()

  constructor(directory: string, segmentBytes = SEGMENT_BYTES) {
    this.#directory = directory
    this.#segmentBytes = segmentBytes
  }

  record(observation: Observation): void {
    const { sessionId } = observation
    // Without a usable id there is no file to write to and no session to hold the loss against, so
    // the record goes silently.
    if (typeof sessionId !== 'string' || !sessionId || sessionId.length > MAX_SESSION_ID) return
    if (this.#waiting >= MAX_PENDING_RECORDS) {
      remember(this.#overflowed, sessionId)
      return
    }
    // Made before queueing, so the job holds a short finished text, whatever becomes of the
    // observation's fields.
    const line = diagnosticLine(observation)
    this.#waiting += 1
    // The failure is caught before the count goes down, so a refused write frees its place too and
    // leaves no unhandled rejection.
    this.#queue
      .run(() => this.#write(sessionId, line, observation.time))
      .catch(() => remember(this.#failed, sessionId))
      .finally(() => {
        this.#waiting -= 1
      })
  }

  /** With everything that was recorded before. */
  snapshot(sessionId: string): Promise<RequestDiagnostics> {
    return this.#queue.run(() => this.#read(sessionId))
  }

  /** For a session that is deleted for good. */
  forget(sessionId: string): Promise<void> {
    return this.#queue.run(async () => {
      // The flags go with the files; otherwise a snapshot of the deleted session would say
      // unavailable instead of not_recorded.
      this.#failed.delete(sessionId)
      this.#overflowed.delete(sessionId)
      const { current, previous } = this.#filesOf(sessionId)
      for (const file of [previous, current]) await rm(file, { force: true })
    })
  }

  async flush(): Promise<void> {
    await this.#queue.idle()
  }

  async #write(sessionId: string, line: string, time: unknown): Promise<void> {
    // Comes first because makeRoom lists this folder.
    makePrivateFolder(this.#directory, 'invalid diagnostic directory')
    const { current, previous } = this.#filesOf(sessionId)
    const size = await sizeOf(current)
    // A size of 0 means that a file is about to be added, or that an empty one is there; only then
    // is the number of files looked at.
    if (!size) await this.#makeRoom()
    const marker = (type: string) => `${JSON.stringify({ type, historyTruncated: true, time })}\n`
    if (size > 0 && this.#isReadable(size) && (await cutTornLine(current, size))) {
      remember(this.#failed, sessionId)
      await append(current, marker('diagnostics/recovery'))
    }
    // Counted in bytes, as the file size is. The size is the one from before any mending, so the
    // file may pass the segment length a little; isReadable leaves room for that.
    if (size > 0 && size + Buffer.byteLength(line) > this.#segmentBytes) {
      await rm(previous, { force: true })
      await rename(current, previous)
      // The marker starts the new file, and its historyTruncated is what a later read looks for,
      // even after a restart.
      await append(current, marker('diagnostics/rotation'))
    }
    await append(current, line)
  }

  async #makeRoom(): Promise<void> {
    // The folder is listed once, and from then on the count is kept in memory. The 1 is for the
    // file about to be written.
    this.#files = (this.#files ?? (await readdir(this.#directory)).length) + 1
    if (this.#files <= MAX_FILES) return
    const files = (await readdir(this.#directory)).map((name) => path.join(this.#directory, name))
    const ages = new Map(await Promise.all(files.map(async (file) => [file, (await lstat(file)).mtimeMs] as const)))
    const newestFirst = files.sort((one, other) => ages.get(other)! - ages.get(one)!)
    // Half go at once, so that the costly listing and sorting is not due again with the next
    // session. With 2000 files there, the newest 1000 stay and the count becomes 1001.
    for (const file of newestFirst.slice(MAX_FILES / 2)) await rm(file, { force: true })
    this.#files = MAX_FILES / 2 + 1
  }

  async #read(sessionId: string): Promise<RequestDiagnostics> {
    const { current, previous } = this.#filesOf(sessionId)
    let content = ''
    let isWhole = true
    // The previous file comes first, which keeps the content oldest first.
    for (const file of [previous, current]) {
      try {
        // A missing file has size 0 and passes here; readFile then throws, and the catch takes it
        // for an absence rather than a loss. A link or a folder makes sizeOf throw, which does
        // count as a loss.
        if (!this.#isReadable(await sizeOf(file))) throw new Error('too large')
        const text = await readFile(file, 'utf8')
        // Ends after the last line feed. Without one, lastIndexOf gives -1 and nothing is kept.
        const complete = text.slice(0, text.lastIndexOf('\n') + 1)
        isWhole &&= complete === text
        content += complete
      } catch (error) {
        isWhole &&= isMissing(error)
      }
    }
    const writesFailed = this.#failed.has(sessionId)
    const queueOverflow = this.#overflowed.has(sessionId)
    const [some, none] =
      isWhole && !writesFailed && !queueOverflow
        ? (['available', 'not_recorded'] as const)
        : (['partial', 'unavailable'] as const)
    // Quotes inside recorded texts are escaped in JSON, so a text cannot pass for this key.
    const historyTruncated = content.includes('"historyTruncated":true')
    return { content, status: content ? some : none, historyTruncated, writesFailed, queueOverflow }
  }

  #filesOf(sessionId: string) {
    // The hash gives a name of fixed length with no path separators, whatever the id contains.
    const file = path.join(this.#directory, hash('sha256', sessionId))
    return { current: `${file}.jsonl`, previous: `${file}.previous.jsonl` }
  }

  #isReadable(size: number): boolean {
    return size <= this.#segmentBytes + TAIL_BYTES
  }
}

/** Nothing but what is known to say nothing of the conversation. */
export function diagnosticLine(observation: Observation): string {
  const line: Record<string, unknown> = { schema: 1 }
  for (const name of TEXTS) {
    const value = observation[name]
    if (typeof value === 'string') line[name] = value.slice(0, MAX_TEXT)
    else if (value === null) line[name] = null
  }
  for (const name of NUMBERS) {
    const value = observation[name]
    // JSON would turn NaN or an infinity into null, which would look like a null that was really
    // observed.
    if (Number.isFinite(value) || value === null) line[name] = value
  }
  const { overObservationTarget } = observation
  if (typeof overObservationTarget === 'boolean') line.overObservationTarget = overObservationTarget
  return `${JSON.stringify(line)}\n`
}

function remember(sessions: Set<string>, sessionId: string): void {
  // A set keeps the order of insertion, so adding the id anew makes it the newest, and the first
  // entry is the one to drop.
  sessions.delete(sessionId)
  sessions.add(sessionId)
  const [oldest] = sessions
  if (sessions.size > MAX_REMEMBERED_SESSIONS) sessions.delete(oldest!)
}

/** 0 when there is no such file. */
async function sizeOf(file: string): Promise<number> {
  const found = await lstat(file).catch((error) => {
    if (isMissing(error)) return undefined
    throw error
  })
  // lstat does not follow links, so a link is refused here, before anything is read or written
  // through it.
  if (found && !found.isFile()) throw new Error('invalid diagnostic file')
  return found?.size ?? 0
}

/** A process that died, or a full disk, may have left a part of a line. Answers whether it did. */
async function cutTornLine(file: string, size: number): Promise<boolean> {
  const start = Math.max(0, size - TAIL_BYTES)
  const handle = await open(file)
  const tail = Buffer.alloc(size - start)
  try {
    await handle.read(tail, 0, tail.length, start)
  } finally {
    await handle.close()
  }
  // Needs a size above 0: an empty tail has no last byte and would count as torn.
  if (tail.at(-1) === LINE_FEED) return false
  // For a file of 10000 bytes the tail starts at 1808; with its last line feed at 8100, the file
  // is cut to 9909. If the tail has none, all of the tail goes.
  await truncate(file, start + tail.lastIndexOf(LINE_FEED) + 1)
  return true
}

async function append(file: string, text: string): Promise<void> {
  // The mode takes effect only when the append creates the file.
  await appendFile(file, text, { mode: PRIVATE_FILE })
}
