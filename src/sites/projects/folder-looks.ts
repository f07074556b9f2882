import { readdir } from 'node:fs/promises'
import { lateLooks, lookWithin, MOST_LATE } from '../../common/late-looks.ts'
import { isOutOfReach } from './project-folder.ts'

/** What lies in a folder, by name. */
export type FolderNames = readonly string[] | 'gone'

/** For so long a list waits for one folder. */
const PATIENCE_MS = 1_000

/**
 * Looks into the folders of sites, for lists that are asked for all the time. Some may lie on a drive that is gone: a folder
 * that was late comes last from then on, alone.
 */
export class FolderLooks {
  readonly #read: (folder: string) => Promise<string[]>
  readonly #patienceMs: number
  readonly #found = new Map<string, FolderNames>()
  readonly #underWay = new Map<string, Promise<true>>()
  /** By the time of their last look. */
  readonly #slow = new Set<string>()

  constructor(read: (folder: string) => Promise<string[]> = readdir, patienceMs = PATIENCE_MS) {
    this.#read = read
    this.#patienceMs = patienceMs
  }

  /** Goes by the last look where there is no answer in time, and leaves out what can't be told. */
  async look(folders: readonly string[]): Promise<ReadonlyMap<string, FolderNames>> {
    const slow = [...this.#slow].filter((folder) => folders.includes(folder))
    for (const folder of folders) {
      if (!slow.includes(folder) && lateLooks() < MOST_LATE) await this.#lookInto(folder)
    }
    for (const folder of slow) if (!lateLooks()) await this.#lookInto(folder)
    return this.#found
  }

  async #lookInto(folder: string): Promise<void> {
    // Several lists at once would each keep a thread waiting. Once that folder answers, it may have changed since.
    const former = this.#underWay.get(folder)
    const isThere = !former || (await lookWithin(former, this.#patienceMs))
    if (isThere && (await lookWithin(this.#begin(folder), this.#patienceMs))) this.#slow.delete(folder)
    else this.#slow.add(folder)
  }

  #begin(folder: string): Promise<true> {
    const look = this.#read(folder)
      .catch((failure) => (isOutOfReach(failure) ? 'gone' : undefined))
      .then((names): true => {
        this.#underWay.delete(folder)
        if (names) this.#found.set(folder, names)
        else this.#found.delete(folder)
        return true
      })
    this.#underWay.set(folder, look)
    return look
  }
}
