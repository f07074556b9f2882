import { randomUUID } from 'node:crypto'
import { readFileSync, statSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import path from 'node:path'
import type { Sentence } from '@kestrove-ai/kvr-api-remotes'
import { withFileLock, writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import type { WorkspaceList, WorkspaceListItem } from '@kestrove-ai/kvr-session'
import type { Context } from '@kestrove-ai/ravlin'
import { AddedLines, setAside } from 'durable-files'
import { z } from 'zod'

/** The service `workspaceRegistry`: the folders that the user works in, with their sessions. */
export interface WorkspaceRegistry {
  list(): Workspace[]
  /** Everything at once, as the page gets it. */
  describe(): WorkspaceList
  /** The id of the workspace that has the session. */
  workspaceOf(sessionId: string): string | undefined
  /** Answers the workspace that has the folder already, if there is one. */
  create(path: string, title?: string): Promise<Workspace>
  rename(id: string, title: string): Promise<void>
  /** Forgets the workspace; its folder and its sessions stay. */
  delete(id: string): Promise<void>
  /** Moves the workspace before another one, or behind all when none is named. */
  insertBefore(id: string, anchor?: string): Promise<void>
  pinSession(id: string): Promise<void>
  unpinSession(id: string): Promise<void>
  archiveSession(id: string): Promise<void>
  unarchiveSession(id: string): Promise<void>
  /** Leaves nothing of a session that is deleted. */
  forgetSession(id: string): Promise<void>
}

export interface Workspace {
  readonly id: string
  readonly path: string
  readonly title: string
  /** Newest first. */
  readonly sessionIds: readonly string[]
  attachSession(id: string): Promise<void>
  detachSession(id: string): Promise<void>
}

/** So many sessions come to their workspaces before the file is written anew. */
const MOST_ADDED = 200

const text = z.string()
const Item = z.object({ workspaceId: text, path: text, title: text, createdAt: text, sessionIds: z.array(text) })
/** One session that has come to a workspace. */
const Attached = z.object({ workspaceId: text, sessionId: text })
type Attached = z.infer<typeof Attached>
const State = z.object({ items: z.array(Item), pinnedSessionIds: z.array(text), archivedSessionIds: z.array(text) })

/** The registry as one file of the host's home, which other hosts of the same home change too. */
export class WorkspaceFile implements WorkspaceRegistry {
  readonly #ctx: Context
  readonly #file: string
  readonly #added: AddedLines
  /** Of the file as `#state` says it. */
  #version: string | undefined
  #state: WorkspaceList
  /** The workspace of each session. */
  #places: Map<string, string> | undefined

  constructor(ctx: Context, file: string) {
    this.#ctx = ctx
    this.#file = file
    this.#added = new AddedLines(file)
    this.#state = this.#read()
  }

  list(): Workspace[] {
    return this.#state.items.map((item) => this.#workspace(item))
  }

  describe(): WorkspaceList {
    return this.#state
  }

  workspaceOf(sessionId: string): string | undefined {
    this.#places ??= new Map(
      this.#state.items.flatMap(({ workspaceId, sessionIds }) => sessionIds.map((id) => [id, workspaceId])),
    )
    return this.#places.get(sessionId)
  }

  async create(folder: string, title?: string): Promise<Workspace> {
    const directory = path.resolve(folder)
    const info = await stat(directory).catch(() => undefined)
    if (!info?.isDirectory()) throw new Error(`There is no folder ${directory}.` satisfies Sentence)
    const known = await this.#ctx.sessions.list()
    let created: WorkspaceListItem | undefined
    await this.#change((state) => {
      created = state.items.find((item) => samePath(item.path, directory))
      if (created) return
      // A folder that comes back brings its conversations along.
      const taken = new Set(state.items.flatMap((item) => item.sessionIds))
      const sessions = known.filter(({ header: { id, cwd = '' } }) => samePath(cwd, directory) && !taken.has(id))
      created = {
        workspaceId: randomUUID(),
        path: directory,
        title: title?.trim() || path.basename(directory) || directory,
        createdAt: new Date().toISOString(),
        sessionIds: sessions.map(({ header }) => header.id),
      }
      state.items.push(created)
    })
    return this.#workspace(created!)
  }

  /**
   * A conversation that no workspace has belongs to the one of its folder. Versions that know nothing of added lines
   * lose those, and other programs begin conversations too.
   */
  async takeStrays(): Promise<void> {
    const known = await this.#ctx.sessions.list()
    const strays = known.filter(({ header: { id, origin } }) => origin !== 'subagent' && !this.workspaceOf(id))
    const of = (item: WorkspaceListItem) => strays.filter(({ header: { cwd = '' } }) => samePath(cwd, item.path))
    if (!this.#state.items.some((item) => of(item).length)) return
    await this.#change((state) => {
      const taken = new Set(state.items.flatMap((item) => item.sessionIds))
      for (const item of state.items) {
        const found = of(item).flatMap(({ header: { id } }) => (taken.has(id) ? [] : id))
        if (found.length) item.sessionIds = found.concat(item.sessionIds)
      }
    })
  }

  rename(id: string, title: string): Promise<void> {
    const text = title.trim()
    if (!text) throw new Error('A workspace needs a title.' satisfies Sentence)
    return this.#changeItem(id, (item) => {
      item.title = text
    })
  }

  delete(id: string): Promise<void> {
    return this.#change((state) => {
      state.items = state.items.filter((item) => item.workspaceId !== id)
    })
  }

  insertBefore(id: string, anchor?: string): Promise<void> {
    return this.#change((state) => {
      const moved = state.items.filter((item) => item.workspaceId === id)
      const others = state.items.filter((item) => item.workspaceId !== id)
      const at = others.findIndex((item) => item.workspaceId === anchor)
      if (!moved.length || (anchor !== undefined && at < 0))
        throw new Error('This workspace no longer exists.' satisfies Sentence)
      state.items = others.toSpliced(at < 0 ? others.length : at, 0, ...moved)
    })
  }

  forgetSession(id: string): Promise<void> {
    return this.#change((state) => {
      state.pinnedSessionIds = without(state.pinnedSessionIds, id)
      state.archivedSessionIds = without(state.archivedSessionIds, id)
      for (const item of state.items) item.sessionIds = without(item.sessionIds, id)
    })
  }

  pinSession(id: string): Promise<void> {
    return this.#change((state) => {
      state.pinnedSessionIds = [text.parse(id), ...without(state.pinnedSessionIds, id)]
    })
  }

  unpinSession(id: string): Promise<void> {
    return this.#change((state) => {
      state.pinnedSessionIds = without(state.pinnedSessionIds, id)
    })
  }

  archiveSession(id: string): Promise<void> {
    return this.#change((state) => {
      state.archivedSessionIds = [text.parse(id), ...without(state.archivedSessionIds, id)]
    })
  }

  unarchiveSession(id: string): Promise<void> {
    return this.#change((state) => {
      state.archivedSessionIds = without(state.archivedSessionIds, id)
    })
  }

  #workspace({ workspaceId: id, path, title, sessionIds }: WorkspaceListItem): Workspace {
    return {
      id,
      path,
      title,
      sessionIds,
      attachSession: (session) =>
        this.#changeItem(
          id,
          (item) => {
            item.sessionIds = withFirst(item.sessionIds, text.parse(session))
          },
          { sessionId: session, workspaceId: id },
        ),
      detachSession: (session) =>
        this.#change((state) => {
          // Also right when the workspace went away meanwhile.
          for (const item of state.items) {
            if (item.workspaceId === id) item.sessionIds = without(item.sessionIds, session)
          }
        }),
    }
  }

  #changeItem(id: string, work: (item: WorkspaceListItem) => void, attached?: Attached): Promise<void> {
    return this.#change((state) => {
      const item = state.items.find(({ workspaceId }) => workspaceId === id)
      if (!item) throw new Error('This workspace no longer exists.' satisfies Sentence)
      work(item)
    }, attached)
  }

  /** `work` replaces the lists that it changes. `attached` is all that changes, where it is given. */
  async #change(work: (state: WorkspaceList) => void, attached?: Attached): Promise<void> {
    let isAlone = true
    await withFileLock(this.#file, async () => {
      // There may be tens of thousands of sessions: they are read anew only when another host has written.
      isAlone = versionOf(this.#file) === this.#version
      const before = isAlone ? this.#state : this.#read()
      const state = { ...before, items: before.items.map((item) => ({ ...item })) }
      work(state)
      if (attached && this.#version && this.#added.count < MOST_ADDED) {
        await this.#added.add([attached])
      } else if (!isSame(before, state)) {
        const text = `${JSON.stringify(state, null, 2)}\n`
        await writeFileAtomic(this.#file, text, { mode: 0o600, dirMode: 0o700 })
        await this.#added.begin(text)
      }
      this.#version = versionOf(this.#file)
      this.#state = state
      if (isAlone && attached) this.#places?.set(attached.sessionId, attached.workspaceId)
      else this.#places = undefined
    })
    this.#ctx.emit('workspaces/changed', isAlone ? attached?.sessionId : undefined)
  }

  #read(): WorkspaceList {
    let text: string
    try {
      this.#version = versionOf(this.#file)
      text = readFileSync(this.#file, 'utf8')
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
      return { items: [], pinnedSessionIds: [], archivedSessionIds: [] }
    }
    const { state, isWhole } = readState(text)
    for (const line of this.#added.read(text)) {
      const { data } = Attached.safeParse(line)
      const item = state.items.find(({ workspaceId }) => workspaceId === data?.workspaceId)
      if (data && item) item.sessionIds = withFirst(item.sessionIds, data.sessionId)
    }
    // The conversations are elsewhere, so the application can start without what is missing here.
    if (!isWhole) setAside(this.#file)
    return state
  }
}

/** Another one after each change of the file, or of what was added to it; nothing while there is none. */
function versionOf(file: string): string | undefined {
  const [stats, added] = [file, `${file}.added`].map((one) => statSync(one, { bigint: true, throwIfNoEntry: false }))
  return stats && [stats.ino, stats.size, stats.mtimeNs, added?.ino, added?.size, added?.mtimeNs].join('-')
}

function isSame(before: WorkspaceList, after: WorkspaceList): boolean {
  const areSame = <T extends object>(one: T, other: T) =>
    Object.keys(one).every((key) => one[key as keyof T] === other[key as keyof T])
  return (
    areSame({ ...before, items: before.items.length }, { ...after, items: after.items.length }) &&
    before.items.every((item, index) => areSame(item, after.items[index]!))
  )
}

function readState(text: string): { state: WorkspaceList; isWhole: boolean } {
  let found: Partial<Record<keyof WorkspaceList, unknown>>
  try {
    found = JSON.parse(text) ?? {}
  } catch {
    found = {}
  }
  const state = {
    items: readEach(
      found.items,
      Item.extend({ sessionIds: z.unknown().transform((ids) => readEach(ids, z.string())) }),
    ),
    pinnedSessionIds: readEach(found.pinnedSessionIds, z.string()),
    archivedSessionIds: readEach(found.archivedSessionIds, z.string()),
  }
  return { state, isWhole: State.safeParse(found).success }
}

function readEach<T>(values: unknown, shape: z.ZodType<T>): T[] {
  return Array.isArray(values) ? values.flatMap((value) => shape.safeParse(value).data ?? []) : []
}

/** Spreading thousands takes a hundred times as long. */
function withFirst(ids: readonly string[], id: string): string[] {
  return [id].concat(without(ids, id))
}

function without(ids: readonly string[], id: string): string[] {
  return ids.includes(id) ? ids.filter((other) => other !== id) : (ids as string[])
}

function samePath(one: string, other: string): boolean {
  return process.platform === 'win32' ? one.toLowerCase() === other.toLowerCase() : one === other
}
