/*
 * Follows conversations in the running application: deleting, stopping, taking a message back,
 * failures, web search, titles and scrolling. Apart from the long one, which is given its past
 * when it is created, they start through `converse`, which hands the message to the agent without
 * the composer. The outcome is compared from up to three sides: what the endpoint was sent, what
 * the services on `ctx` know and what the page shows. The agent asks the model on its own as soon
 * as it has a message, so replies have to be set before.
 */
import { once } from 'node:events'
import { globSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { scriptedEndpoint } from '../platform/host/kvr-llm/src/scripted-endpoint.ts'
import { type Desktop, machine, press } from './desktop.ts'

/**
 * To be called within a test, as `onTestFinished` ties the closing of the endpoint to the test
 * that runs.
 */
async function withModel() {
  const endpoint = await scriptedEndpoint()
  onTestFinished(() => void endpoint.close())
  return {
    endpoint,
    ...machine(endpoint.environment),
  }
}

/** Asks a private route as the page does. */
async function post(desktop: Desktop, route: string, body: unknown): Promise<[number, unknown]> {
  // The body is stringified by itself and again with the options: the options become source text
  // in the page, while the route has to receive the body as JSON.
  const sent = JSON.stringify({
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(body),
  })
  const ask = `fetch('${route}', ${sent}).then(async (answer) => [answer.status, await answer.text()])`
  const [status, text] = (await desktop.run(
    ({ page }, source) => page()!.runScript<[number, string]>(source),
    ask,
  )) as [number, string]
  // An empty answer stays an empty string, as `JSON.parse` would throw on it.
  return [status, text && JSON.parse(text)]
}

/** Starts a conversation in the first workspace. */
const converse = (desktop: Desktop, text: string) =>
  desktop.run(async ({ ctx }, words) => {
    // The conversation joins its workspace before it gets a message, so it has its place there
    // when the agent sets to work. The text doubles as the message's id.
    const workspace = ctx.workspaceRegistry.list()[0]!
    const { agent } = await ctx.agents.create({ meta: { cwd: workspace.path } })
    await workspace.attachSession(agent.id)
    agent.followup({
      id: words,
      role: 'user',
      content: [{ type: 'text', text: words }],
      source: { kind: 'user' },
    } as never)
    return agent.id
  }, text)

/** The menu of a conversation in the sidebar, which is closed in a small window. */
const openMenu = (desktop: Desktop, title: string) =>
  vi.waitFor(async () => {
    // Repeated until the row is there, as the click may only just have opened the sidebar. The
    // braces keep `row` local, so the source can run again in the same page. A row's text can
    // begin with a state, so just its end is compared. The title stands in single quotes and must
    // not contain one.
    const source = `{
      document.querySelector('[data-sidebar-collapsed] .kvr-sidebar-head button')?.click()
      const row = [...document.querySelectorAll('[role=treeitem]')].find((one) => one.innerText.endsWith('${title}'))
      row?.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true }))
      !!row
    }`
    expect(await desktop.run(({ page }, script) => page()!.runScript(script), source)).toBe(true)
  })

const known = (desktop: Desktop) =>
  desktop.run(async ({ ctx }) => {
    // Blank conversations are left out, so the ids can be compared exactly with those that were
    // given a message.
    const sessions = (await ctx.sessions.list()).filter(({ blank }) => !blank).map(({ header }) => header.id)
    return { sessions, attached: ctx.workspaceRegistry.list().flatMap(({ sessionIds }) => sessionIds) }
  })

test('a conversation that is deleted while its agent works is gone for good, and so is one whose deletion was interrupted', async () => {
  const { endpoint, userData, start } = await withModel()
  // Hanging replies keep all three agents at work, so the deletion meets one that is busy.
  endpoint.answer(() => ({ text: ['Well'], hang: true }))
  const first = await start()
  await first.healthy()
  const [deleted, interrupted, kept] = [
    await converse(first, 'a'),
    await converse(first, 'b'),
    await converse(first, 'c'),
  ]
  await vi.waitFor(() => expect(endpoint.requests).toHaveLength(3))

  const route = '/api/desktop/sessions/delete'
  // An id that would lead out of its folder as a path is refused before anything is deleted.
  expect(await post(first, route, { sessionId: '../a' })).toEqual([400, { error: 'invalid session id' }])
  await openMenu(first, 'a')
  await press(first, 'Delete session for good')
  await press(first, 'Delete')
  const completedBy = (desktop: Desktop) => desktop.run(({ ctx }) => ctx.desktopSessionDeletion.listCompleted('test'))
  // The journal is read right after this, and its record has to say `done` by then.
  await vi.waitFor(async () => expect(await completedBy(first)).toHaveLength(1))
  const [journal] = globSync('**/session-deletions.json', { cwd: userData }).map((file) => path.join(userData, file))
  const records = JSON.parse(readFileSync(journal!, 'utf8'))
  expect(records).toMatchObject([{ sessionId: deleted, state: 'done' }])
  // The power goes right after the intent to delete another one was written.
  await first.stop('SIGKILL')
  // No plugin is to blame for that.
  rmSync(path.join(userData, 'startup-recovery'), { recursive: true })
  // Made from the finished record, so that it has the same fields, with the other conversation's
  // id and the state `pending`. It is written while the application is down, and so stands for a
  // deletion that got no further than its intent.
  const pending = { ...records[0], sessionId: interrupted, operationId: '0'.repeat(36), state: 'pending' }
  writeFileSync(journal!, JSON.stringify([...records, pending]))

  const second = await start()
  await second.healthy()
  // The second start has to carry out the pending deletion by itself: nobody asks for it here. The
  // conversation must be gone from the sessions as well as from its workspace.
  await vi.waitFor(async () => {
    const { sessions, attached } = await known(second)
    expect(sessions).toEqual([kept])
    expect(attached).not.toContain(interrupted)
  })
  // Nothing may be left below any folder that bears one of the two ids.
  expect(globSync(`**/{${deleted},${interrupted}}/**`, { cwd: userData })).toEqual([])
  expect((await completedBy(second)).map(({ sessionId }) => sessionId)).toEqual([deleted, interrupted])
  await second.stop()

  // Valid JSON, but no list of records. The application has to start and delete all the same, and
  // keeps the file under a name with `.damaged-`.
  writeFileSync(journal!, '{}')
  const third = await start()
  await third.healthy()
  expect(await post(third, route, { sessionId: kept })).toEqual([200, { deleted: true }])
  expect((await known(third)).sessions).toEqual([])
  expect(globSync(`${journal}.damaged-*`)).toHaveLength(1)
})

test('a stop ends everybody who works for the conversation, and nothing wakes it until the user writes again', async () => {
  const { endpoint, start } = await withModel()
  // Four requests come of this. The first holds only `delegate` and is answered with two
  // `subagent` calls; the two subagents ask with `one` and `two` and hang; the fourth is the first
  // agent again, now with `Started as session` in its messages, and hangs too. That text has to be
  // looked for first, as the fourth request still contains `delegate`.
  endpoint.answer(({ messages }) => {
    const said = JSON.stringify(messages)
    if (said.includes('Started as session') || !said.includes('delegate')) return { text: ['Well'], hang: true }
    return { calls: ['one', 'two'].map((title) => ({ name: 'subagent', input: { title, prompt: title } })) }
  })
  const desktop = await start()
  await desktop.healthy()
  const id = await converse(desktop, 'delegate')
  await vi.waitFor(() => expect(endpoint.requests).toHaveLength(4))
  const state = await desktop.run(async ({ ctx }, session) => {
    const agent = ctx.agents.get(session)!
    const later = { id: 'later', role: 'user', content: [{ type: 'text', text: 'later' }], source: { kind: 'user' } }
    agent.followup(later as never)
    // Collected before the stop, since afterwards the status no longer tells who belonged to it.
    // It is the agent and its two subagents, hence `family: 3`.
    const family = ctx.agents.list().filter(({ status }) => status === 'running')
    agent.cancel({ kind: 'user' }, { keepInbox: true })
    await Promise.all(family.map((one) => one.whenIdle()))
    // One more round of the event loop gives anything that would wake an agent its chance before
    // the running ones are counted.
    await new Promise((resolve) => setImmediate(resolve))
    const running = ctx.agents.list().filter(({ status }) => status === 'running')
    return {
      family: family.length,
      running: running.length,
      waiting: agent.inbox.nextTurn.map((message) => message.id),
    }
  }, id)
  expect(state).toEqual({ family: 3, running: 0, waiting: ['later'] })
  // Still the four from before: after the stop nobody has asked the model again, though `later` is
  // waiting.
  expect(endpoint.requests).toHaveLength(4)
})

test('the arrow up takes back what the user has written last, and leaves a task that waits in its place', async () => {
  const { endpoint, start } = await withModel()
  // The open question keeps the agent from ending its turn, so the two messages that follow stay
  // in the inbox.
  endpoint.answer(() => ({ calls: [{ name: 'ask_user', input: { questions: [{ question: 'Which colour?' }] } }] }))
  const desktop = await start()
  await desktop.healthy()
  const id = await converse(desktop, 'begin')
  // The task's message comes after the user's. Taking back simply the newest one would fetch `of a
  // task`, so the arrow has to go by who wrote it.
  await desktop.run(({ ctx }, session) => {
    for (const [text, kind] of [
      ['mine', 'user'],
      ['of a task', 'task'],
    ])
      ctx.agents
        .get(session)!
        .followup({ id: text!, role: 'user', content: [{ type: 'text', text: text! }], source: { kind: kind! } })
  }, id)
  const page = (source: string) => desktop.run(({ page }, script) => page()!.runScript(script), source)
  // The row is clicked on each try, as it may not be in the sidebar yet at the first.
  await vi.waitFor(async () => {
    const open = `[...document.querySelectorAll('[role=treeitem]')].find((row) => row.innerText.includes('begin'))?.click()`
    expect(await page(`${open}; document.querySelectorAll('.kvr-waiting').length`)).toBe(2)
  })
  // Somebody may take it for the answer.
  await vi.waitFor(async () =>
    expect(await page(`document.querySelector('.kvr-waiting').innerText`)).toContain('until you have answered'),
  )
  // Two messages wait, but just one can be edited.
  const pencils = `document.querySelectorAll('.kvr-waiting [aria-label=Edit]').length`
  expect(await page(pencils)).toBe(1)
  await page(`{
    const field = document.querySelector('[data-composer-card] textarea')
    field.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowUp', bubbles: true, cancelable: true }))
  }`)
  await vi.waitFor(async () =>
    expect(await page(`document.querySelector('[data-composer-card] textarea').value`)).toBe('mine'),
  )
  const waiting = await desktop.run(
    ({ ctx }, session) => ctx.agents.get(session)!.inbox.nextTurn.map((message) => message.id),
    id,
  )
  // The message has moved to the composer and no longer waits, so it can't be sent twice.
  expect(waiting).toEqual(['of a task'])
})

test('a failure is told in the language of the window, also when that changes', async () => {
  // Nobody answers at this address.
  const desktop = await machine({ KVR_LLM_BASE_URL: 'http://127.0.0.1:9/v1', KVR_LLM_MODEL: 'away' }).start()
  await desktop.healthy()
  await converse(desktop, 'Hello')
  // The first tries may find no failure; they open the conversation and yield undefined, and a
  // later one reads the text.
  const told = `{
    document.querySelector('[data-sidebar-collapsed] .kvr-sidebar-head button')?.click()
    const failure = document.querySelector('.kvr-turn-error p')
    if (!failure) [...document.querySelectorAll('[role=treeitem]')].find((one) => one.innerText.endsWith('Hello'))?.click()
    failure?.innerText
  }`
  // Nothing is sent between the two languages, so one and the same failure has to change its
  // wording with the setting.
  for (const [preference, text] of [
    ['zh', '无法连接到 127.0.0.1:9（http://127.0.0.1:9/v1）。'],
    ['de', '127.0.0.1:9 ist unter http://127.0.0.1:9/v1 nicht erreichbar.'],
  ]) {
    await desktop.run(({ ctx }, preference) => ctx.settings.update('ui-locale', { preference }), preference)
    await vi.waitFor(async () => {
      expect(await desktop.run(({ page }, script) => page()!.runScript(script), told)).toBe(text)
    })
  }
})

test('an agent searches the web as soon as a search service is named, and is not told of what cannot work', async () => {
  const { endpoint, start } = await withModel()
  // Answers in the form of a search service, and with 401 unless the key set below is sent. The
  // `null` among the results has to be passed over.
  const service = createServer((request, response) => {
    const { searchParams } = new URL(request.url!, 'http://localhost')
    const isAllowed = request.headers.authorization === 'Bearer search key'
    const results = [{ title: `About ${searchParams.get('q')}`, url: 'https://tea.example/', content: 'Green.' }, null]
    response.writeHead(isAllowed ? 200 : 401).end(JSON.stringify({ results }))
  })
  service.listen(0, '127.0.0.1')
  // Port 0 lets the system pick a free one, which `address()` can't tell before the server
  // listens.
  await once(service, 'listening')
  onTestFinished(() => void service.close())
  // Names of the web tools that the request with this index offered to the model.
  const offered = (index: number) =>
    endpoint.requests[index]!.body.tools.map((tool: { function: { name: string } }) => tool.function.name).filter(
      (name: string) => name.startsWith('web_'),
    )

  const desktop = await start()
  await desktop.healthy()
  endpoint.reply({ text: ['No.'] })
  await converse(desktop, 'search')
  await vi.waitFor(() => expect(endpoint.requests).toHaveLength(1))
  expect(offered(0)).toEqual(['web_fetch'])

  const address = `http://127.0.0.1:${(service.address() as AddressInfo).port}/search?format=json`
  await desktop.run(async ({ ctx }, endpoint) => {
    await ctx.settings.update('web-search-kestrove', { endpoint, apiKey: 'search key' })
  }, address)
  // The setting takes effect a little later. A conversation begun before the tool is there could
  // still be offered the old list.
  await vi.waitFor(async () => expect(await desktop.run(({ ctx }) => !!ctx.tools.get('web_search'))).toBe(true))
  // One reply calls the tool and one ends the turn, so with the request of the first conversation
  // there are three.
  endpoint.reply({ calls: [{ name: 'web_search', input: { query: 'tea & milk' } }] }, { text: ['Green.'] })
  await converse(desktop, 'search again')
  await vi.waitFor(() => expect(endpoint.requests).toHaveLength(3))
  expect(offered(1).sort()).toEqual(['web_fetch', 'web_search'])
  // The last message of the third request is the tool's result: title, address and content on a
  // line each. The `&` comes back whole, so the query was encoded; otherwise `q` would have ended
  // at `tea `.
  expect(endpoint.requests[2]!.body.messages.at(-1).content).toBe('About tea & milk\nhttps://tea.example/\nGreen.')
})

test('the model names a conversation after its first message, also where that is full of markup', async () => {
  const { endpoint, start } = await withModel()
  endpoint.answer(() => ({ text: ['Well'] }))
  const desktop = await start()
  await desktop.healthy()
  const titles = async () => (await desktop.run(({ ctx }) => ctx.sessions.list())).map(({ title }) => title)
  // Titles have a queue of their own, apart from the replies, and this one has to be in it before
  // the conversation starts. Its asterisks must not show up in the name.
  endpoint.titles.push('**Tea for two**')
  await converse(desktop, 'Make tea')
  await vi.waitFor(async () => expect(await titles()).toContain('Tea for two'))
  // The model has no title for this one.
  await converse(desktop, 'Look: <visual_annotations count="2">…</visual_annotations>')
  // Here the name is made from the message itself: the markup gives way to its count of 2, and
  // `Look:` in front of it is kept.
  await vi.waitFor(async () => expect(await titles()).toContain('网页修改 · 2 条批注：Look:'))
})

test('the text stays where it is while the wheel brings earlier parts of a long conversation', async () => {
  const desktop = await machine().start()
  await desktop.healthy()
  await desktop.run(async ({ ctx }) => {
    const content = [{ type: 'text', text: 'Some words of an answer. '.repeat(40) }]
    const time = new Date().toISOString()
    // 300 answers of 1000 characters each, 25 times 40, far more than a window shows. `seq` counts
    // from 1 while the turns count from 0, so the last turn is `t299`, the one that is ended
    // below.
    const past = Array.from({ length: 300 }, (_, index) => {
      const message = { id: `m${index}`, role: 'assistant', provider: 'p', model: 'm', content }
      return { seq: index + 1, time, type: 'assistant/message', data: { turn: `t${index}`, message } }
    })
    const { agent } = await ctx.agents.create({ meta: {}, past: past as never })
    ctx.sessionTitle.rename(agent.session, 'Long')
    agent.session.append({ type: 'turn/end', data: { turn: 't299', reason: { kind: 'completed' } } })
  })
  await vi.waitFor(async () => {
    // The conversation has no folder, so its row may be hidden in the group `Ungrouped`, which is
    // then clicked first. Each try goes one step further until enough pages are there.
    const source = `{
      const rows = [...document.querySelectorAll('[role=treeitem]')]
      const row = (text) => rows.find((one) => one.innerText.split('\\n').includes(text))
      ;(row('Long') ?? row('Ungrouped'))?.click()
      document.querySelectorAll('.kvr-timeline-page').length
    }`
    expect(await desktop.run(({ page }, script) => page()!.runScript(script), source)).toBeGreaterThan(10)
  })
  // How far it moves from frame to frame: down, as the wheel is turned up.
  const measure = `{
    const { x, y, width, height } = document.querySelector('.kvr-timeline-scroller').getBoundingClientRect()
    const middle = { x: x + width / 2, y: y + height / 2 }
    window.moves = []
    let read, top
    const look = () => {
      if (read?.isConnected) moves.push(read.getBoundingClientRect().top - top)
      read = document.elementFromPoint(middle.x, middle.y)?.closest('p')
      top = read?.getBoundingClientRect().top
      requestAnimationFrame(look)
    }
    look()
    middle
  }`
  const moves = await desktop.run(async ({ page }, source) => {
    const middle = await page()!.runScript<{ x: number; y: number }>(source)
    const { debugger: input } = page()!
    // Wheel turns sent through the debugger scroll as real input does; a `WheelEvent` dispatched
    // by a script would not.
    if (!input.attached) await input.attach()
    // 120 turns of 120 pixels ask for 14,400 pixels upwards, spread over at least 2.4 seconds so
    // that many frames are measured meanwhile.
    for (let turns = 0; turns < 120; turns += 1) {
      await input.send('Input.dispatchMouseEvent', { type: 'mouseWheel', ...middle, deltaX: 0, deltaY: -120 })
      await new Promise((resolve) => setTimeout(resolve, 20))
    }
    return page()!.runScript<number[]>('moves')
  }, measure)
  // The text did move down by more than 100 pixels within one frame, so there was scrolling to
  // measure. A strongly negative move would mean that the text jumped against the wheel as earlier
  // parts came in above it; less than 50 pixels is tolerated.
  expect(Math.max(...moves)).toBeGreaterThan(100)
  expect(Math.min(...moves)).toBeGreaterThan(-50)
})
