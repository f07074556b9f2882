import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { buffer } from 'node:stream/consumers'
import { expect, onTestFinished, test, vi } from 'vitest'
import { scriptedEndpoint } from '../platform/host/kvr-llm/src/scripted-endpoint.ts'
import { type Desktop, machine, press } from './desktop.ts'

const inPage = (desktop: Desktop, source: string) => desktop.run(({ page }, text) => page()!.runScript(text), source)

/** The maker's end, which keeps what it is told. */
async function gateway() {
  const told: Record<string, FormDataEntryValue>[] = []
  const server = createServer(async (request, response) => {
    const headers = { 'content-type': request.headers['content-type']! }
    const form = await new Response(await buffer(request), { headers }).formData()
    told.push(Object.fromEntries(form))
    response.end('{"code":200}')
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void server.close().closeAllConnections())
  return { told, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}` }
}

test('an answer is liked, which the maker hears of, and is still liked after a restart', async () => {
  const endpoint = await scriptedEndpoint()
  onTestFinished(() => endpoint.close())
  endpoint.answer(() => ({ text: ['At 80 °C.'] }))
  const { told, url } = await gateway()
  const { start } = machine({
    KVR_LLM_BASE_URL: endpoint.baseUrl,
    KVR_LLM_MODEL: 'scripted',
    VELQUARIN_BASE_URL: url,
    VELQUARIN_ACCOUNT_ID: 'me',
    VELQUARIN_GATEWAY_API_KEY: 'key',
  })
  const first = await start()
  await first.healthy()
  await vi.waitFor(async () => {
    const write = `document.activeElement?.matches('[data-composer-card] textarea') && document.execCommand('insertText', false, 'How hot?')`
    expect(await inPage(first, write)).toBe(true)
  })
  await press(first, 'Send')
  await press(first, 'Good response')
  await press(first, 'Task result')
  await press(first, 'Submit')
  const liked = `!!document.querySelector('[aria-pressed=true][aria-label="Remove rating"]')`
  await vi.waitFor(async () => expect(await inPage(first, liked)).toBe(true))
  expect(told).toMatchObject([{ feedbackType: 'like', category: 'task-result' }])
  await first.stop()

  const second = await start()
  await second.healthy()
  await vi.waitFor(async () => {
    // What was said of an answer is asked for when somebody is about to judge it.
    const look = `{
      const answer = document.querySelector('[aria-label="Good response"]')
      if (answer) answer.focus()
      else [...document.querySelectorAll('[role=treeitem]')].find(({ innerText }) => /How hot/.test(innerText))?.click()
    }`
    await inPage(second, look)
    expect(await inPage(second, liked)).toBe(true)
  })
  await press(second, 'Remove rating')
  await vi.waitFor(async () => expect(await inPage(second, liked)).toBe(false))
  expect(told).toHaveLength(1)
})
