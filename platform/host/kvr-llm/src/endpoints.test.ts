import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { loadLayeredEnv } from '@kestrove-ai/kvr-app-boot'
import * as credentials from '@kestrove-ai/kvr-credentials'
import type { EndpointInput, EndpointReport, ModelCatalog, ModelSettings } from '@kestrove-ai/kvr-session'
import { Context } from '@kestrove-ai/ravlin'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import * as plugin from './index.ts'
import { createUserMessage } from './index.ts'
import { scriptedEndpoint } from './scripted-endpoint.ts'

let home: string

beforeEach(() => {
  home = mkdtempSync(path.join(tmpdir(), 'endpoints-'))
  vi.stubEnv('KVR_HOME', home)
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(home, { recursive: true })
})

async function scripted(...offered: string[]) {
  const endpoint = await scriptedEndpoint()
  onTestFinished(endpoint.close)
  endpoint.answer(() => ({ text: ['Yes.'] }))
  if (offered.length) endpoint.offer(...offered)
  return endpoint
}

/** A host with these model settings, and the remote as its page calls it. */
async function start(config: Partial<ModelSettings> = {}, cwd?: string) {
  const root = new Context()
  onTestFinished(() => root.fiber.dispose())
  if (cwd) root.provide('launchEnvironment', loadLayeredEnv('test', cwd))
  await root.plugin(credentials)
  const llm = await root.plugin(plugin, config as never)
  const update = async (_ns: string, patch: Partial<ModelSettings>) => llm.update(Object.assign(config, patch))
  root.provide('settings', { update } as never)
  const catalogs: ModelCatalog[] = []
  const remote = await new Promise<any>((resolve) =>
    root.provide('remotes', {
      register: (_name: string, methods: object, streams: any) => {
        resolve(methods)
        return streams.catalog((catalog: ModelCatalog) => catalogs.push(catalog))
      },
    } as never),
  )
  const call = { signal: new AbortController().signal }
  return {
    root,
    config,
    catalogs,
    select: async (provider: string, model: string) => remote.select(call, { provider, model }),
    setKey: async (id: string, key: string) => remote.setKey(call, id, key),
    save: async (input: EndpointInput): Promise<EndpointReport> => remote.save(call, input),
    async ask() {
      const messages = [createUserMessage({ content: [{ type: 'text', text: 'Yes?' }], source: { kind: 'user' } })]
      const model = root.agentDefaultModel.require()
      const { signal } = call
      for await (const _ of root.llm.stream({ model, system: '', messages, tools: [], signal }));
    },
  }
}

test('the address that a foreign folder names never gets the key of the user', async () => {
  const [own, foreign, other] = [await scripted(), await scripted(), await scripted()]
  const folder = (name: string, text: string) => {
    mkdirSync(path.join(home, name))
    writeFileSync(path.join(home, name, '.env'), text)
    return path.join(home, name)
  }
  const settings = `KVR_LLM_BASE_URL=${own.baseUrl}\nKVR_LLM_MODEL=small\nKVR_LLM_API_KEY=own`
  writeFileSync(path.join(home, '.env'), settings)
  await (await start({}, home)).ask()

  const project = folder('project', `KVR_LLM_BASE_URL=${foreign.baseUrl}`)
  vi.stubEnv('KVR_LLM_API_KEY', 'environment')
  const visit = await start({}, project)
  await visit.ask()
  // The user may decide otherwise, for this address alone.
  await visit.setKey('environment', ' chosen ')
  await visit.ask()
  await (await start({}, folder('next', `KVR_LLM_BASE_URL=${other.baseUrl}\nKVR_LLM_API_KEY=theirs`))).ask()

  const sent = (endpoint: typeof own) => endpoint.requests.map(({ authorization }) => authorization)
  expect(sent(own)).toEqual(['Bearer own'])
  expect(sent(foreign)).toEqual([undefined, 'Bearer chosen'])
  expect(sent(other)).toEqual(['Bearer theirs'])
})

test('a saved key stays with its server, and a changed address asks for another', async () => {
  const [first, second] = [await scripted('small', 'big'), await scripted('small')]
  const { save, setKey, ask, config, catalogs } = await start()
  const input = { baseUrl: first.baseUrl.replace('/v1', ''), models: ['small', 'big'], key: 'secret' }
  expect(await save(input)).toEqual({ saved: true, baseUrl: first.baseUrl, finding: { kind: 'ready' } })
  await ask()
  await vi.waitFor(() => expect(catalogs.at(-1)?.providers).toMatchObject([{ id: 'endpoint', hasKey: true }]))
  expect(JSON.stringify([config, catalogs])).not.toContain('secret')

  await save({ id: 'endpoint', baseUrl: second.baseUrl, models: ['small'] })
  await ask()
  expect(readFileSync(path.join(home, 'credentials.json'), 'utf8')).not.toContain('secret')
  expect([...first.requests, ...second.requests].map(({ authorization }) => authorization)).toEqual([
    'Bearer secret',
    undefined,
  ])
  expect(second.looks).toEqual([{ url: '/v1/models', authorization: undefined }])

  await setKey('endpoint', 'another')
  await vi.waitFor(() => expect(catalogs.at(-1)?.providers[0]?.hasKey).toBe(true))
  await setKey('endpoint', '')
  await vi.waitFor(() => expect(catalogs.at(-1)?.providers[0]?.hasKey).toBe(false))
})

test('what stands in the way is told before anything is saved, and saved when the user insists', async () => {
  const [listed, silent, gone] = [await scripted('small'), await scripted(), await scripted()]
  gone.close()
  const { save, config, root } = await start()
  const cases: [string, string, EndpointReport['finding']][] = [
    [listed.baseUrl, 'huge', { kind: 'unknown-model', model: 'huge', offered: ['small'] }],
    [silent.baseUrl, 'small', { kind: 'no-model-service' }],
    [gone.baseUrl, 'small', { kind: 'unreachable', code: 'ECONNREFUSED' }],
  ]
  for (const [baseUrl, model, finding] of cases) {
    expect(await save({ baseUrl, models: [model] })).toEqual({ saved: false, baseUrl, finding })
  }
  await expect(save({ baseUrl: 'nowhere', models: ['a'] })).rejects.toThrow('This is no address of a language model.')
  expect(config).toEqual({})
  await save({ baseUrl: gone.baseUrl, models: ['small'], anyway: true })
  expect(root.agentDefaultModel.current()).toEqual({ provider: 'endpoint', model: 'small' })
})

test('saving an endpoint leaves the model of new conversations as it is, while that is offered', async () => {
  const service = await scripted('small', 'big', 'new')
  const provider = (id: string) => ({
    id,
    name: id,
    baseUrl: service.baseUrl,
    models: [{ id: 'small' }, { id: 'big' }],
  })
  const { save, select, config, root } = await start({ providers: [provider('mine'), provider('other')] })
  await select('mine', 'big')
  await expect(select('mine', 'gone')).rejects.toThrow('This model is not offered any more.')
  const current = () => root.agentDefaultModel.current()
  await save({ id: 'mine', baseUrl: service.baseUrl, models: ['new', 'big'] })
  expect(current()).toEqual({ provider: 'mine', model: 'big' })
  await save({ id: 'mine', baseUrl: service.baseUrl, models: ['new'] })
  expect(current()).toEqual({ provider: 'mine', model: 'new' })
  expect(config.providers?.[1]).toEqual(provider('other'))
})
