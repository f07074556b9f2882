import type { DesktopPage } from './page.ts'
import { fromBrowser } from './private-address.ts'

const NOTED_TIMEOUT_MS = 2000

interface Visit {
  id: number
  url: string
  title: string
}

type ShownPage = Pick<DesktopPage, 'opened' | 'url' | 'title' | 'destroyed'>

/** The documents that a page has shown, as the browser has noted them. */
export class PageHistory {
  readonly #page: ShownPage
  #entries: readonly Visit[] = []
  #index = 0
  #isNew = true
  /** Settles when the last reading has ended. */
  isRead: Promise<void> | undefined
  /** Called when the browser has noted another address or title. */
  noted = () => {}

  constructor(page: ShownPage) {
    this.#page = page
  }

  get entries(): readonly Visit[] {
    // The browser notes a title after the address.
    return this.#entries.map((entry, at) => (at === this.#index ? { ...entry, title: this.#page.title } : entry))
  }
  get index(): number {
    return this.#index
  }

  /** The document so many steps further, or back, where there is one. */
  at(steps: number): Visit | undefined {
    return this.#entries[this.#index + steps]
  }

  read(): Promise<void> {
    this.isRead = this.#read().catch(() => undefined)
    return this.isRead
  }

  /** Waits until the browser has noted the document that the page already tells of. */
  async #read() {
    const { session } = await this.#page.opened
    while (!this.#page.destroyed) {
      const noted = new Promise<boolean>((resolve) => {
        this.noted = () => resolve(true)
        setTimeout(resolve, NOTED_TIMEOUT_MS, false).unref()
      })
      // Refused while one process takes the page over from another.
      const found = await session.send('Page.getNavigationHistory').catch(() => undefined)
      if (found) {
        this.#entries = found.entries.map((entry: Visit) => ({ ...entry, url: fromBrowser(entry.url) }))
        this.#index = found.currentIndex
      }
      if (this.at(0)?.url === this.#page.url) break
      if (!(await noted)) break
    }
    if (!this.#isNew) return
    // Nothing leads back to the empty page that every window opens with.
    this.#isNew = false
    session.tell('Page.resetNavigationHistory')
    this.#entries = this.#entries.slice(this.#index)
    this.#index = 0
  }
}
