import { spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { globSync, readFileSync, writeFileSync } from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { buffer } from 'node:stream/consumers'
import { strFromU8, unzipSync } from 'fflate'
import { expect, onTestFinished, test, vi } from 'vitest'
import { scriptedEndpoint } from '../platform/host/kvr-llm/src/scripted-endpoint.ts'
import { machine } from './desktop.ts'

const SECRET = 'hunter2-planted'

test('the diagnostics of a browser that has crashed hold its dump, but no secret of its environment or the logs', async () => {
  const { start, home, userData } = machine({ PLANTED_API_KEY: SECRET })
  const desktop = await start()
  await desktop.healthy()
  desktop.killBrowser('SIGSEGV')
  writeFileSync(path.join(userData, 'logs', 'kvr-2000-01-01.log'), `from an older version: password=${SECRET}\n`)
  const [dump] = await vi.waitFor(() => {
    const whole = globSync('Crashpad/{pending,completed}/*.dmp', { cwd: userData })
    expect(whole).toHaveLength(1)
    return whole
  })
  expect(readFileSync(path.join(userData, dump!)).includes(SECRET)).toBe(false)

  const env = { ...process.env, HOME: home, XDG_CONFIG_HOME: path.join(home, 'config') }
  const { status, stdout } = spawnSync('node', ['lib/bin.js', '--export-diagnostics'], { env, encoding: 'utf8' })
  expect(status).toBe(0)
  const files = unzipSync(readFileSync(stdout.trim()))
  const dumps = Object.keys(files).filter((name) => name.endsWith('.dmp'))
  expect(dumps.map((name) => strFromU8(files[name]!.subarray(0, 4)))).toContain('MDMP')
  expect(files).toMatchObject({ 'about.json': {}, 'logs/kvr-2000-01-01.log': {} })
  for (const [name, bytes] of Object.entries(files))
    expect([name, strFromU8(bytes, true).includes(SECRET)]).toEqual([name, false])
})

test('a conversation is downloaded and sent to the maker with how its requests to models fared', async () => {
  const endpoint = await scriptedEndpoint({ text: ['An answer'] })
  const received: { headers: http.IncomingHttpHeaders; form: FormData }[] = []
  const gateway = http.createServer(async (request, response) => {
    const type = request.headers['content-type']!
    const form = await new Response(await buffer(request), { headers: { 'content-type': type } }).formData()
    received.push({ headers: request.headers, form })
    response.end(JSON.stringify(received.length === 1 ? { code: 200 } : { code: 500, message: 'Not now' }))
  })
  gateway.listen(0, '127.0.0.1')
  await once(gateway, 'listening')
  onTestFinished(() => {
    endpoint.close()
    gateway.closeAllConnections()
    gateway.close()
  })
  const { start } = machine({
    KVR_LLM_BASE_URL: endpoint.baseUrl,
    KVR_LLM_MODEL: 'scripted',
    VELQUARIN_BASE_URL: `http://127.0.0.1:${(gateway.address() as AddressInfo).port}`,
    VELQUARIN_ACCOUNT_ID: 'me',
    VELQUARIN_GATEWAY_API_KEY: SECRET,
  })
  const desktop = await start()
  await desktop.healthy()
  const sessionId = await desktop.run(async ({ ctx }) => {
    const { agent } = await ctx.agents.create({ meta: { cwd: ctx.workspaceRegistry.list()[0]!.path } })
    const content = [{ type: 'text', text: 'A question' }]
    agent.followup({ id: 'first', role: 'user', content, source: { kind: 'user' } } as never)
    await agent.whenIdle()
    return agent.id
  })
  const inPage = (script: string) =>
    desktop.run(({ page }, source) => page()!.runScript<[number, string]>(source), script)

  const download = (query: string) =>
    inPage(`fetch('/api/session-log?${query}').then(async (answer) => [answer.status,
      answer.headers.get('content-type') === 'application/zip' ? (await answer.bytes()).toBase64() : await answer.text()])`)
  expect(await download('sessionId=none')).toEqual([404, 'session not found'])
  expect((await download(`sessionId=${sessionId}&includeDescendants=yes`))[0]).toBe(400)
  const [, zip] = await download(`sessionId=${sessionId}`)
  const files = unzipSync(Buffer.from(zip, 'base64'))
  const text = (name: string) => strFromU8(files[name]!)
  expect(text('session.jsonl')).toContain('A question')
  const observations = text('diagnostics/request-observations.jsonl')
    .trimEnd()
    .split('\n')
    .map((line) => JSON.parse(line))
  expect(observations.map(({ phase, outcome }) => [phase, outcome])).toEqual([
    ['started', null],
    ['finished', 'completed'],
  ])
  expect(Object.keys(observations[1])).toHaveLength(31)
  expect(JSON.parse(text('diagnostics/image-policy.json'))).toMatchObject({
    sessionId,
    diagnostics: { status: 'available' },
  })

  const rate = (feedback: object) =>
    inPage(`fetch('/api/desktop/session-feedback', { method: 'POST', body: ${JSON.stringify(JSON.stringify(feedback))} })
      .then(async (answer) => [answer.status, await answer.json()])`)
  expect(await rate({ sessionId, feedbackType: 'love' })).toEqual([400, { ok: false, message: '反馈参数不合法' }])
  expect(await rate({ sessionId, feedbackType: 'like', category: '', text: ' Good ' })).toEqual([200, { ok: true }])
  expect(await rate({ sessionId })).toEqual([502, { ok: false, message: 'Not now' }])
  const { headers, form } = received[0]!
  expect(headers).toMatchObject({ authorization: `Bearer ${SECRET}`, 'client-id': 'me' })
  expect([...form.keys()]).toEqual([
    'sessionId',
    'feedbackType',
    'clientPlatform',
    'clientVersion',
    'text',
    'sessionLog',
  ])
  const log = form.get('sessionLog') as File
  expect([log.name, Object.keys(unzipSync(await log.bytes()))[0]]).toEqual(['session-log.zip', 'session.jsonl'])
})
