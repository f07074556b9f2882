import type {} from '@kestrove-ai/kvr-launch-environment'
import { Unanswered } from '@kestrove-ai/kvr-tools'
import type { Context, Live } from '@kestrove-ai/ravlin'
import type { WebPage } from './web-page.ts'
import { readWebPage } from './web-page.ts'

export interface SearchProvider {
  /** Whether it has what it needs to answer. */
  ready(): Promise<boolean>
  search(query: string, signal: AbortSignal): Promise<SearchResult[]>
}

export interface SearchResult {
  title: string
  url: string
  snippet: string
}

interface WebConfig {
  searchProvider: Live<string | undefined>
  fetchProvider: Live<string>
}

/** The service `web`: pages of the web as text, and searches through whoever offers them. */
export class Web {
  readonly #ctx: Context
  readonly #config: WebConfig
  readonly #searches = new Map<string, SearchProvider>()

  constructor(ctx: Context, config: WebConfig) {
    this.#ctx = ctx
    this.#config = config
  }

  registerSearch(name: string, provider: SearchProvider): () => void {
    if (this.#searches.has(name)) throw new Error(`web search ${name} is already registered`)
    this.#searches.set(name, provider)
    this.#ctx.emit('web/providers-changed')
    return () => {
      if (this.#searches.get(name) !== provider) return
      this.#searches.delete(name)
      this.#ctx.emit('web/providers-changed')
    }
  }

  /** Some hosts search with the credentials of the conversation's model, and are asked for each; this one never does. */
  async searchReady(_modelProvider?: string): Promise<boolean> {
    return (await this.#searchProvider()?.ready()) ?? false
  }

  async fetchReady(_modelProvider?: string): Promise<boolean> {
    return this.#config.fetchProvider.get() === 'http'
  }

  async search(query: string, signal: AbortSignal): Promise<SearchResult[]> {
    const provider = this.#searchProvider()
    if (!(await provider?.ready()))
      throw new Unanswered(
        'No search service is set up here. Name one in the settings, or open a page whose address is known.',
      )
    return provider!.search(query, signal)
  }

  fetch(address: string, signal: AbortSignal): Promise<WebPage> {
    return readWebPage(address, signal)
  }

  #searchProvider(): SearchProvider | undefined {
    const chosen =
      this.#config.searchProvider.get() ?? this.#ctx.get('launchEnvironment')?.get('KVR_WEB_SEARCH_PROVIDER')?.value
    return this.#searches.get(chosen ?? 'kestrove-official')
  }
}
