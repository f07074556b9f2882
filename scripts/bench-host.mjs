// What weeks of use cost the host, measured by the bench: many conversations, a long answer, and a large folder.
import { mkdirSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'

const WORDS = 'Some words of an answer that goes on and on, as answers do. '

/** A model whose answers have so many characters. */
export async function startModel(length) {
  const server = createServer(async (request, response) => {
    request.resume()
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    const say = (choice) => response.write(`data: ${JSON.stringify({ choices: [choice] })}\n\n`)
    const piece = WORDS.repeat(200)
    for (let sent = 0; sent < length; sent += piece.length) {
      say({ delta: { content: piece } })
      await sleep(20)
    }
    say({ delta: {}, finish_reason: 'stop' })
    response.end('data: [DONE]\n\n')
  })
  await new Promise((resolve) => server.listen(0, '127.0.0.1', resolve))
  const environment = {
    KVR_LLM_BASE_URL: `http://127.0.0.1:${server.address().port}/v1`,
    KVR_LLM_MODEL: 'bench',
    KVR_LLM_API_KEY: 'bench',
  }
  return { environment, stop: () => server.close() }
}

/** Megabytes that a page gets while an answer grows. Runs inside the application. */
export async function measureAnswer({ page }) {
  const bytes = await page().runScript(`new Promise((resolve) => {
    const socket = new WebSocket(new URL('/_kvr/connection', location.href))
    const call = (id, method, ...args) => socket.send(JSON.stringify({ type: 'call', id, remote: 'sessions', method, args }))
    let bytes = 0
    socket.onmessage = ({ data }) => {
      const { type, id, answer, data: update } = JSON.parse(data)
      if (type === 'host' && !socket.isAsked) {
        socket.isAsked = true
        call(1, 'create', {})
      } else if (type === 'result' && id === 1) {
        socket.send(JSON.stringify({ type: 'watch', id: 3, remote: 'sessions', stream: 'conversation', args: [answer.value] }))
        call(2, 'prompt', answer.value, { text: 'Tell me all' })
      } else if (type === 'event') {
        bytes += data.length
        if (update.event?.type === 'turn/end') resolve(bytes)
      }
    }
  })`)
  return (bytes / 1e6).toFixed(1)
}

/** Puts conversations of half a megabyte each into a home of the host. */
export function writeLongConversations(home, count) {
  const time = new Date().toISOString()
  for (let index = 0; index < count; index += 1) {
    const id = `long-${index}`
    const lines = [{ type: 'session', version: 4, id, createdAt: time }]
    for (let turn = 0; turn < 100; turn += 1) {
      const content = [{ type: 'text', text: `${turn} ${WORDS.repeat(80)}` }]
      const message = { id: `m${turn}`, role: 'assistant', provider: 'p', model: 'm', content }
      lines.push({ seq: turn + 1, time, type: 'assistant/message', data: { turn: `t${turn}`, message } })
    }
    const folder = path.join(home, 'sessions', '_no-cwd', id)
    mkdirSync(folder, { recursive: true })
    const text = lines.map((line) => `${JSON.stringify(line)}\n`).join('')
    writeFileSync(path.join(folder, 'session.v4.jsonl'), text, { mode: 0o600 })
  }
}

/** Megabytes in use in the main process some time after somebody has gone through all of them. Runs inside the application. */
export async function measureOpened({ ctx }) {
  const found = (await ctx.sessions.list()).filter(({ header }) => header.id.startsWith('long-'))
  const pause = (ms) => new Promise((resolve) => setTimeout(resolve, ms))
  for (const { header } of found) {
    await ctx.agents.open(header.id)
    await pause(50)
  }
  await pause(12_000)
  process.getBuiltinModule('node:v8').setFlagsFromString('--expose-gc')
  process.getBuiltinModule('node:vm').runInNewContext('gc')()
  // What has been freed the engine gives back only when the system needs it.
  const { heapUsed, external } = process.memoryUsage()
  return Math.round((heapUsed + external) / 1024 / 1024)
}

/** Puts as many small files into a folder, a hundred in each of its own. */
export function writeFiles(folder, count) {
  for (let index = 0; index < count; index += 1) {
    const parent = path.join(folder, `${Math.floor(index / 100)}`)
    if (index % 100 === 0) mkdirSync(parent, { recursive: true })
    writeFileSync(path.join(parent, `${index}.txt`), `${WORDS}\n`.repeat(50))
  }
}

/** Milliseconds in which an agent finds that a text is nowhere in its folder. Runs inside the application. */
export async function measureSearch({ ctx }) {
  const cwd = process.env.BENCH_FILES
  const { agent } = await ctx.agents.create({ meta: { cwd } })
  const began = performance.now()
  const signal = AbortSignal.timeout(300_000)
  const { result } = await ctx.tools.execute({
    callId: 'bench',
    name: 'search',
    input: { text: 'nowhere' },
    agent,
    signal,
  })
  if (result.failed || !result.content[0].text.startsWith('Nothing')) throw new Error(JSON.stringify(result.content))
  return Math.round(performance.now() - began)
}
