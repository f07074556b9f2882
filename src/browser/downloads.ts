import type { Download } from 'desktop-webview'
import { revealFile } from 'desktop-webview'
import type { DownloadState } from './browser-bridge-contract.ts'

/** Of those that have ended. */
const MOST_ENDED = 5

interface Entry {
  state: DownloadState
  download: Download
  /** Where it lies when it has come. */
  file?: string
}

/** What the user fetches from pages beside the conversation: it goes on when its page has closed. */
export class BrowserDownloads {
  readonly #changed: (all: readonly DownloadState[]) => void
  readonly #reveal: typeof revealFile
  readonly #entries = new Map<string, Entry>()
  #last = 0

  constructor(changed: (all: readonly DownloadState[]) => void, reveal = revealFile) {
    this.#changed = changed
    this.#reveal = reveal
  }

  get running(): readonly DownloadState[] {
    return this.#states().filter(({ status }) => status === 'running')
  }

  /** Settles when the file is there, or can't come any more. */
  async keep(download: Download): Promise<void> {
    this.#last += 1
    const id = String(this.#last)
    const state: DownloadState = { id, name: download.name, status: 'running', received: 0 }
    const entry: Entry = { state, download }
    this.#entries.set(id, entry)
    this.#tell()
    const release = download.watch((received, total) => {
      entry.state = { ...entry.state, received, total }
      this.#tell()
    })
    try {
      entry.file = await download.keep()
      entry.state = { ...entry.state, status: 'saved', place: entry.file }
    } catch {
      entry.state = { ...entry.state, status: 'failed' }
    }
    release()
    this.#forgetOldest()
    this.#tell()
  }

  /** Takes it off the list, and ends it if it still runs. */
  dismiss(id: string): void {
    const entry = this.#entries.get(id)
    if (!this.#entries.delete(id)) return
    if (entry?.state.status === 'running') entry.download.cancel()
    this.#tell()
  }

  async reveal(id: string): Promise<void> {
    const file = this.#entries.get(id)?.file
    if (file) await this.#reveal(file)
  }

  #states(): DownloadState[] {
    return [...this.#entries.values()].map(({ state }) => state)
  }

  #forgetOldest(): void {
    const ended = this.#states().filter(({ status }) => status !== 'running')
    for (const { id } of ended.slice(0, -MOST_ENDED)) this.#entries.delete(id)
  }

  #tell(): void {
    this.#changed(Object.freeze(this.#states()))
  }
}
