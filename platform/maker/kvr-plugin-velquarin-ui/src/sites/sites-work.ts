import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import type { SiteRepairContext } from 'kvr-plugin-velquarin-provider/contracts'
import {
  accepted,
  askLocalSites,
  askSiteGit,
  type CloudSite,
  type EditorUpdate,
  type LocalSite,
  listLocalSites,
  type NewSite,
  type SetupOffer,
  type SiteAnswer,
} from './sites-api.ts'

/** What there is to say of a site beside its state. */
export interface Note {
  kind: 'busy' | 'refused' | 'told'
  /** Of a site that is not in the list yet. */
  title?: string
  /** Of a site in the making. The host lists it before it is ready. */
  root?: string
  /** The name of one of the page's texts, with what it is about. */
  say?: string
  values?: Record<string, string>
  /** Another one of the texts. */
  sayMore?: string
  /** In the host's words. */
  words?: string
  /** What the user may do about it; named like `say`. */
  action?: { label: string; run: () => void }
  /** Has an agent look into it. */
  help?: () => void
}

/** What the page around does for the sites. */
interface Surroundings {
  /** Brings a site to the user's eyes. */
  show(site: LocalSite): Promise<void>
  /** Takes it away from there. */
  hide(root: string): void
  /** Merges what both sides have. */
  save(site: LocalSite): void
  /** Tells an agent what has failed in this folder. The message may be the name of one of the page's texts. */
  askAgent(root: string, context: SiteRepairContext): Promise<void>
}

/** What an Astro configuration needs that can't be written for the user. */
export const EDITOR_LINES = `import astroVisualEditor from '@velquarin/astro-visual-editor'
integrations: [astroVisualEditor({ projectRoot: import.meta.dirname })],`

type EntryAction = 'start' | 'restart' | 'open'
type Notes = Readonly<Record<string, Note>>

const PROGRESS_MS = 500

/** Why a project can't be a site, by the host's names. */
const ISSUES: Record<string, string> = {
  'not-directory': 'issue.project',
  'missing-package-json': 'issue.project',
  'invalid-package-json': 'issue.project',
  'unsupported-site-framework': 'issue.framework',
  'unsupported-astro-version': 'issue.framework',
  'missing-dev-script': 'issue.script',
  'astro-not-installed': 'issue.packages',
  'missing-visual-editor-dependency': 'issue.packages',
  'visual-editor-not-installed': 'issue.packages',
  'unsupported-package-manager': 'issue.manager',
}

/** Of these, nothing can be made. */
const NO_PROJECT = ['not-directory', 'missing-package-json']

/** All that is under way with the sites of one account. It goes on when the user looks at something else. */
export class SitesWork {
  /** By the id of the site, or another key for one that has none yet. */
  readonly notes = createSnapshotStore<Notes>({})
  readonly #owner: string
  readonly #page: Surroundings

  constructor(owner: string, page: Surroundings) {
    this.#owner = owner
    this.#page = page
  }

  forget(key: string): void {
    this.#tell(key, undefined)
  }

  start(site: LocalSite): void {
    this.#go(site, ['start'])
  }

  restart(site: LocalSite): void {
    this.#go(site, ['restart'])
  }

  /** Starts the site when it does not run, and shows it. */
  open(site: LocalSite): void {
    const isRunning = site.runtime.status === 'running' || site.runtime.status === 'external-running'
    this.#go(site, isRunning ? ['open'] : ['start', 'open'])
  }

  /** Also one that is on its way up. */
  stop({ id, root }: LocalSite): void {
    const stop = async () => {
      await askLocalSites({ action: 'stop', id })
      this.#page.hide(root)
      return undefined
    }
    if (this.#isBusy(id)) stop().catch((error) => this.#tell(id, refusalOf(error)))
    else void this.#run(id, { say: 'state.stopping' }, stop)
  }

  remove({ id, root }: LocalSite): void {
    void this.#run(id, { say: 'removing' }, async () => {
      await askLocalSites({ action: 'remove', id })
      this.#page.hide(root)
      return undefined
    })
  }

  /** Takes back an exchange of packages that was interrupted. */
  recover({ id }: LocalSite): void {
    void this.#run(id, { say: 'recovering' }, async () => {
      const { status, message } = await askLocalSites({ action: 'recover-packages', id })
      if (status !== 'ready') throw new Error(message)
      return undefined
    })
  }

  /** Asks the user for the folder, which takes the place of the one that the site has `lost`. */
  add(lost?: LocalSite): void {
    const key = lost?.id ?? 'add'
    void this.#run(key, { say: 'choosing' }, async () => {
      const { status, issues = [], setup, root } = await askLocalSites({ action: 'add' })
      if (setup) return this.#noteOf(key, setup, () => void forgetLost(lost).catch(() => undefined))
      if (status === 'ready') await forgetLost(lost)
      if (status !== 'invalid') return undefined
      const reason = reasonOf(issues)!
      const say = ISSUES[reason]
      if (!root || NO_PROJECT.includes(reason)) return { kind: 'refused', say }
      return this.#refusal(key, { root, say, operation: 'dependencies' })
    })
  }

  /** Has an agent look into what has failed, in a conversation that the user then sees. */
  help(key: string, root: string, context: SiteRepairContext): void {
    void this.#run(key, { say: 'way.checking' }, async () => {
      try {
        await this.#page.askAgent(root, context)
        return undefined
      } catch (error) {
        return { ...refusalOf(error), help: () => this.help(key, root, context) }
      }
    })
  }

  clone({ siteId, name, repoUrl: remoteUrl, repoName, branch = 'master', provider }: CloudSite): void {
    const siteSlug = repoName ?? remoteUrl.replace(/^.*\/|\.git$/g, '')
    void this.#run(siteId, { title: name, say: 'cloning' }, async () => {
      const wish = { action: 'clone', siteSlug, name, remoteUrl, branch, provider }
      const { status, message } = await askLocalSites(wish)
      if (status !== 'cloned') throw new Error(message)
    })
  }

  /**
   * Takes what others have saved. Where both sides have something new, the user is led to a save, which merges that.
   * `again` asks for a sign-in also where the repository has refused the user.
   */
  pull(site: LocalSite, again = false): void {
    void this.#run(site.id, { say: 'pulling' }, async () => {
      const wish = { action: 'maintain', siteId: site.git?.owner?.siteId, ...(again && { retryAuthentication: true }) }
      const answer = await askSiteGit(wish)
      const refused = (label: string, run: () => void): Note => {
        return { kind: 'refused', words: answer.message, action: { label, run } }
      }
      if ('canRetryAuthentication' in answer) return refused('pull.signIn', () => this.pull(site, true))
      if ('integrationRoot' in answer) {
        return refused('save', () => {
          this.forget(site.id)
          this.#page.save(site)
        })
      }
      const { changed, setup } = accepted(answer)
      return setup ? this.#noteOf(site.id, setup) : { kind: 'told', say: changed ? 'pulled' : 'pulled.nothing' }
    })
  }

  /** Makes a copy that is here already the one of a cloud site. */
  link({ id, root }: LocalSite, { siteId }: CloudSite): void {
    void this.#run(id, { say: 'linking' }, async () => {
      accepted(await askSiteGit({ action: 'link', siteId, root }))
      return undefined
    })
  }

  /** Settles once the site has its folder, or with the reason why it gets none. */
  create(site: NewSite): Promise<string | undefined> {
    const { token, name, settings } = site
    const begun = Promise.withResolvers<string | undefined>()
    void this.#run(token, { title: name, say: 'stage.files' }, async () => {
      const attempt = { token, attemptId: crypto.randomUUID() }
      const cancel = () => void askLocalSites({ action: 'cancel-project', ...attempt })
      let answer = await askLocalSites({
        action: 'create-project',
        ...attempt,
        name,
        settings,
        ownerKey: this.#owner,
      })
      while (answer.status === 'creating' || answer.status === 'project-pending') {
        // Its details are Chinese in every language.
        const { stage = 'files', root } = answer
        const action = { label: 'cancel', run: cancel }
        this.#tell(token, { kind: 'busy', title: name, root, say: `stage.${stage}`, action })
        if (root) begun.resolve(undefined)
        answer = await soon({ action: 'project-progress', ...attempt })
      }
      const { status, reason, sites = [] } = answer
      begun.resolve(status === 'created' || answer.root ? undefined : answer.message)
      // What was stopped on its last steps is in the list already, to be started from there.
      const isListed = reason === 'cancelled' && sites.some(({ root }) => root === answer.root)
      if (status === 'created' || isListed) return undefined
      const again = { label: 'retry', run: () => void this.create(site) }
      return { kind: 'refused', words: answer.message, ...(answer.retryable && { action: again }) }
    }).finally(() => begun.resolve(this.notes.getSnapshot()[token]?.words))
    return begun.promise
  }

  /** Looks whether the site could have a newer editor. */
  checkEditor(site: LocalSite): void {
    const { id, root } = site
    void this.#run(id, { say: 'checking' }, async () => {
      const { update, setup } = await askLocalSites({ action: 'check-editor-update', root })
      if (setup) return this.#noteOf(id, setup, () => this.checkEditor(site))
      return update ? this.#noteOfUpdate(id, root, update) : { kind: 'told', say: 'editor.newest' }
    })
  }

  /** Each site does one thing at a time. What has failed says so, until the user does something else. */
  async #run(key: string, note: Omit<Note, 'kind'>, work: () => Promise<Note | undefined>): Promise<void> {
    if (this.#isBusy(key)) return
    const { title } = note
    this.#tell(key, { kind: 'busy', ...note })
    try {
      const last = await work()
      this.#tell(key, last && { title, ...last })
    } catch (error) {
      this.#tell(key, { title, ...refusalOf(error) })
    }
  }

  #isBusy(key: string): boolean {
    return this.notes.getSnapshot()[key]?.kind === 'busy'
  }

  #tell(key: string, note: Note | undefined): void {
    const { [key]: _last, ...others } = this.notes.getSnapshot()
    this.notes.set(note ? { ...others, [key]: note } : others)
  }

  #go(site: LocalSite, actions: EntryAction[]): void {
    const say = actions[0] === 'open' ? 'opening' : 'starting'
    void this.#run(site.id, { say }, () =>
      this.#enter(site, actions).catch(({ message: words }) =>
        this.#refusal(site.id, { root: site.root, words, operation: 'start' }),
      ),
    )
  }

  /** The host first tells how things stand, with a permit. What keeps the site closed ends it all. */
  async #enter(site: LocalSite, actions: EntryAction[]): Promise<Note | undefined> {
    const { id, root } = site
    let seen: SiteAnswer | undefined
    for (const action of actions) {
      const ask = () => askLocalSites({ action, id, ...(seen?.token && { preflightToken: seen.token }) })
      let answer = await ask()
      if (answer.status === 'entry-preflight' && answer.token) {
        seen = answer
        answer = await ask()
      }
      const { status, setup, site: found = site, message } = answer
      if (setup) return this.#noteOf(id, setup, () => this.#go(site, actions))
      if (status === 'open') await this.#page.show({ ...site, url: found.url })
      else if (status === 'not-running' || status === 'plugin-inactive') return { kind: 'refused', say: status }
      // The site's own state says why.
      else if (status === 'start-failed') return undefined
      else if (status !== 'ready') {
        return message
          ? this.#refusal(id, { root, words: message, operation: 'start' })
          : { kind: 'refused', say: 'changed' }
      }
    }
    // Whoever opens a site need not hear why there is nothing new.
    return seen?.update?.offer && this.#noteOfUpdate(id, root, seen.update)
  }

  /** `next` is what the user wanted, before packages were in the way. */
  #noteOf(key: string, offer: SetupOffer, next?: () => void): Note {
    const { token, root, kind, projectName, packageManager, runsScript, blockedReason } = offer
    const refusal = (words: string) => this.#refusal(key, { root, words, operation: 'dependencies' })
    if (blockedReason) return refusal(blockedReason)
    const install = () =>
      this.#run(key, { title: projectName, say: runsScript ? 'checking' : 'installing' }, async () => {
        const {
          status,
          message = '',
          configurationRequired,
        } = await askLocalSites({
          action: 'install-dependencies',
          token,
        })
        if (status !== 'installed') return refusal(message)
        return configurationRequired ? { kind: 'told', say: 'configure', values: { lines: EDITOR_LINES } } : undefined
      }).then(() => this.notes.getSnapshot()[key] || next?.())
    if (runsScript) {
      return {
        kind: 'told',
        title: projectName,
        say: 'script',
        action: { label: 'script.run', run: () => void install() },
      }
    }
    // A new copy has none yet, and others get theirs anew: to the user that is the same.
    const say = kind === 'sync-project-dependencies' ? 'install-project-dependencies' : kind
    return {
      kind: 'told',
      title: projectName,
      say,
      ...(kind === 'install-visual-editor' && packageManager === 'pnpm' && { sayMore: 'install.anew' }),
      action: { label: 'install', run: () => void install() },
    }
  }

  /** One that an agent can look into. */
  #refusal(key: string, { root, say, words, operation }: Refusal): Note {
    const help = () => this.help(key, root, { operation, message: words ?? say! })
    return { kind: 'refused', say, words, help }
  }

  #noteOfUpdate(key: string, root: string, update: EditorUpdate): Note {
    const { installedVersion: installed, latestVersion: latest, offer, blockedReason } = update
    if (!offer) return { kind: 'refused', words: blockedReason }
    const { token, nextDeclaredSpec: declared } = offer
    const run = () => this.#updateEditor(key, root, token, declared)
    const values = { installed, latest, declared: declared ?? '' }
    return { kind: 'told', say: declared ? 'editor.declare' : 'editor.newer', values, action: { label: 'update', run } }
  }

  #updateEditor(key: string, root: string, token: string, confirmedDeclaration: string | undefined): void {
    void this.#run(key, { say: 'checking' }, async () => {
      const attempt = { root, token, attemptId: crypto.randomUUID() }
      const cancel = () => void askLocalSites({ action: 'cancel-editor-update', ...attempt })
      let answer = await askLocalSites({ action: 'update-editor', ...attempt, confirmedDeclaration })
      while (answer.status === 'editor-updating') {
        this.#tell(key, { kind: 'busy', say: 'editor.updating', action: { label: 'cancel', run: cancel } })
        answer = await soon({ action: 'editor-update-progress', ...attempt })
      }
      const { status, message, installedVersion: installed = '' } = answer
      if (status !== 'editor-updated') return { kind: 'refused', words: message }
      return { kind: 'told', say: 'editor.updated', values: { installed } }
    })
  }
}

/** The host knows a linked site again by its repository, and any other one only by its folder. */
async function forgetLost(lost: LocalSite | undefined): Promise<void> {
  if (!lost || lost.git) return
  const isLeft = ({ id, directoryExists }: LocalSite) => id === lost.id && directoryExists === false
  if ((await listLocalSites()).some(isLeft)) await askLocalSites({ action: 'remove', id: lost.id })
}

interface Refusal extends Pick<Note, 'say' | 'words'> {
  root: string
  operation: SiteRepairContext['operation']
}

/** A missing package is no reason where none can be installed. */
function reasonOf(issues: string[]): string | undefined {
  return issues.find((issue) => ISSUES[issue] !== 'issue.packages') ?? issues[0]
}

function refusalOf(error: unknown): Note {
  return { kind: 'refused', words: (error as Error).message }
}

async function soon(wish: Parameters<typeof askLocalSites>[0]): Promise<SiteAnswer> {
  await new Promise((resolve) => setTimeout(resolve, PROGRESS_MS))
  return await askLocalSites(wish)
}
