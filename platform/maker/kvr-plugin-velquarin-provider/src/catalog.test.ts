/*
 * Runs the catalog against a bare context, first with the real credentials and model plugins, then
 * with a hand-made `llm` service. Readings are asynchronous, so the tests wait for a snapshot
 * rather than look at once. The settings event sets off each later reading, and the environment is
 * put back after each test.
 */
import * as credentials from '@kestrove-ai/kvr-credentials'
import * as llm from '@kestrove-ai/kvr-llm'
import type { Plugin } from '@kestrove-ai/ravlin'
import { Context } from '@kestrove-ai/ravlin'
import { afterEach, expect, test, vi } from 'vitest'
import { modelCatalog } from './catalog.ts'

afterEach(() => vi.unstubAllEnvs())

test('the catalog lists what the user has set up and what the environment names, and follows the settings', async () => {
  vi.stubEnv('KVR_LLM_BASE_URL', 'https://models.test/v1')
  vi.stubEnv('KVR_LLM_MODEL', 'given')
  const ctx = new Context()
  const catalog = modelCatalog(ctx)
  const told = vi.fn()
  const stop = catalog.subscribeCatalogChanges(told)
  expect(catalog.catalogSnapshot()).toEqual({ status: 'loading', groups: [] })

  await ctx.plugin(credentials as Plugin)
  const host = await ctx.plugin(llm as Plugin)
  // The provider of the environment is named after the host in its base address, and its one model
  // has the same text as id and name.
  const given = { provider: 'environment', name: 'models.test', models: [{ id: 'given', name: 'given' }] }
  await vi.waitFor(() => expect(catalog.catalogSnapshot()).toEqual({ status: 'ready', groups: [given] }))
  expect(told).toHaveBeenCalledOnce()

  const models = [{ id: 'small', name: 'Small' }]
  await host.update({ providers: [{ id: 'own', name: 'Own', baseUrl: 'http://127.0.0.1/v1', models }] })
  // The catalog reads again on this event, and only when its argument is "llm".
  ctx.emit('settings/document-updated', 'llm')
  const own = { provider: 'own', name: 'Own', models }
  await vi.waitFor(() => expect(catalog.catalogSnapshot()).toEqual({ status: 'ready', groups: [given, own] }))
  stop()
  await host.dispose()
  expect(catalog.catalogSnapshot().status).toBe('loading')
  // One call for each of the two ready snapshots; the return to loading goes unheard because
  // `stop` ran before the host was disposed.
  expect(told).toHaveBeenCalledTimes(2)
})

test('a provider that does not answer takes none of the others along', async () => {
  const ctx = new Context()
  const catalog = modelCatalog(ctx)
  const provider = (id: string, models: () => Promise<{ id: string; name: string }[]>) => ({ id, name: id, models })
  const silent = provider('silent', () => Promise.reject(new Error('no answer')))
  const providers = [silent, provider('none', async () => [])]
  ctx.provide('llm', { providers: () => providers } as never)
  // One provider failed and the other offers nothing, so no group is left and the problem decides
  // the status.
  await vi.waitFor(() => expect(catalog.catalogSnapshot().status).toBe('error'))
  providers.push(provider('own', async () => [{ id: 'small', name: 'Small' }]))
  ctx.emit('settings/document-updated', 'llm')
  // With one group to offer the same failure becomes a mere warning, and "none" is missing without
  // one because an empty list is no problem.
  await vi.waitFor(() =>
    expect(catalog.catalogSnapshot()).toEqual({
      status: 'ready',
      groups: [{ provider: 'own', name: 'own', models: [{ id: 'small', name: 'Small' }] }],
      warning: 'silent: no answer',
    }),
  )
})
