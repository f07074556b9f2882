import { environmentCredential } from '@kestrove-ai/kvr-credentials'
import type { ConfigOf, Context } from '@kestrove-ai/ravlin'
import { defineConfig, live } from '@kestrove-ai/ravlin'
import { z } from 'zod'
import type { SearchResult } from './web.ts'

const MOST_RESULTS = 10

export const name = 'web-search-kestrove'
export const inject = ['web', 'credentials']
export const Config = defineConfig({
  /** A service that takes the words as `q` and answers with JSON: `results`, each with `title`, `url` and `content`. */
  endpoint: live(z.url({ protocol: /^https?$/ }).optional()),
  apiKey: live(z.string().optional()),
  apiKeyEnv: live(z.string().default('KESTROVE_API_KEY')),
})

/** The search provider "kestrove-official". */
export function apply(ctx: Context, config: ConfigOf<typeof Config>): void {
  const key = async () =>
    config.apiKey.get()?.trim() || (await ctx.credentials.resolve(environmentCredential(config.apiKeyEnv.get())))?.value
  const provider = {
    ready: async () => Boolean(config.endpoint.get() && (await key())),
    search: async (words: string, signal: AbortSignal) =>
      search(words, { endpoint: config.endpoint.get()!, key: await key(), signal }),
  }
  ctx.effect(() => ctx.web.registerSearch('kestrove-official', provider), 'web search kestrove-official')
}

const Answer = z.object({ results: z.array(z.unknown()) })
const Result = z.object({ title: z.string().min(1), url: z.url(), content: z.string().catch('') })

async function search(
  words: string,
  { endpoint, key, signal }: { endpoint: string; key?: string; signal: AbortSignal },
): Promise<SearchResult[]> {
  const url = new URL(endpoint)
  url.searchParams.set('q', words)
  const response = await fetch(url, { signal, headers: { accept: 'application/json', authorization: `Bearer ${key}` } })
  if (!response.ok) throw new Error(`The search service at ${url.host} answered with ${response.status}.`)
  const { data } = Answer.safeParse(await response.json().catch(() => undefined))
  if (!data) throw new Error(`The search service at ${url.host} gave an answer that nobody here understands.`)
  return data.results
    .flatMap((result) => Result.safeParse(result).data ?? [])
    .slice(0, MOST_RESULTS)
    .map(({ title, url, content }) => ({ title, url, snippet: content }))
}
