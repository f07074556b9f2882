import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'

/** One answer of the endpoint; what is asked beyond the script gets a failure that says so. */
export interface Reply {
  text?: (string | Promise<string>)[]
  reasoning?: string
  calls?: { name: string; input: unknown }[]
  /** Leaves the answer open after its last word. */
  hang?: boolean
  /** Ends the connection without a word about the answer's end. */
  broken?: boolean
  finish?: string
  /** Sent as the whole body, whatever it is. */
  raw?: string
  refuse?: { status: number; message: string; headers?: Record<string, string> }
}

/** Titles are asked for whenever there is time, which no script can foresee. */
const ASKS_FOR_TITLE = /^(Create a concise title|Name the conversation)/

/** An endpoint of the chat-completions kind for tests: it answers what it was told to, in that order. */
export async function scriptedEndpoint(...replies: Reply[]) {
  const requests: { body: any; authorization: string | undefined }[] = []
  const looks: { url: string; authorization: string | undefined }[] = []
  const titles: string[] = []
  let offered: string[] | undefined
  let choose: ((body: any) => Reply) | undefined
  const server = createServer(async (request, response) => {
    if (request.method === 'GET') {
      looks.push({ url: request.url!, authorization: request.headers.authorization })
      const found = offered && request.url === '/v1/models'
      response.writeHead(found ? 200 : 404, { 'content-type': 'application/json' })
      response.end(JSON.stringify(found ? { data: offered!.map((id) => ({ id })) } : {}))
      return
    }
    let text = ''
    for await (const chunk of request) text += chunk
    const body = JSON.parse(text)
    if (!body.messages) {
      response.writeHead(404, { 'content-type': 'application/json' })
      response.end(JSON.stringify({ error: { message: 'Nothing is asked.' } }))
      return
    }
    const next = (): Reply | undefined => {
      if (ASKS_FOR_TITLE.test(body.messages[0].content))
        // With any other refusal it would be asked in more ways, which take answers from the script.
        return titles.length ? { text: titles.splice(0, 1) } : { refuse: { status: 402, message: 'no title' } }
      requests.push({ body, authorization: request.headers.authorization })
      return replies.shift() ?? choose?.(body)
    }
    const reply = next() ?? { refuse: { status: 400, message: 'the script is over' } }
    if (reply.refuse) {
      response.writeHead(reply.refuse.status, { 'content-type': 'application/json', ...reply.refuse.headers })
      response.end(JSON.stringify({ error: { message: reply.refuse.message } }))
      return
    }
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    if (reply.raw !== undefined) {
      response.end(reply.raw)
      return
    }
    const send = (delta: unknown, finish_reason: string | null = null) =>
      response.write(`data: ${JSON.stringify({ choices: [{ index: 0, delta, finish_reason }] })}\n\n`)
    if (reply.reasoning) send({ reasoning_content: reply.reasoning })
    for (const content of reply.text ?? []) send({ content: await content })
    for (const [index, { name, input }] of (reply.calls ?? []).entries()) {
      const [first, rest] = [JSON.stringify(input).slice(0, 5), JSON.stringify(input).slice(5)]
      send({ tool_calls: [{ index, id: `call-${index}`, function: { name, arguments: first } }] })
      send({ tool_calls: [{ index, function: { arguments: rest } }] })
    }
    if (reply.hang) return
    if (!reply.broken) {
      send({}, reply.finish ?? (reply.calls ? 'tool_calls' : 'stop'))
      response.write('data: [DONE]\n\n')
    }
    response.end()
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`
  return {
    baseUrl,
    /** With this an application begins with the endpoint's model. */
    environment: { KVR_LLM_BASE_URL: baseUrl, KVR_LLM_MODEL: 'scripted', KVR_LLM_API_KEY: 'key' },
    requests,
    /** The names of the next conversations; without one they keep their first words. */
    titles,
    /** What else than an answer was asked for. */
    looks,
    /** Lists these models; without it there is no list. */
    offer: (...models: string[]) => {
      offered = models
    },
    /** Adds to the script. */
    reply: (...more: Reply[]) => replies.push(...more),
    /** Answers by what is asked, once the script is over. */
    answer: (by: (body: any) => Reply) => {
      choose = by
    },
    close: () => {
      server.closeAllConnections()
      server.close()
    },
  }
}
