import path from 'node:path'
import type { LocalSiteProcessManager } from '../runtime/processes.ts'
import type { SiteOwnership } from '../sign-in.ts'
import type { LocalSiteGitRuntime, SiteOwnerKey } from '../site.ts'

/** Many services of the host come and go, so they are asked for at every use. */
export type Source<Value> = Value | (() => Value | undefined)

interface Parts {
  storagePath: string
  processes: Source<LocalSiteProcessManager> | undefined
  git: Source<LocalSiteGitRuntime> | undefined
  account: () => SiteOwnerKey | undefined
  ownership: SiteOwnership
}

/** What everything that is done to sites stands on: the person, and what the host lends. */
export class SitesBase {
  /** Of all that is remembered of sites. */
  readonly home: string
  /** The same after another sign-in of the same person. Nothing while nobody is signed in. */
  readonly account: () => SiteOwnerKey | undefined
  readonly ownership: SiteOwnership
  readonly #processes: Parts['processes']
  readonly #git: Parts['git']

  constructor({ storagePath, processes, git, account, ownership }: Parts) {
    this.home = path.dirname(storagePath)
    this.account = account
    this.ownership = ownership
    this.#processes = processes
    this.#git = git
  }

  isSignedIn(account: SiteOwnerKey | undefined): boolean {
    return account !== undefined && account === this.account()
  }

  /** Nothing before the host has what it needs, and at its end. */
  processes(): LocalSiteProcessManager | undefined {
    return lent(this.#processes)
  }

  processesOrThrow(): LocalSiteProcessManager {
    const processes = this.processes()
    if (!processes) throw new Error('local site process control is unavailable')
    return processes
  }

  /** What it starts ends with the sign-in for which it is asked for. */
  git(): LocalSiteGitRuntime {
    const runtime = lent(this.#git)
    if (!runtime) throw new Error('local site git runtime is unavailable')
    return this.ownership.runtime(runtime)
  }
}

function lent<Value>(source: Source<Value> | undefined): Value | undefined {
  return typeof source === 'function' ? (source as () => Value | undefined)() : source
}
