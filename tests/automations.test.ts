/*
 * Creates tasks in the desktop application, runs them and checks what becomes of their runs across
 * quits, kills and restarts. `ask` goes through the page's own route, while a missed time is made
 * by writing a past `nextRunAt` into the settings. Running needs the execution status `ready`,
 * which is not reached without an account. What has to outlive a stop is shared by the starts of
 * one `machine`, so the order of starts within a test matters.
 */
import { readFileSync, rmSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { type Reply, scriptedEndpoint } from '../platform/host/kvr-llm/src/scripted-endpoint.ts'
import type { AutomationDefinition, AutomationDraft } from '../src/automations/schedule.ts'
import { type Desktop, machine, press } from './desktop.ts'

/**
 * A valid task that the tests spread and change in parts. 09:00 in Shanghai is 01:00 UTC, and 2
 * June 2025 is a Monday, so the overdue time `2025-06-02T01:00:00.000Z` used below is one that
 * this schedule can yield.
 */
const DRAFT: AutomationDraft = {
  title: 'News',
  instruction: 'Read the news',
  target: { mode: 'new_chat', workspacePath: '/', model: { provider: 'environment', model: 'scripted' } },
  schedule: {
    kind: 'weekdays',
    interval: 1,
    weekdays: [],
    dayOfMonth: 1,
    time: '09:00',
    timezone: 'Asia/Shanghai',
    anchorAt: '2025-01-01T00:00:00Z',
  },
  notification: 'all',
  enabled: true,
  creationMode: 'manual',
}

/** Asks for tasks as the page does. */
const ask = (desktop: Desktop, query: string, body?: object) => {
  const headers = { 'content-type': 'application/json' }
  // Without a body this stays undefined and the request is a GET. An empty object is truthy, so
  // `{}` still makes a POST, which is how a run is asked for.
  const init = body && { method: 'POST', headers, body: JSON.stringify(body) }
  // JSON of an array without its brackets is a list of arguments for `fetch`. An undefined `init`
  // becomes `null` there, which `fetch` takes as no options.
  const given = JSON.stringify([`/desktop/automations?${query}`, init]).slice(1, -1)
  return desktop.run(
    ({ page }, args) => page()!.runScript<any>(`fetch(${args}).then((answer) => answer.json())`),
    given,
  )
}

test('a task whose time has passed while nobody was signed in runs once, for whoever signs in', async () => {
  const endpoint = await scriptedEndpoint()
  endpoint.answer(() => ({ text: ['Nothing new.'] }))
  onTestFinished(() => void endpoint.close())
  const { start } = machine(endpoint.environment)

  const first = await start()
  await first.healthy()
  const task: AutomationDefinition = await ask(first, 'action=create', DRAFT)
  expect(await ask(first, '')).toEqual({
    definitions: [task],
    execution: expect.objectContaining({ status: 'login-required' }),
  })
  const overdue = { ...task, nextRunAt: '2025-06-02T01:00:00.000Z' }
  // Writes the whole list of tasks, so the one task is replaced by its overdue copy and no run is
  // on record.
  await first.run(
    ({ ctx }, definitions) => ctx.settings.update('desktop-shell', { automations: { definitions, runs: [] } }),
    [overdue],
  )
  // A run asked for by hand is refused as well while nobody is signed in, so the missed one is
  // still outstanding at the stop.
  expect(await ask(first, `action=run&id=${task.id}`, {})).toEqual({ error: expect.stringMatching('尚未就绪') })
  await first.stop()

  const second = await start({ VELQUARIN_ACCOUNT_ID: 'mei', VELQUARIN_GATEWAY_API_KEY: 'token' })
  await second.healthy()
  // The run may not exist yet or still be going, so the page is asked again until `completedAt` is
  // set.
  const runs = await vi.waitFor(async () => {
    const page = await ask(second, `action=runs&id=${task.id}`)
    expect(page.runs[0]?.completedAt).toBeTruthy()
    return page.runs
  })
  // `toMatchObject` wants arrays of equal length, so this also proves that there was a single run.
  // Its `scheduledAt` is the missed time, not that of the second start.
  expect(runs).toMatchObject([{ status: 'completed', title: 'News', scheduledAt: overdue.nextRunAt }])
  expect(endpoint.requests.map(({ body }) => body.messages.at(-1).content)).toEqual(['Read the news'])
  const { definitions, execution } = await ask(second, '')
  expect(execution.status).toBe('ready')
  // The next time has moved past now; were it still the old one, the task would be due again.
  expect(Date.parse(definitions[0].nextRunAt)).toBeGreaterThan(Date.now())
})

test('quitting while a task runs is no sign-out: the approval stays, and nobody reads of another account', async () => {
  const endpoint = await scriptedEndpoint()
  // The reply never ends, so the run is still going when the application quits.
  endpoint.answer(() => ({ text: ['Nothing '], hang: true }))
  onTestFinished(() => void endpoint.close())
  const { start, hostHome } = machine({
    KVR_LLM_BASE_URL: endpoint.baseUrl,
    KVR_LLM_MODEL: 'scripted',
    KVR_LLM_API_KEY: 'key',
    VELQUARIN_ACCOUNT_ID: 'mei',
    VELQUARIN_GATEWAY_API_KEY: 'token',
  })
  const approvalFile = path.join(hostHome, 'profiles/desktop/automation-execution-approval.json')

  const first = await start()
  await first.healthy()
  await vi.waitFor(async () => expect((await ask(first, '')).execution.status).toBe('ready'))
  const sessionId = await first.run(async ({ ctx }) => {
    const { agent } = await ctx.agents.create({ meta: { cwd: '/' } })
    return agent.id
  })
  // Both tasks aim at one conversation. The hanging reply to the first keeps the second from
  // starting, which is why two runs are on record but only one request arrives.
  const target = { mode: 'current_chat', workspacePath: '/', sessionId, sessionTitle: 'Here' }
  const ids: string[] = []
  for (const title of ['Runs', 'Waits']) {
    const { id } = await ask(first, 'action=create', { ...DRAFT, title, instruction: title, target })
    ids.push(id)
    // Not awaited, since the hanging reply keeps the run from ending. The quit may break off the
    // request, and without the `catch` that would be an unhandled rejection.
    void ask(first, `action=run&id=${id}`, {}).catch(() => undefined)
    await vi.waitFor(async () => expect((await ask(first, `action=runs&id=${id}`)).runs).toHaveLength(1))
  }
  await vi.waitFor(() => expect(endpoint.requests).toHaveLength(1))
  // Read before the stop and compared as text after it, so any rewriting with other content counts
  // as a change.
  const approval = readFileSync(approvalFile, 'utf8')
  await first.stop()
  expect(readFileSync(approvalFile, 'utf8')).toBe(approval)

  const second = await start()
  await second.healthy()
  // Both runs, the one at work and the one that waited, have to give the interruption as their
  // error.
  const errors = await Promise.all(ids.map(async (id) => (await ask(second, `action=runs&id=${id}`)).runs[0].error))
  for (const error of errors) expect(error).toMatch('automation execution interrupted')
})

/** What the sidebar says of each task's conversation, and how its newest run looks on the page with the tasks. */
const marks = (desktop: Desktop) =>
  desktop.run(({ page }) =>
    page()!.runScript<Record<string, string>>(`{
      const rows = [...document.querySelectorAll('[data-row-key^="session:"]')]
      const told = new Map(rows.map(({ children: [state, title] }) => [title.textContent, state.textContent]))
      const looks = [...document.querySelectorAll('.velquarin-row')].map((row) => [
        row.querySelector('strong').textContent,
        row.querySelector('.velquarin-task-run')?.dataset.state,
      ])
      Object.fromEntries(looks.map(([title, look]) => [title, told.get(title) + ', ' + look]))
    }`),
  )

test('sidebar, task and history say the same of a run, also after a quit, a kill and a start without a page', async () => {
  const endpoint = await scriptedEndpoint()
  onTestFinished(() => void endpoint.close())
  const refusal = { refuse: { status: 402, message: 'No credit.' } }
  const replies: Record<string, Reply> = {
    Answered: { text: ['Fine.'] },
    Refused: refusal,
    Overdue: refusal,
    Asking: { calls: [{ name: 'ask_user', input: { questions: [{ question: 'Which one?' }] } }] },
  }
  // `plan` makes the instruction equal to the title, so the last message picks the reply.
  // `Stopped`, `Quit` and `Killed` have no entry and get an answer that hangs, which keeps them
  // running until something ends them.
  endpoint.answer(({ messages }) => replies[messages.at(-1).content] ?? { text: ['Well'], hang: true })
  const { start, userData } = machine({
    KVR_LLM_BASE_URL: endpoint.baseUrl,
    KVR_LLM_MODEL: 'scripted',
    KVR_LLM_API_KEY: 'key',
    VELQUARIN_ACCOUNT_ID: 'mei',
    VELQUARIN_GATEWAY_API_KEY: 'token',
  })
  // A run needs the status `ready`, and `marks` reads its rows from the page with the tasks, so
  // each start goes through both before it is used.
  const open = async () => {
    const desktop = await start()
    await desktop.healthy()
    await vi.waitFor(async () => expect((await ask(desktop, '')).execution.status).toBe('ready'))
    await press(desktop, 'Tasks')
    return desktop
  }
  const plan = (desktop: Desktop, title: string): Promise<AutomationDefinition> =>
    ask(desktop, 'action=create', { ...DRAFT, title, instruction: title })
  const run = async (desktop: Desktop, title: string) => {
    const { id } = await plan(desktop, title)
    void ask(desktop, `action=run&id=${id}`, {}).catch(() => undefined)
  }
  const areTold = (desktop: Desktop, wanted: object) =>
    vi.waitFor(async () => expect(await marks(desktop)).toEqual(wanted))

  const first = await open()
  for (const title of ['Answered', 'Refused', 'Stopped', 'Asking', 'Quit']) await run(first, title)
  await first.run(({ page }) => page()!.runScript(`document.querySelector('[data-row-key^="workspace:"]').click()`))
  // Before its agent is at work, a run can't be stopped.
  const asked = () => endpoint.requests.map(({ body }) => body.messages.at(-1).content)
  await vi.waitFor(() => expect(asked()).toContain('Stopped'))
  await press(first, 'Stop: Stopped')
  // The words before the comma come from the sidebar, those after it from the task's row. A
  // cancelled run leaves no word in the sidebar, hence the bare `, cancelled`.
  const ended = { Answered: 'Completed, completed', Refused: 'Failed, failed', Stopped: ', cancelled' }
  await areTold(first, { ...ended, Asking: 'Waiting for answer, waiting', Quit: 'Running, running' })
  const overdue = { ...(await plan(first, 'Overdue')), nextRunAt: '2025-06-02T01:00:00.000Z' }
  const { definitions } = await ask(first, '')
  // `slice(1)` leaves out the stored `Overdue` task and its copy with a past time takes the place.
  // This relies on the list having the newest task first.
  await first.run(
    ({ ctx }, definitions) => ctx.settings.update('desktop-shell', { automations: { definitions, runs: [] } }),
    [overdue, ...definitions.slice(1)],
  )
  await first.stop()

  const second = await open()
  // Neither an open question nor a hanging answer outlives the quit, so both count as failed.
  // `Overdue` runs at this start and is refused.
  const broken = { ...ended, Asking: 'Failed, failed', Quit: 'Failed, failed', Overdue: 'Failed, failed' }
  await areTold(second, broken)
  await run(second, 'Killed')
  await areTold(second, { ...broken, Killed: 'Running, running' })
  // A kill leaves the application no time to record how the run ended, so the next start has to
  // find that out.
  await second.stop('SIGKILL')
  // No plugin is to blame for that.
  rmSync(path.join(userData, 'startup-recovery'), { recursive: true })

  const third = await open()
  const all = { ...broken, Killed: 'Failed, failed' }
  await areTold(third, all)
  // In the place of each row's run there are now all of them, the newest first.
  for (const title of Object.keys(all)) await press(third, `History: ${title}`)
  await areTold(third, all)
})
