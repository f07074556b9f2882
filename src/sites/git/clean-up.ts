import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { rootKeyOf } from '../paths.ts'
import type { LocalSiteGitRuntime } from '../site.ts'
import { removeHalfObjects } from './change-folder.ts'
import { runLocalSiteGit } from './runner.ts'
import { unasked } from './trust/trust.ts'

interface Parts {
  git: () => LocalSiteGitRuntime
  /** Whether anybody is at work on the project. */
  isBusy: (root: string) => boolean
  /** For how long nobody must have come back. */
  pauseMs?: number
}

const PAUSE_MS = 30_000
const LONGEST_MS = 60 * 60_000
/** Whoever still writes an object does so more often. */
const LEFT_AFTER_MS = 10 * 60_000

/**
 * Has Git pack what gathers in the repositories of sites. That may take long, so it happens when nobody waits: it begins a
 * while after the last work, ends at once when somebody comes back, and ends with the application as every child does.
 */
export class GitCleanUps {
  readonly #parts: Parts
  readonly #planned = new Map<string, { abort: AbortController; done: Promise<void> }>()

  constructor(parts: Parts) {
    this.#parts = parts
  }

  /** Does this work in a repository without a clean-up beside it, and plans one for later. */
  async around<Result>(root: string, work: () => Promise<Result>): Promise<Result> {
    await this.#end(root)
    try {
      return await work()
    } finally {
      this.#plan(root)
    }
  }

  /** In place of the former one. Nothing is awaited in between: two works may end at the same time. */
  #plan(root: string): void {
    const key = rootKeyOf(root)
    const former = this.#planned.get(key)
    former?.abort.abort()
    const abort = new AbortController()
    const cleanUp = async () => {
      await former?.done
      await this.#run(root, abort.signal)
    }
    // Git says nothing that anybody could use, and the next work plans another one.
    const done = unasked(cleanUp).catch(() => undefined)
    this.#planned.set(key, { abort, done })
  }

  async #end(root: string): Promise<void> {
    const planned = this.#planned.get(rootKeyOf(root))
    planned?.abort.abort()
    await planned?.done
  }

  async #run(root: string, signal: AbortSignal): Promise<void> {
    const { git, isBusy, pauseMs = PAUSE_MS } = this.#parts
    do await delay(pauseMs, undefined, { signal, ref: false })
    while (isBusy(root))
    // Git itself would wait for weeks, and for many more commits than most sites ever get.
    const leftBefore = BigInt(Date.now() - LEFT_AFTER_MS) * 1_000_000n
    await removeHalfObjects(path.join(root, '.git'), ({ mtimeNs }) => mtimeNs < leftBefore).catch(() => undefined)
    await runLocalSiteGit(git(), ['-C', root, ...ONLY_OBJECTS, 'gc', '--auto', '--quiet'], root, {
      signal,
      interactive: false,
      confirmExit: true,
      timeoutMs: LONGEST_MS,
    })
  }
}

/** It may be killed at any time, and must not leave the lock of a reference behind. */
const ONLY_OBJECTS = [
  'gc.packRefs=false',
  'gc.reflogExpire=never',
  'gc.reflogExpireUnreachable=never',
  'gc.writeCommitGraph=false',
].flatMap((setting) => ['-c', setting])
