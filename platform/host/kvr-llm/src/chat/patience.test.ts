import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { askPatiently } from './patience.ts'
import { stream } from './played-server.ts'

test('a service that has answered before is waited for until there is a network again, a new one half a minute', async () => {
  let awayMs = 0
  const server = createServer(({ socket }, response) => {
    if (awayMs > 0) socket.destroy()
    else response.end(stream({ content: 'So.' }))
  })
  onTestFinished(() => void server.close())
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const ask = (isKnown: boolean) => {
    awayMs = 3_600_000
    const request = { model: { provider: 'mine', model: 'small' }, signal: new AbortController().signal }
    const pass = async (ms: number) => {
      awayMs -= ms
    }
    const target = { name: 'Mine', baseUrl, key: undefined }
    return askPatiently(target, '{}', { request, answered: () => undefined, isKnown }, pass)
  }
  await expect(ask(false)).rejects.toThrow('Mine cannot be reached')
  expect(awayMs).toBeGreaterThan(3_500_000)
  expect(await ask(true)).toHaveProperty('choices')
})
