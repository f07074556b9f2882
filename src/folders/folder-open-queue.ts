import { folderKey } from './folder-launch.ts'

export interface FolderOpenRequest {
  id: number
  paths: readonly string[]
}

/**
 * Folders that the system has handed over, for the page to open when it is ready. Whatever it took once never comes
 * again: its workspace and conversation may be there already.
 */
export class DesktopFolderOpenQueue {
  readonly #platform: string
  readonly #listeners = new Set<() => void>()
  #pending: FolderOpenRequest[] = []
  #active: FolderOpenRequest | undefined
  #sequence = 0

  constructor(platform: string = process.platform) {
    this.#platform = platform
  }

  enqueue(paths: readonly string[]): void {
    if (!paths.length || (paths.length === 1 && this.#holds(paths[0]!))) return
    this.#sequence += 1
    this.#pending.push({ id: this.#sequence, paths: [...paths] })
    for (const listener of [...this.#listeners]) listener()
  }

  /** Nothing while the last one is still being opened. */
  take(): FolderOpenRequest | undefined {
    if (this.#active) return undefined
    this.#active = this.#pending.shift()
    return this.#active
  }

  complete(id: unknown): void {
    if (!this.#active || id !== this.#active.id) throw new Error('Invalid folder-open acknowledgement')
    this.#active = undefined
  }

  /** The page has gone. Answers whether it was opening something. */
  interrupt(): boolean {
    const interrupted = this.#active !== undefined
    this.#active = undefined
    return interrupted
  }

  /** Hears of every new request. */
  subscribe(listener: () => void): () => void {
    const call = () => listener()
    this.#listeners.add(call)
    return () => void this.#listeners.delete(call)
  }

  #holds(folder: string): boolean {
    const key = folderKey(folder, this.#platform)
    return [this.#active, ...this.#pending].some(
      (request) => request?.paths.length === 1 && folderKey(request.paths[0]!, this.#platform) === key,
    )
  }
}
