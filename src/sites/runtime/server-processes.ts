import { rm, rmdir } from 'node:fs/promises'
import path from 'node:path'
import type { SubprocessHandle } from '@kestrove-ai/kvr-subprocess'
import { rootKeyOf } from '../paths.ts'
import { processTreeExited, treeExit } from '../process-exit.ts'
import type { LocalSite, LocalSiteRuntime } from '../site.ts'
import { failureMessage, processFailureMessage } from './output.ts'
import { type OwnedProcess, requestEnd, runtimeUrl } from './owned-process.ts'
import { type AllocatePort, LocalSitePorts } from './ports.ts'
import { watchProject } from './project-watch.ts'

const FOLDER_GONE = 'local site folder has gone'
export const EXIT_UNCONFIRMED = 'local site process tree exit could not be confirmed'
export const STARTING: LocalSiteRuntime = Object.freeze({ status: 'starting', managed: true })

/** The dev servers that were started here, each with its port until nothing of its process tree is left. */
export class ServerProcesses {
  readonly #ports: LocalSitePorts
  readonly #active = new Map<string, OwnedProcess>()
  /** What is known of sites without a process of ours. */
  readonly observations = new Map<string, LocalSiteRuntime>()
  #isClosed = false

  constructor(allocatePort?: AllocatePort) {
    this.#ports = new LocalSitePorts(allocatePort)
  }

  get(siteId: string): OwnedProcess | undefined {
    return this.#active.get(siteId)
  }

  hasAny(): boolean {
    return this.#active.size > 0
  }

  runsIn(rootKey: string): boolean {
    return this.#active.values().some((owned) => owned.rootKey === rootKey)
  }

  /** `spawn` starts the server on the port that it gets, or answers nothing when that is no longer wanted. */
  async launch(
    site: LocalSite,
    rejectedPorts: ReadonlySet<number>,
    spawn: (port: number) => { runId: string; handle: SubprocessHandle } | undefined,
  ): Promise<OwnedProcess | undefined> {
    const port = await this.#ports.reserve(site.port, rejectedPorts)
    let spawned: ReturnType<typeof spawn>
    try {
      spawned = spawn(port)
    } finally {
      if (!spawned) this.#ports.release(port)
    }
    if (!spawned) return undefined
    const owned: OwnedProcess = {
      siteId: site.id,
      rootKey: rootKeyOf(site.root),
      ...spawned,
      port,
      startup: new AbortController(),
      runtime: { ...STARTING, port, url: runtimeUrl(port) },
      stopRequested: false,
    }
    this.#active.set(site.id, owned)
    this.observations.delete(site.id)
    void this.#watch(owned)
    this.#endWithFolder(owned, site.root)
    return owned
  }

  /** Ends a server that has not become ready, so that another one can be launched. */
  async giveUp(owned: OwnedProcess): Promise<void> {
    if (this.#active.get(owned.siteId) !== owned) return
    if (!owned.stopRequested) {
      owned.runtime = { ...owned.runtime, status: 'stopping' }
      requestEnd(owned)
    }
    if (await this.confirmExit(owned)) return
    const reason = 'local site process tree did not exit; port retry was cancelled'
    const message = owned.exitMessage ? `${owned.exitMessage}; ${reason}` : reason
    throw new Error(processFailureMessage(owned.handle, message))
  }

  /** Releases the process, or keeps it as failed while something of its tree may still run. */
  async confirmExit(owned: OwnedProcess, timeoutMs?: number): Promise<boolean> {
    const hasExited = await processTreeExited(owned.handle, timeoutMs)
    if (hasExited) this.#releaseExited(owned)
    else owned.runtime = { ...owned.runtime, status: 'failed', message: EXIT_UNCONFIRMED }
    return hasExited
  }

  /** From now on no end of a server is a failure. */
  async endAll(): Promise<void> {
    this.#isClosed = true
    const owned = [...this.#active.values()]
    owned.forEach(requestEnd)
    await Promise.all(owned.map((process) => this.confirmExit(process)))
  }

  /** A server whose folder was moved shows nothing any more, and makes another one in the old place. */
  #endWithFolder(owned: OwnedProcess, root: string): void {
    const endWatch = watchProject(root, () => {
      if (owned.stopRequested) return
      owned.exitMessage = FOLDER_GONE
      owned.runtime = { ...owned.runtime, status: 'failed', message: FOLDER_GONE }
      requestEnd(owned)
      treeExit(owned.handle)
        .then(() => removeCaches(root))
        .catch(() => undefined)
    })
    void owned.handle.done.catch(() => undefined).finally(endWatch)
  }

  async #watch(owned: OwnedProcess): Promise<void> {
    const { handle } = owned
    const exitMessage = await handle.done.then(
      ({ exitCode }) => `local site process exited${exitCode === null ? '' : ` with code ${exitCode}`}`,
      failureMessage,
    )
    if (!owned.stopRequested && !this.#isClosed) {
      owned.exitMessage = exitMessage
      owned.runtime = { ...owned.runtime, status: 'failed', message: processFailureMessage(handle, exitMessage) }
      requestEnd(owned)
    }
    owned.startup.abort()
    // After the time limit, too, the port and the site are free as soon as the tree has gone, and not before.
    if ((await this.confirmExit(owned)) || (await treeExit(handle))) this.#releaseExited(owned)
  }

  /** Only once nothing of the process tree is left. */
  #releaseExited(owned: OwnedProcess): void {
    const { siteId, exitMessage, handle, port } = owned
    if (this.#active.get(siteId) !== owned) return
    this.#active.delete(siteId)
    this.#ports.release(port)
    if (exitMessage === undefined || this.#isClosed) return void this.observations.delete(siteId)
    const message = processFailureMessage(handle, exitMessage)
    this.observations.set(siteId, { status: 'failed', managed: false, message })
  }
}

/** All that a dev server writes to where its project was. Whatever else has appeared there stays. */
async function removeCaches(root: string): Promise<void> {
  const packages = path.join(root, 'node_modules')
  for (const cache of [path.join(packages, '.vite'), path.join(root, '.astro')]) {
    await rm(cache, { recursive: true, force: true, maxRetries: 5 })
  }
  await rmdir(packages)
  await rmdir(root)
}
