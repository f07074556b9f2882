import type { SiteProjectSettings } from 'kvr-plugin-velquarin-provider/contracts'
import { messageOf } from '../../../common/message-of.ts'
import { LocalSiteInstallError } from '../../errors.ts'
import type { UnfinishedWork } from '../unfinished-work.ts'
import type { ProjectCreationIdentity, ProjectCreationOperation } from './steps.ts'
import { isDesktopToolkitProject } from './toolkit.ts'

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
  #setup: SiteProjectSetup | undefined

  constructor(find: (() => SiteProjectSetup | undefined) | undefined, unfinished: UnfinishedWork) {
    this.#find = find
    this.#unfinished = unfinished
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
