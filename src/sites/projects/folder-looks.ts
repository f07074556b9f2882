import { readdir } from 'node:fs/promises'
import { isAbsent } from '../../common/regular-file.ts'
import { withinTime } from '../../common/within-time.ts'

/** What lies in a folder, by name. */
export type FolderNames = readonly string[] | 'gone'

/** For so long a list waits for one folder. */
const PATIENCE_MS = 1_000

/**
 * Looks into the folders of sites, for lists that are asked for all the time. A drive that is gone may take minutes to say
 * so, and each look at it keeps one of the four threads that read all files of the application. So never more than two
 * looks are late, and a folder that was late comes last from then on, alone.
 */
export class FolderLooks {
  readonly #read: (folder: string) => Promise<string[]>
  readonly #patienceMs: number
  readonly #found = new Map<string, FolderNames>()
  /** By the time of their last look. */
  readonly #slow = new Set<string>()
  #late = 0

  constructor(read: (folder: string) => Promise<string[]> = readdir, patienceMs = PATIENCE_MS) {
    this.#read = read
    this.#patienceMs = patienceMs
  }

  /** Goes by the last look where there is no answer in time, and leaves out what can't be told. */
  async look(folders: readonly string[]): Promise<ReadonlyMap<string, FolderNames>> {
    const slow = [...this.#slow].filter((folder) => folders.includes(folder))
    for (const folder of folders) if (!slow.includes(folder) && this.#late < 2) await this.#lookInto(folder)
    for (const folder of slow) if (!this.#late) await this.#lookInto(folder)
    return this.#found
  }

  async #lookInto(folder: string): Promise<void> {
    const look = this.#read(folder)
      .catch((failure) => (isAbsent(failure) ? 'gone' : undefined))
      .then((names) => void (names ? this.#found.set(folder, names) : this.#found.delete(folder)))
    const isAnswered = await withinTime(
      look.then(() => true),
      this.#patienceMs,
    )
    this.#slow.delete(folder)
    if (isAnswered) return
    this.#slow.add(folder)
    this.#late += 1
    void look.then(() => {
      this.#late -= 1
    })
  }
}
