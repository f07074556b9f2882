import { createServer } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import type { AddressInfo, Server } from 'node:net'
import { installProxyPolicy } from '@kestrove-ai/kvr-http-proxy'
import { expect, onTestFinished, test, vi } from 'vitest'
import { localCertificate } from '../../../../maker/services/src/sites/certificate.ts'
import { askUntilAnswered } from './ask-until-answered.ts'
import { stream } from './played-server.ts'

const HOUR_MS = 3_600_000

async function listen(server: Server): Promise<string> {
  onTestFinished(() => void server.close())
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  return `127.0.0.1:${(server.address() as AddressInfo).port}`
}

/** Asks while the network is away for an hour, which passes in pauses alone. */
async function ask(baseUrl: string, isKnown: boolean, pass: (ms: number) => void, delayed?: () => void) {
  const request = { model: { provider: 'mine', model: 'small' }, signal: new AbortController().signal, delayed }
  const target = { name: 'Mine', baseUrl, key: undefined }
  const asking = { request, answered: () => undefined, isKnown, hasMoved: () => false }
  return askUntilAnswered(target, '{}', asking, async (ms) => pass(ms))
}

test('a service that has answered before is waited for until there is a network again, where the user is told of that', async () => {
  let awayMs = HOUR_MS
  const server = createServer(({ socket }, response) => {
    if (awayMs > 0) socket.destroy()
    else response.end(stream({ content: 'So.' }))
  })
  const baseUrl = `http://${await listen(server)}`
  const pass = (ms: number) => {
    awayMs -= ms
  }
  await expect(ask(baseUrl, false, pass, () => undefined)).rejects.toThrow('Mine cannot be reached')
  await expect(ask(baseUrl, true, pass)).rejects.toThrow('Mine cannot be reached')
  expect(awayMs).toBeGreaterThan(HOUR_MS - 120_000)
  expect(await ask(baseUrl, true, pass, () => undefined)).toHaveProperty('choices')
})

test('a service that is busy once it is back is asked again', async () => {
  let asked = 0
  const server = createServer(({ socket }, response) => {
    asked += 1
    if (asked < 100) socket.destroy()
    else if (asked < 104) response.writeHead(503).end()
    else response.end(stream({ content: 'So.' }))
  })
  const baseUrl = `http://${await listen(server)}`
  expect(
    await ask(
      baseUrl,
      true,
      () => undefined,
      () => undefined,
    ),
  ).toHaveProperty('choices')
})

test('a known service that breaks off after it has worked on a question is not asked all day', async () => {
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
  let asked = 0
  const server = createServer(({ socket }) => {
    asked += 1
    vi.advanceTimersByTime(20_000)
    socket.destroy()
  })
  const baseUrl = `http://${await listen(server)}`
  await expect(
    ask(
      baseUrl,
      true,
      () => undefined,
      () => undefined,
    ),
  ).rejects.toThrow('Mine cannot be reached')
  expect(asked).toBeLessThan(10)
})

test('the certificate of a hotel in the place of a known service is no last word', async () => {
  const baseUrl = `https://${await listen(createSecureServer(localCertificate()))}`
  let passed = 0
  const pass = (ms: number) => {
    passed += ms
    if (passed > HOUR_MS) throw new Error('an hour later')
  }
  await expect(ask(baseUrl, false, pass, () => undefined)).rejects.toThrow('does not trust the certificate')
  expect(passed).toBe(0)
  await expect(ask(baseUrl, true, pass, () => undefined)).rejects.toThrow('an hour later')
})

test('a service behind a proxy that has just ended is asked again, soon without it', async () => {
  const gone = createServer()
  const proxy = `http://${await listen(gone)}`
  await new Promise((resolve) => gone.close(resolve))
  const system = { httpProxy: proxy, bypass: [], bypassSimpleHostnames: false }
  onTestFinished(installProxyPolicy(system, {}, () => undefined))
  const pass = () => {
    throw new Error('a moment later')
  }
  await expect(ask('http://models.example/v1', false, pass)).rejects.toThrow('a moment later')
})
