import { open, readdir, readFile, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import type { Sentence } from '@kestrove-ai/kvr-api-remotes'
import type { SessionEvent, SessionHeader, SessionInfo, SessionLog, SessionPersistence } from '@kestrove-ai/kvr-session'
import { isSessionId, SessionAlreadyOwnedError, SessionId } from '@kestrove-ai/kvr-session'
import type { Logger } from '@kestrove-ai/ravlin'
import { makeFolder, setAside, syncFolder, takeLock } from 'durable-files'
import type { LogOwner } from './log-file.ts'
import { ANSWER_NAME, LogFile, reasonOf } from './log-file.ts'
import {
  exists,
  FORMER_LOG_NAME,
  findSession,
  folderName,
  LOG_NAME,
  logIn,
  OWNER_NAME,
  sessionFolders,
} from './session-folders.ts'
import type { Listed } from './session-index.ts'
import { SessionIndex } from './session-index.ts'
import type { StoredLog } from './stored-log.ts'
import { parseLine, parseLog } from './stored-log.ts'

/** Logs can be large, and only some of them should be in memory at once. */
const READ_AT_ONCE = 4

/**
 * Keeps each session in `<root>/<working directory>/<session id>/session.v4.jsonl`. A log of the former version
 * counts until somebody opens it, and stays as it is beside the one that then goes on.
 */
export class JsonlPersistence implements SessionPersistence {
  readonly #root: string
  readonly #logger: Logger
  readonly #openFile: typeof open
  readonly #index: SessionIndex
  readonly #logs = new Map<string, LogFile>()
  readonly #owned = new Map<string, () => void>()
  #beginning: Promise<void> | undefined
  #known: Map<string, Listed> | undefined
  /** As the index has it; nothing while there is no index. */
  #noted: Map<string, Listed> | undefined
  /** Those that are read for the list right now. */
  readonly #looking = new Map<string, Promise<Listed | undefined>>()
  /** Logs that could not be understood, which is said once. */
  readonly #strange = new Set<string>()
  /** With those that could not be read at all. */
  readonly #unread = new Set<string>()

  constructor(root: string, logger: Logger, openFile = open) {
    this.#root = root
    this.#logger = logger
    this.#openFile = openFile
    this.#index = new SessionIndex(root, logger)
  }

  async list(): Promise<SessionInfo[]> {
    this.#beginning ??= this.#readIndex()
    await this.#beginning
    const places = await sessionFolders(this.#root)
    const found = new Map<string, Listed>()
    const unknown = places.filter(({ folder, id }) => !this.#strange.has(id) && !this.#listed(folder, id))
    await forEach(unknown, async ({ folder, id }) => {
      const listed = this.#listed(folder, id) ?? (await this.#lookOnce(folder, id))
      if (listed) found.set(id, listed)
    })
    // Logs may have grown while others were read.
    const now = places.flatMap(({ folder, id }) => this.#listed(folder, id) ?? found.get(id) ?? [])
    this.#known = new Map(now.map((listed) => [listed.info.header.id, listed]))
    return now.map(({ info }) => info)
  }

  get isWhole(): boolean {
    return !this.#unread.size
  }

  async find(id: string): Promise<SessionInfo | undefined> {
    if (!isSessionId(id)) return undefined
    const directory = await this.#locate(id)
    if (!directory) return undefined
    const folder = path.basename(path.dirname(directory))
    return (this.#listed(folder, id) ?? (await this.#look(folder, id)))?.info
  }

  async refresh(): Promise<boolean> {
    this.#strange.clear()
    await this.list()
    let isChanged = false
    await forEach([...this.#known!], async ([id, listed]) => {
      const next = await this.#look(listed.folder, id, listed)
      if (next === listed || this.#known!.get(id) !== listed || this.#logs.has(id)) return
      isChanged = true
      if (next) this.#known!.set(id, next)
      else this.#known!.delete(id)
    })
    for (const { folder, id } of await sessionFolders(this.#root)) {
      if (!this.#known!.has(id)) await this.#removeRest(folder, id)
    }
    await this.#note()
    return isChanged
  }

  async create(header: SessionHeader, events: readonly SessionEvent[]): Promise<SessionLog> {
    const id = SessionId(header.id)
    if (await this.#locate(id)) throw new Error(`session ${id} exists already`)
    const directory = path.join(this.#root, folderName(header.cwd), id)
    try {
      await makeFolder(directory, 0o700)
      await this.claim(id)
      const file = path.join(directory, LOG_NAME)
      return await this.#keep(id, LogFile.create(file, { header, events }, this.#ownerOf(directory)))
    } catch (error) {
      await rm(directory, { recursive: true, force: true, maxRetries: 5 })
      const refusal: Sentence = `The conversation could not be saved. ${reasonOf(error as Error)}`
      throw new Error(refusal, { cause: error })
    }
  }

  async open(id: string): Promise<SessionLog> {
    const directory = await this.#locate(id)
    const file = directory && (await logIn(directory))
    if (!file || !(await exists(file))) throw new Error('This conversation no longer exists.' satisfies Sentence)
    await this.claim(id)
    return this.#keep(id, this.#openLog(file))
  }

  async flush(): Promise<boolean> {
    const stored = await Promise.all([...this.#logs.values()].map((log) => log.flush()))
    return stored.every(Boolean)
  }

  async claim(id: string): Promise<() => void> {
    const directory = await this.#locate(id)
    if (!directory) return () => undefined
    const lock = takeLock(path.join(directory, OWNER_NAME))
    if (!lock) throw new SessionAlreadyOwnedError()
    this.#owned.set(id, lock)
    return () => this.#release(id)
  }

  async read(id: string): Promise<Buffer | undefined> {
    const directory = await this.#locate(id)
    await this.#logs.get(id)?.flush()
    return directory === undefined ? undefined : readIfThere(await logIn(directory))
  }

  async readLog(id: string): Promise<StoredLog | undefined> {
    const directory = await this.#locate(id)
    const bytes = await this.read(id)
    return directory && bytes ? this.#parse(path.join(directory, LOG_NAME), bytes, () => undefined) : undefined
  }

  project(id: string, projections: SessionInfo['projections']): void {
    const listed = this.#known?.get(id)
    if (listed) this.#known!.set(id, { ...listed, info: { ...listed.info, projections } })
  }

  async deleteSession(id: string): Promise<void> {
    const directory = await this.#locate(id)
    if (!directory) return
    if (!this.#owned.has(id)) await this.claim(id)
    await this.#logs.get(id)?.close()
    // Whatever stops this midway, the next host looks what is left.
    await this.#index.mark(id)
    // The former log first, or it would count again.
    for (const name of [ANSWER_NAME, FORMER_LOG_NAME, LOG_NAME])
      await rm(path.join(directory, name), { force: true, maxRetries: 5 })
    this.#known?.delete(id)
    this.#unread.delete(id)
    // Windows removes no file that is open.
    this.#release(id)
    await rm(directory, { recursive: true, force: true, maxRetries: 5 })
    await syncFolder(path.dirname(directory))
    // It holds titles too.
    await this.#note()
    await this.#index.unmark(id)
  }

  async close(): Promise<void> {
    // Whoever has a log open stops with this service too, and may still have something to write.
    await Promise.all([...this.#logs.values()].map((log) => log.closed))
    if (!this.#known) return
    await this.list()
    await this.#settle()
  }

  async #readIndex(): Promise<void> {
    this.#noted = await this.#index.read()
    this.#known = new Map(this.#noted)
  }

  /** Notes how the sessions ended that were open, but for those that another host has open now. */
  async #settle(): Promise<void> {
    const settled: { id: string; release: () => void }[] = []
    for (const id of await this.#index.opened()) {
      const release = await this.claim(id).catch(() => undefined)
      if (!release) continue
      settled.push({ id, release })
      const listed = this.#known!.get(id)
      const next = listed && (await this.#look(listed.folder, id, listed))
      if (next) this.#known!.set(id, next)
    }
    if (await this.#note()) await Promise.all(settled.map(({ id }) => this.#index.unmark(id)))
    for (const { release } of settled) release()
  }

  /** One line for one session: there may be tens of thousands. */
  async #noteEnd(id: string, listed: Listed): Promise<void> {
    try {
      await this.#index.add(listed)
      this.#noted?.set(id, listed)
      await this.#index.unmark(id)
    } catch (error) {
      this.#logger.warn(`the next start reads session ${id} again:`, error)
    }
  }

  async #note(): Promise<boolean> {
    if (!this.#known) await this.list()
    const known = new Map(this.#known)
    const noted = this.#noted
    // What is open changes all the time, and is marked.
    const isNoted = (id: string) => this.#logs.has(id) || known.get(id) === noted?.get(id)
    const isWhole = known.size === noted?.size && [...known.keys()].every(isNoted)
    if (isWhole && !this.#index.isLong(known.size)) return true
    try {
      await this.#index.write(known)
      this.#noted = known
      return true
    } catch (error) {
      this.#logger.warn('the index of the sessions could not be written:', error)
      return false
    }
  }

  #ownerOf(directory: string): LogOwner {
    const id = path.basename(directory)
    return {
      logger: this.#logger,
      openFile: this.#openFile,
      claimAgain: async () => {
        this.#release(id)
        await this.claim(id)
      },
      end: async (log) => {
        const listed = { folder: path.basename(path.dirname(directory)), bytes: log.size, info: log.info }
        this.#logs.delete(id)
        this.#known?.set(id, listed)
        await this.#noteEnd(id, listed)
        // Not before: another host's mark has the same name.
        this.#release(id)
      },
    }
  }

  async #openLog(file: string): Promise<LogFile> {
    const isFormer = file.endsWith(FORMER_LOG_NAME)
    const log = isFormer ? undefined : await LogFile.open(file, this.#ownerOf(path.dirname(file)))
    if (log) return log
    const stored = this.#parse(file, await readFile(file))
    if (!stored) throw new Error(`The file of this conversation cannot be read: ${file}` satisfies Sentence)
    if (!isFormer) setAside(file)
    const next = path.join(path.dirname(file), LOG_NAME)
    return LogFile.create(
      next,
      { header: stored.info.header, events: stored.events },
      this.#ownerOf(path.dirname(file)),
    )
  }

  #parse(
    file: string,
    bytes: Buffer,
    warn = (problem: string) => this.#logger.warn(`${file}: ${problem}`),
  ): StoredLog | undefined {
    return parseLog(bytes, warn, (line) => this.#findHeader(path.dirname(file), line))
  }

  /** What a damaged first line said, as far as it is known from elsewhere. */
  #findHeader(directory: string, line: string): Omit<SessionHeader, 'createdAt'> {
    const id = path.basename(directory)
    const folder = path.basename(path.dirname(directory))
    const known = this.#known?.get(id)?.info.header
    if (known?.cwd) return known
    const { cwd: written } = parseLine(`{${/"cwd":"(?:[^"\\]|\\.)*"/.exec(line)}}`) ?? {}
    const neighbours = [...(this.#known?.values() ?? [])].map(({ info }) => info.header.cwd)
    // The folder's name tells which of them is right.
    const cwd = [written as string | undefined, ...neighbours].find((one) => folderName(one) === folder)
    return { version: 4, id, ...known, cwd }
  }

  async #keep(id: string, opening: Promise<LogFile>): Promise<SessionLog> {
    try {
      const log = await opening
      await this.#index.mark(id)
      this.#logs.set(id, log)
      return log
    } catch (error) {
      this.#release(id)
      throw error
    }
  }

  #release(id: string): void {
    const release = this.#owned.get(id)
    this.#owned.delete(id)
    try {
      release?.()
    } catch (error) {
      // The disk has gone away, and the lock with it.
      this.#logger.warn(`session ${id} could not be let go:`, error)
    }
  }

  async #locate(id: string): Promise<string | undefined> {
    SessionId(id)
    return findSession(this.#root, id, this.#known?.get(id)?.folder)
  }

  /** The session as this process has it open, or as it was found last. */
  #listed(folder: string, id: string): Listed | undefined {
    const log = this.#logs.get(id)
    const listed = log ? { folder, bytes: log.size, info: log.info } : this.#known?.get(id)
    return listed?.folder === folder ? listed : undefined
  }

  /** A start asks for the list several times at once, and logs can be large. */
  async #lookOnce(folder: string, id: string): Promise<Listed | undefined> {
    const looking = this.#looking.get(id) ?? this.#look(folder, id)
    this.#looking.set(id, looking)
    const listed = await looking
    this.#looking.delete(id)
    if (listed && !this.#listed(folder, id)) this.#known!.set(id, listed)
    return listed
  }

  /** The session as its log says, which is read when it is not as long as it was. */
  async #look(folder: string, id: string, known?: Listed): Promise<Listed | undefined> {
    const file = await logIn(path.join(this.#root, folder, id))
    try {
      const { size } = await stat(file)
      if (known?.bytes === size) return known
      const info = this.#parse(file, await readFile(file))?.info
      if (info?.header.id === id) {
        this.#unread.delete(id)
        return { folder, bytes: size, info }
      }
      this.#strange.add(id)
      this.#unread.add(id)
      this.#logger.warn(`${file} is not the log of session ${id} and is passed over`)
    } catch (error) {
      // What is no folder is no session either.
      if (['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '')) return undefined
      this.#unread.add(id)
      this.#logger.warn(`${file} could not be read:`, error)
    }
    return undefined
  }

  /** Of a session that a host was making or deleting when it died, all but the log may be left. */
  async #removeRest(folder: string, id: string): Promise<void> {
    const directory = path.join(this.#root, folder, id)
    try {
      const names = await readdir(directory)
      const isOurs = names.every((name) => [OWNER_NAME, ANSWER_NAME].includes(name) || name.startsWith(`.${LOG_NAME}.`))
      // Another host may be making it right now.
      if (!isOurs || (await stat(directory)).mtimeMs > performance.timeOrigin) return
      const release = takeLock(path.join(directory, OWNER_NAME))
      release?.()
      if (release) await rm(directory, { recursive: true, force: true, maxRetries: 5 })
    } catch (error) {
      this.#logger.warn(`${directory} could not be removed:`, error)
    }
  }
}

async function forEach<T>(items: readonly T[], work: (item: T) => Promise<void>): Promise<void> {
  const rest = items.values()
  await Promise.all(
    Array.from({ length: READ_AT_ONCE }, async () => {
      for (const item of rest) await work(item)
    }),
  )
}

async function readIfThere(file: string): Promise<Buffer | undefined> {
  return readFile(file).catch((error) => {
    if (error.code === 'ENOENT') return undefined
    throw error
  })
}
