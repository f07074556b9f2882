import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { loadLayeredEnv } from '@kestrove-ai/kvr-app-boot'
import * as credentials from '@kestrove-ai/kvr-credentials'
import type { EndpointInput, EndpointReport, ModelCatalog, ModelSettings } from '@kestrove-ai/kvr-session'
import { Context } from '@kestrove-ai/ravlin'
import { evaluated } from '@kestrove-ai/ravlin-plugin-loader'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { Played, PlayedRequest } from '../chat/played-server.ts'
import { playedServer } from '../chat/played-server.ts'
import * as plugin from '../index.ts'
import { createUserMessage } from '../index.ts'
import { scriptedEndpoint } from '../scripted-endpoint.ts'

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
  type Patch = Partial<ModelSettings>
  const update = async (_ns: string, patch: Patch | ((user: Patch) => Patch)) =>
    llm.update(evaluated(Object.assign(config, typeof patch === 'function' ? patch(config) : patch)))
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
  const { baseUrl } = first
  expect(await save(input)).toEqual({ saved: true, baseUrl, models: ['small', 'big'], finding: { kind: 'ready' } })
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
    [listed.baseUrl, '', { kind: 'unknown-model', model: '', offered: ['small'] }],
    [silent.baseUrl, 'small', { kind: 'no-model-service' }],
    [gone.baseUrl, 'small', { kind: 'unreachable', code: 'ECONNREFUSED' }],
  ]
  for (const [baseUrl, model, finding] of cases) {
    expect(await save({ baseUrl, models: model ? [model] : [] })).toEqual({ saved: false, baseUrl, finding })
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

/** What services answer to a look at them, and what is found. */
const LOOKS: [service: string, play: (request: PlayedRequest) => Played, key: string, finding: object][] = [
  ['with a bare list', () => ({ body: '["small"]' }), '', { kind: 'ready' }],
  ['with a list under another name', () => ({ body: '{"models":[{"name":"models/small"}]}' }), '', { kind: 'ready' }],
  [
    'without a list',
    ({ method }) => (method === 'POST' ? { status: 422, body: '{"detail":[]}' } : { status: 404, body: '' }),
    '',
    { kind: 'ready' },
  ],
  [
    'that calls a wrong key a bad request',
    () => ({ status: 400, body: '[{"error":{"message":"API key not valid."}}]' }),
    'x',
    { kind: 'key-refused' },
  ],
  ['whose key was copied with other words', () => ({ body: '["small"]' }), '密钥：x', { kind: 'key-refused' }],
  ['that is overloaded', () => ({ status: 503, body: '' }), '', { kind: 'busy' }],
  [
    'that wants its key in a field of its own',
    ({ headers }) =>
      headers['x-api-key'] === 'x'
        ? { body: '[{"id":"small"}]' }
        : { status: 401, body: '{"error":"x-api-key header is required"}' },
    'x',
    { kind: 'ready' },
  ],
  [
    'that refuses everything beside its /v1',
    ({ url }) => (url.startsWith('/v1') ? { body: '["small"]' } : { status: 403, body: '' }),
    '',
    { kind: 'ready' },
  ],
  ['that is a web page', () => ({ body: '<html>' }), '', { kind: 'no-model-service' }],
]

test.each(LOOKS)('a service %s', async (_, play, key, finding) => {
  const server = await playedServer(play)
  onTestFinished(server.close)
  const { save } = await start()
  expect(await save({ baseUrl: server.baseUrl.replace('/v1', ''), models: ['small'], key })).toMatchObject({ finding })
})

test('where the server has moved to on its own host counts, with the key, and is saved', async () => {
  const server = await playedServer(({ url, headers }) => {
    if (url.startsWith('/old')) return { status: 301, headers: { location: url.replace('/old', '/api') }, body: '' }
    return headers.authorization === 'Bearer x' ? { body: '["small"]' } : { status: 401, body: '{}' }
  })
  onTestFinished(server.close)
  const { save, config } = await start()
  const baseUrl = server.baseUrl.replace('/v1', '/api/v1')
  expect(await save({ baseUrl: baseUrl.replace('/api', '/old'), models: ['small'], key: 'x' })).toMatchObject({
    baseUrl,
  })
  expect(config.providers![0]!.baseUrl).toBe(baseUrl)
})

test('a server of the own network is found without its scheme', async () => {
  const server = await scripted('small')
  const { save } = await start()
  const baseUrl = server.baseUrl.replace('http:', 'https:')
  expect(await save({ baseUrl, models: ['small'] })).toMatchObject({ saved: false, finding: { kind: 'unreachable' } })
  expect(await save({ baseUrl, isGuess: true, models: ['small'] })).toMatchObject({
    saved: true,
    baseUrl: server.baseUrl,
  })
})

test('a model may be called by its short name, and of many the most similar come first', async () => {
  const names = [
    'anna/tea',
    'openai/gpt-4',
    'openai/gpt-5',
    'openai/gpt-5-mini',
    'models/gem-2',
    'llama3.2:latest',
    'a/x',
    'b/x',
  ]
  const server = await scripted(...names)
  const { save, config } = await start()
  const saved = await save({ baseUrl: server.baseUrl, models: ['gpt-5', 'gem-2', 'llama3.2'] })
  expect(saved.models).toEqual(['openai/gpt-5', 'models/gem-2', 'llama3.2:latest'])
  expect(config.providers![0]!.models.map(({ id }) => id)).toEqual(saved.models)
  const { finding } = await save({ baseUrl: server.baseUrl, models: ['gpt5'] })
  expect(finding).toMatchObject({ kind: 'unknown-model', offered: expect.arrayContaining(names) })
  expect((finding as { offered: string[] }).offered[0]).toBe('openai/gpt-5')
  expect((await save({ baseUrl: server.baseUrl, models: ['x'] })).finding).toMatchObject({ kind: 'unknown-model' })
})

test('what came into the settings by hand stays, and nobody is overruled unasked', async () => {
  const server = await scripted('small', 'big')
  const { save, config, root } = await start()
  await save({ baseUrl: server.baseUrl, models: ['small'] })
  // The file is changed while the host still knows the former state.
  const known = structuredClone(config.providers!)
  const baseUrl = { __jsExpr: JSON.stringify(server.baseUrl) } as unknown as string
  const byHand = { id: 'hand', name: 'Hand', baseUrl, models: [{ id: 'big' }] }
  config.providers = [byHand, ...known]
  const input = { id: 'endpoint', baseUrl: server.baseUrl, models: ['big'] }
  expect(await save(input)).toMatchObject({ saved: true })
  expect(config.providers).toMatchObject([byHand, { id: 'endpoint', models: [{ id: 'big' }] }])
  expect(root.agentDefaultModel.current()?.provider).toBe('endpoint')

  config.providers = [byHand, { ...config.providers![1]!, baseUrl: 'https://elsewhere.example.com' }]
  const finding = { kind: 'changed', address: 'https://elsewhere.example.com', models: ['big'] }
  expect(await save({ ...input, models: ['small'] })).toMatchObject({ saved: false, finding })
  expect(root.llm.providers()).toHaveLength(2)
  await save({ ...input, models: ['small'], anyway: true })
  expect(config.providers).toMatchObject([byHand, { baseUrl: server.baseUrl, models: [{ id: 'small' }] }])
  expect(await save({ ...input, id: 'hand' })).toMatchObject({ saved: true })
})
