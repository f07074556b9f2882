/*
 * Runs the policy in a real context whose plugin, settings, credentials and web service are mocks.
 * One test follows the configuration the web tools plugin receives while settings, keys and
 * readiness change; the other sends calls through the `tools/execute` waterfall and looks at what
 * gets through. The steps within a test build on each other, so their order matters.
 */
import { Context } from '@kestrove-ai/ravlin'
import { expect, onTestFinished, test, vi } from 'vitest'
import { installDesktopWebSearchPolicy } from './web-search-policy.ts'

const REFUSAL = 'Web tool is disabled or its selected provider has no configured credentials.'

/** A host whose web tools tell with which configuration they run. */
async function host(namespaces: Record<string, Record<string, unknown>>) {
  const ctx = new Context()
  onTestFinished(() => ctx.fiber.dispose())
  const configured = vi.fn(async (_reference: string) => ({ configured: false }))
  const ready = { search: vi.fn(async () => true), fetch: vi.fn(async () => true) }
  // Installed before the plugin, so that the plugin's first configuration already passes through
  // the policy.
  installDesktopWebSearchPolicy(ctx)
  const apply = vi.fn()
  await ctx.plugin({ name: 'tool-web', apply }, { fetch: true, other: 1 })
  // Knows `web_fetch` but not `web_search`, which makes the latter a tool that is switched off.
  ctx.provide('tools', { get: (name: string) => (name === 'web_fetch' ? {} : undefined) } as never)
  ctx.provide('credentials', { describe: configured } as never)
  ctx.provide('settings', { describe: () => Object.entries(namespaces).map(([ns, value]) => ({ ns, value })) } as never)
  return {
    ctx,
    configured,
    ready,
    provideWeb: () => ctx.provide('web', { searchReady: ready.search, fetchReady: ready.fetch } as never),
    // Writes into the same object that `settings.describe` reads, and then emits, so that the look
    // started by the event finds the new value.
    change: (ns: string, value: Record<string, unknown>) => {
      namespaces[ns] = value
      ctx.emit('settings/document-updated', ns)
    },
    // Waits, because a look and the update after it are asynchronous.
    runsWith: (config: unknown) => vi.waitFor(() => expect(apply.mock.lastCall![1]).toEqual(config)),
  }
}

const without = { search: false, fetch: true, other: 1 }
/**
 * Has no `search: true`: the policy adds a key just to switch something off.
 */
const withAll = { fetch: true, other: 1 }

test('search is offered once its provider has what it needs, and never longer', async () => {
  const { configured, ready, provideWeb, change, runsWith, ctx } = await host({
    web: { searchProvider: 'kestrove-official' },
    'web-search-kestrove': { apiKey: ' ' },
  })
  provideWeb()
  await runsWith(without)
  await vi.waitFor(() => expect(configured).toHaveBeenCalledWith('env:KESTROVE_API_KEY'))

  // The older look ends last, and has nothing to say any more.
  const late = Promise.withResolvers<{ configured: boolean }>()
  configured.mockReturnValueOnce(late.promise)
  ctx.emit('credentials/reference-updated', 'env:KESTROVE_API_KEY')
  // This newer look finds a key in the settings and does not ask `configured`, so the pending
  // answer stays with the older look.
  change('web-search-kestrove', { apiKey: 'key' })
  await runsWith(withAll)
  late.resolve({ configured: false })
  await late.promise
  await runsWith(withAll)

  change('web-search-kestrove', {})
  await runsWith(without)
  // Another provider needs no official key, so search comes back although the key is gone.
  change('web', { searchProvider: 'another' })
  await runsWith(withAll)
  // One provider says no and the other throws; both have to end as false.
  ready.search.mockResolvedValue(false)
  ready.fetch.mockRejectedValue(new Error('no answer'))
  ctx.emit('web/providers-changed')
  await runsWith({ search: false, fetch: false, other: 1 })
})

test('a call that comes all the same runs only with a provider that can answer for its conversation', async () => {
  const { ctx, ready, provideWeb } = await host({})
  const stop = new AbortController()
  const agent = { session: { request: { provider: 'model' } } }
  const run = (name: string) =>
    ctx.waterfall('tools/execute', { name, agent, signal: stop.signal }, async () => 'ran') as Promise<string>
  expect(await run('read')).toBe('ran')
  await expect(run('web_fetch')).rejects.toThrow(REFUSAL)
  provideWeb()
  expect(await run('web_fetch')).toBe('ran')
  expect(ready.fetch).toHaveBeenCalledWith('model')
  // It is switched off, however ready its provider is.
  await expect(run('web_search')).rejects.toThrow(REFUSAL)
  // The provider's own error, which quotes a key, must give way to the fixed refusal.
  ready.fetch.mockRejectedValueOnce(new Error('key sk-1 expired'))
  await expect(run('web_fetch')).rejects.toThrow(REFUSAL)
  // The call is stopped while readiness is being looked up, so the reason of the abort has to win
  // over the refusal.
  ready.fetch.mockImplementation(async () => {
    stop.abort(new Error('stopped'))
    return false
  })
  await expect(run('web_fetch')).rejects.toThrow('stopped')
})
