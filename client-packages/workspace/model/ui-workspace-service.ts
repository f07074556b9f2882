import type { RemoteAnswer, RemoteFailure } from '@kestrove-ai/kvr-api-remotes'
import type { SessionBinding, Sessions, SubagentAddress, Workspaces } from '@kestrove-ai/kvr-api-remotes/client'
import type { PageContext, Translate } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-locale/client'
import type { DraftOptions } from '@kestrove-ai/kvr-client-ui-conversation/client'
import type {} from '@kestrove-ai/kvr-client-ui-layout/client'
import { giveLetters, holdLetters } from '@kestrove-ai/kvr-client-ui-primitives'
import type { UiWorkspace } from '@kestrove-ai/kvr-client-ui-workspace/client'
import { type Context, Service } from '@kestrove-ai/ravlin'
import type { Texts } from '../texts/en.ts'
import { BlankSessions, type Preset } from './blank-sessions.ts'
import { messageOf, refusalOf } from './host-errors.ts'
import { MainView } from './main-view.ts'
import { type Notify, NS } from './requests.ts'
import { mainSessionId, type WorkspaceListItem } from './session-model.ts'
import { pinOrderAccounts, pinOrderSource, type ViewStore } from './view-store.ts'
import { isWorkspaceGone } from './workspace-availability.ts'

/** Where the desktop keeps it in every home. */
const DEFAULT_FOLDER = /[\\/]workspaces[\\/]default$/

/** Everything but the preset is for the text that the conversation begins with. */
export type StartOptions = Preset & DraftOptions

/** The host's remote of this name. */
interface DirectoryPicker {
  /** Null when the user thinks better of it. */
  pick(): Promise<RemoteAnswer<string | null>>
  list(path?: string, signal?: AbortSignal): Promise<RemoteAnswer>
  createDirectory(parent: string, name: string): Promise<RemoteAnswer<string>>
}

export class DirectoryBrowseError extends Error {
  override readonly name = 'DirectoryBrowseError'
  readonly rpcError: RemoteFailure

  constructor(rpcError: RemoteFailure) {
    super(`directory browse failed: ${rpcError.code}: ${rpcError.message}`)
    this.rpcError = rpcError
  }
}

interface Parts {
  directoryPicker: DirectoryPicker
  workspaces: Workspaces
  sessions: Sessions
  view: ViewStore['actions']
  notify: Notify
}

/** The service `uiWorkspace`: it alone decides which session the main view shows. The newest wish counts. */
export class UiWorkspaceService extends Service implements UiWorkspace {
  readonly #page: PageContext
  readonly #parts: Parts
  readonly #mainView: MainView
  readonly #blanks: BlankSessions
  readonly #lifetime = new AbortController()
  #archivedPreviewOwners = 0
  #restoration: 'waiting' | 'connecting' | 'done' = 'waiting'
  /** Once it is aborted, the user has chosen for himself. */
  #restorationNavigation = new AbortController().signal

  constructor(ctx: PageContext, parts: Parts) {
    super(ctx as unknown as Context, 'uiWorkspace')
    this.#page = ctx
    this.#parts = parts
    this.#mainView = new MainView(parts.sessions)
    this.#blanks = new BlankSessions(parts.sessions, parts.workspaces)
    ctx.effect(() => this.#followLists(), 'ui-workspace: Workspace navigation policy')
  }

  openSession(target: string | SubagentAddress): void {
    this.#lifetime.signal.throwIfAborted()
    this.#mainView.show(target)
    this.#reveal()
  }

  /** Shows a blank session of the workspace; `beforeOpen` runs when it is there and not seen yet. */
  async openWorkspace(
    workspaceId: string,
    beforeOpen: (sessionId: string) => unknown = () => undefined,
    preset: Preset = {},
  ): Promise<void> {
    const navigation = this.#beginNavigation()
    holdLetters()
    let sessionId: string
    try {
      sessionId = await this.connectWorkspace(workspaceId, preset)
    } catch (error) {
      if (!navigation.aborted) {
        this.#parts.notify({ kind: 'createFailed', message: this.#creationMessage(error) })
        focusComposer()
      }
      throw error
    }
    if (navigation.aborted) return
    if (await this.#mainView.showPrepared(sessionId, beforeOpen, navigation)) this.#reveal()
  }

  /** The id of a blank session, which is not shown. */
  connectWorkspace(workspaceId: string, preset: Preset = {}): Promise<string> {
    return this.#hereOrInDefault(workspaceId, preset, () => this.#blanks.connect(workspaceId, preset))
  }

  /** A new conversation in the given workspace, else where the user is or was last. */
  async startSession(workspaceId?: string, options?: StartOptions): Promise<void> {
    const { agentPreset, ...draft } = options ?? {}
    const { prompt, clearPreviousDraft, whenDraftExists = clearPreviousDraft ? 'replace' : 'keep' } = draft
    const hasDraft = prompt !== undefined || whenDraftExists === 'replace'
    const target = workspaceId ?? this.#currentWorkspace()
    if (target === undefined) {
      if (hasDraft) this.#parts.notify({ kind: 'createFailed', message: this.#text('draft.workspaceRequired') })
      else this.#clearMainView()
      return
    }
    const prepare = (sessionId: string) => {
      const binding = this.#parts.sessions.binding(sessionId)
      if (!binding) throw this.#draftFailure()
      this.prepareDraft(binding, draft)
    }
    try {
      await this.openWorkspace(target, hasDraft ? prepare : undefined, { agentPreset })
    } catch (error) {
      console.warn('new session failed:', error)
    }
  }

  prepareDraft({ scope }: SessionBinding, options: DraftOptions): void {
    const input = this.#page.get('conversation')?.input(scope)
    if (!input || input.requestDraftInitialization(options) === 'blocked') throw this.#draftFailure()
  }

  forkSession(
    sessionId: string,
    onCreated?: (childId: string) => void,
    options: { allowMigration?: boolean } = {},
  ): Promise<string> {
    return this.#parts.sessions.fork({ sessionId, increaseTitle: true, ...(onCreated && { onCreated }), ...options })
  }

  async archiveSession(sessionId: string, options?: { stopActivity?: boolean }): Promise<void> {
    await this.#parts.workspaces.archiveSession(sessionId, options)
    if (this.#mainView.sessionId === sessionId && !this.#archivedPreviewOwners) this.#clearMainView()
  }

  async unarchiveSession(sessionId: string): Promise<void> {
    await this.#parts.workspaces.unarchiveSession(sessionId)
  }

  async pinSession(sessionId: string): Promise<void> {
    const { workspaces, sessions, view } = this.#parts
    await workspaces.pinSession(sessionId)
    const { items, ...rowState } = workspaces.list.getSnapshot()
    const source = pinOrderSource(items, sessions.list.getSnapshot(), rowState)
    view.pinSessionOrder(sessionId, pinOrderAccounts(items, sessionId), source)
  }

  async unpinSession(sessionId: string): Promise<void> {
    await this.#parts.workspaces.unpinSession(sessionId)
  }

  async pickDirectory(): Promise<string | null> {
    const answer = await this.#parts.directoryPicker.pick()
    if (!answer.ok) throw new Error(`directory picker failed: ${answer.error.message}`)
    return answer.value
  }

  async listDirectory(path?: string, signal?: AbortSignal): Promise<unknown> {
    return browsed(await this.#parts.directoryPicker.list(path, signal))
  }

  async createDirectory(parent: string, name: string): Promise<string> {
    return browsed(await this.#parts.directoryPicker.createDirectory(parent, name))
  }

  whenAccess(workspaceId: string, action: string, work: () => unknown): () => void {
    const access = this.#page.get('remoteAccess')
    if (!access) throw new Error('ui-workspace: whenAccess requires the remoteAccess service')
    return access.whenResourceAccess('workspace', workspaceId, action, work)
  }

  /** Until the answer is called, an archived session may stay in the main view. */
  enableArchivedSessionPreview(): () => void {
    this.#archivedPreviewOwners += 1
    let active = true
    return () => {
      if (!active) return
      active = false
      this.#archivedPreviewOwners -= 1
      this.#keepArchivedOut()
    }
  }

  /** Empties the main view, also of what would come back after a reload. */
  clearSession(): void {
    this.#restorationNavigation = AbortSignal.abort()
    this.#clearMainView()
  }

  #followLists(): () => void {
    const { sessions, workspaces } = this.#parts
    const follow = () => this.#followList()
    const releases = [workspaces.list.subscribe(follow), sessions.list.subscribe(follow)]
    follow()
    return () => {
      for (const release of releases) release()
      this.#lifetime.abort()
      this.#mainView.release()
    }
  }

  #followList(): void {
    if (this.#lifetime.signal.aborted || this.#keepArchivedOut()) return
    if (this.#restoration !== 'waiting' || this.#restorationNavigation.aborted || !this.#areListsReady()) return
    if (this.#mainView.sessionId !== undefined || mainSessionId(this.#parts.sessions.list.getSnapshot())) {
      this.#restoration = 'done'
      return
    }
    this.#restoration = 'connecting'
    this.#restore().then(
      () => {
        this.#restoration = 'done'
      },
      (error) => {
        if (this.#lifetime.signal.aborted) return
        this.#restoration = 'waiting'
        console.warn('initial Session restoration failed:', error)
      },
    )
  }

  /** Shows what was shown last, else a blank session where the user worked last. The panel in front stays. */
  async #restore(): Promise<void> {
    const { sessions, workspaces } = this.#parts
    const { sessionId = '', subagentAddress } = this.#mainView.lastSelection
    if (subagentAddress) return this.#mainView.show(subagentAddress)
    const { items, archivedSessionIds } = workspaces.list.getSnapshot()
    const { ids, byId } = sessions.list.getSnapshot()
    const last = byId[sessionId]
    const home = last && items.find(({ sessionIds }) => sessionIds.includes(sessionId))
    if (last && !(last.blank && home)) return this.#mainView.show(sessionId)

    const navigation = this.#beginNavigation()
    this.#restorationNavigation = navigation
    // Meanwhile the user can write. What is found out about it may still replace it, until he has sent something.
    const isShownAtOnce = last && last.cwd === home?.path && !archivedSessionIds.includes(sessionId)
    if (isShownAtOnce) this.#mainView.show(sessionId)
    const isSettled = () => navigation.aborted || (isShownAtOnce && this.#hasMessage(sessionId))
    // With one workspace there is nothing to choose.
    if (items.length > 1) await globalThis.__KVR_DESKTOP_WORKSPACE_AVAILABILITY__?.refresh()
    let target = home && !isWorkspaceGone(home) ? home : this.#recentWorkspace()
    const isReusable = last && last.cwd === target?.path && !archivedSessionIds.includes(sessionId)
    if (!target && !items.length && !ids.length) target = await this.#createDefaultWorkspace(navigation)
    if (!target || isSettled()) return
    const blank = isReusable
      ? await this.#hereOrInDefault(target.workspaceId, {}, () => this.#blanks.restore(target.workspaceId, sessionId))
      : await this.connectWorkspace(target.workspaceId)
    if (!isSettled()) this.#mainView.show(blank)
  }

  /** The default workspace of a home that was copied to this place is still the one of the former place. */
  async #hereOrInDefault(workspaceId: string, preset: Preset, connect: () => Promise<string>): Promise<string> {
    try {
      return await connect()
    } catch (error) {
      const { workspaces } = this.#parts
      const former = workspaces.list.getSnapshot().items.find((item) => item.workspaceId === workspaceId)
      if (!former || !DEFAULT_FOLDER.test(former.path) || !isWorkspaceGone(former)) throw error
      const present = await workspaces.initializeDefault(this.#lifetime.signal)
      if (!present) throw error
      return await this.#blanks.connect(present.workspaceId, preset)
    }
  }

  /** Also one that is still on its way. The list of sessions hears of both later. */
  #hasMessage(sessionId: string): boolean {
    const binding = this.#parts.sessions.binding(sessionId)
    if (!binding) return false
    const input = this.#page.get('conversation')?.input(binding.scope)
    const isSending = input?.state.getSnapshot().phase === 'sending'
    return isSending || binding.session.getSnapshot().events.some(({ type }) => type === 'inbox/inserted')
  }

  async #createDefaultWorkspace(navigation: AbortSignal): Promise<WorkspaceListItem | undefined> {
    try {
      return await this.#parts.workspaces.initializeDefault(navigation)
    } catch {
      if (!navigation.aborted) this.#parts.notify({ kind: 'defaultWorkspaceFailed' })
      return undefined
    }
  }

  /** Answers whether it had to go. */
  #keepArchivedOut(): boolean {
    const { sessionId } = this.#mainView
    const { archivedSessionIds } = this.#parts.workspaces.list.getSnapshot()
    if (this.#archivedPreviewOwners || sessionId === undefined || !archivedSessionIds.includes(sessionId)) return false
    this.#clearMainView()
    return true
  }

  #currentWorkspace(): string | undefined {
    const { items } = this.#parts.workspaces.list.getSnapshot()
    const { sessionId = '' } = this.#mainView
    const current = items.find((item) => item.sessionIds.includes(sessionId) && !isWorkspaceGone(item))
    return (current ?? (this.#areListsReady() ? this.#recentWorkspace() : undefined))?.workspaceId
  }

  /**
   * The one with the newest session; one without sessions is as old as itself. Where a folder is gone nothing can
   * begin, so such a workspace counts only when there is no other. Of these the default one comes first, as it can be had
   * anew.
   */
  #recentWorkspace(): WorkspaceListItem | undefined {
    const { byId } = this.#parts.sessions.list.getSnapshot()
    const { items } = this.#parts.workspaces.list.getSnapshot()
    const there = items.filter((item) => !isWorkspaceGone(item))
    const former = items.filter(({ path }) => DEFAULT_FOLDER.test(path))
    let recent: { item: WorkspaceListItem; time: number } | undefined
    for (const item of [there, former, items].find(({ length }) => length) ?? []) {
      const times = item.sessionIds.flatMap((id) => byId[id]?.updatedAt ?? [])
      const time = times.length ? times.reduce((one, other) => Math.max(one, other)) : Date.parse(item.createdAt)
      if (!recent || time > recent.time) recent = { item, time }
    }
    return recent?.item
  }

  #areListsReady(): boolean {
    const { sessions, workspaces } = this.#parts
    return sessions.list.getSnapshot().phase === 'ready' && workspaces.list.getSnapshot().phase === 'ready'
  }

  #beginNavigation(): AbortSignal {
    return AbortSignal.any([this.#page.layout.beginNavigation(), this.#lifetime.signal])
  }

  #clearMainView(): void {
    this.#mainView.clear()
    this.#page.layout.selectPanel(null)
  }

  #reveal(): void {
    this.#page.layout.selectPanel(null)
    focusComposer()
  }

  #draftFailure(): Error {
    const message = this.#text('draft.initializationFailed')
    this.#parts.notify({ kind: 'createFailed', message })
    return new Error(message)
  }

  #creationMessage(error: unknown): string {
    const refusal = refusalOf(error, 'SessionCreateError')
    return refusal ? `${refusal.code}: ${this.#text(refusal.message)}` : this.#text(messageOf(error))
  }

  get #text(): Translate<Texts> {
    return this.#page.locale.bind(NS)
  }
}

/** Where the conversation was on the page already, nothing else brings the user back to writing. */
function focusComposer(): void {
  // The page may still show the conversation before.
  setTimeout(() => giveLetters(document.querySelector('[data-composer-card] textarea')))
}

function browsed<T>(answer: RemoteAnswer<T>): T {
  if (!answer.ok) throw new DirectoryBrowseError(answer.error)
  return answer.value
}
