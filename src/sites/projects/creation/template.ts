import type { SiteProjectSettings } from 'kvr-plugin-velquarin-provider/contracts'
import { messageOf } from '../../../common/message-of.ts'
import { LocalSiteInstallError } from '../../errors.ts'
import type { UnfinishedWork } from '../unfinished-work.ts'
import { MadeProjects } from './made-projects.ts'
import type { ProjectCreationIdentity, ProjectCreationOperation } from './steps.ts'
import { isDesktopToolkitProject } from './toolkit.ts'
import { checkToolkitStyleRetry } from './toolkit-styles.ts'

/** Fills a new project from a template. Without one, a small starter is written. */
export interface SiteProjectSetup {
  captureIdentity(): ProjectCreationIdentity
  /** Answers the SHA-256 of each file that was written, by its relative path. */
  scaffold(
    root: string,
    name: string,
    operation: ProjectCreationOperation,
    settings: SiteProjectSettings,
  ): Promise<ReadonlyMap<string, string>>
  prepare(root: string, operation: ProjectCreationOperation): Promise<void>
  recover?(root: string, operation: ProjectCreationOperation): Promise<void>
}

/** The template of new projects, where there is one. */
export class ProjectTemplate {
  readonly #find: (() => SiteProjectSetup | undefined) | undefined
  readonly #unfinished: UnfinishedWork
  readonly #made: MadeProjects
  #setup: SiteProjectSetup | undefined

  constructor(find: (() => SiteProjectSetup | undefined) | undefined, unfinished: UnfinishedWork, home: string) {
    this.#find = find
    this.#unfinished = unfinished
    this.#made = new MadeProjects(home)
  }

  /** Whether new projects are made of one, be it ready or not. */
  get isExpected(): boolean {
    return this.#find !== undefined
  }

  /** Asks again until there is one. */
  setup(): SiteProjectSetup | undefined {
    this.#setup ??= this.#find?.()
    return this.#setup
  }

  /** From now on the project is completed without a question, also when this creation is interrupted. */
  async remember(root: string): Promise<void> {
    await this.#made.add(root)
  }

  /** Whether somebody else's project lacks what only its own script makes: the user has to want that. */
  async needsConsent(root: string): Promise<boolean> {
    if (!this.isExpected || (await this.#made.has(root))) return false
    // What is wrong with its records is told by the one who completes it.
    const isComplete = async () => !(await isDesktopToolkitProject(root)) || (await checkToolkitStyleRetry(root, true))
    return !(await isComplete().catch(() => false))
  }

  /** Completes what an interrupted creation has left out. Does nothing to other projects. */
  async recover(root: string, caller?: AbortSignal): Promise<void> {
    const ending = this.#unfinished.signal
    const signal = AbortSignal.any(caller ? [caller, ending] : [ending])
    try {
      if (!this.isExpected || !(await isDesktopToolkitProject(root))) return
      const setup = this.setup()
      if (!setup?.recover) return
      signal.throwIfAborted()
      await this.#unfinished.awaited(setup.recover(root, { signal, progress: () => undefined }))
    } catch (cause) {
      signal.throwIfAborted()
      // Only the user can do what it asks for.
      throw new LocalSiteInstallError(messageOf(cause), { cause })
    }
    ending.throwIfAborted()
  }
}
