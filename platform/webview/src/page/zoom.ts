import type { OpenedPage } from '../browser/browser.ts'
import { pressCommand } from './keyboard.ts'

/** The browser's own steps around 100 %, which its zoom keys take. */
const FACTORS = [0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75]
const NATURAL = 4

/** How large a page is drawn. Only the browser's own keys change that, and it remembers it for every host. */
export class PageZoom {
  readonly #opened: Promise<OpenedPage>
  readonly #keysForBrowser: (on: boolean) => Promise<void>
  #level = 0
  /** Ends when the browser has heard every key so far. */
  #pressed: Promise<void> = Promise.resolve()

  /** `keysForBrowser` begins and ends that the page itself hears no keys. */
  constructor(opened: Promise<OpenedPage>, keysForBrowser: (on: boolean) => Promise<void>) {
    this.#opened = opened
    this.#keysForBrowser = keysForBrowser
  }

  get factor(): number {
    return FACTORS[NATURAL + this.#level]!
  }
  get level(): number {
    return this.#level
  }
  set level(level: number) {
    const wanted = Math.max(-NATURAL, Math.min(NATURAL, Math.round(level)))
    const steps = wanted - this.#level
    this.#level = wanted
    const keys = wanted ? Array(Math.abs(steps)).fill(steps > 0 ? '=' : '-') : ['0']
    this.#pressed = this.#pressed.then(() => this.#press(keys)).catch(() => undefined)
  }

  async read(): Promise<void> {
    const { session } = await this.#opened
    const { cssVisualViewport } = await session.send('Page.getLayoutMetrics')
    const distances = FACTORS.map((factor) => Math.abs(factor - cssVisualViewport.zoom))
    this.#level = distances.indexOf(Math.min(...distances)) - NATURAL
  }

  async #press(keys: string[]) {
    const { session } = await this.#opened
    await this.#keysForBrowser(true)
    for (const key of keys) await pressCommand(session, key)
    await this.#keysForBrowser(false)
  }
}
