/*
 * Runs jobs with real processes while a scripted endpoint answers for the model. Each test gets
 * its host, agent and growing list of job events from `start`. Some commands write `pid` or wait
 * for a file `go`, so that a test can find a process or decide when it goes on. Processes end in
 * their own time, so the tests poll or wait for that.
 */
import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { Agent } from '@kestrove-ai/kvr-agent'
import { createUserMessage } from '@kestrove-ai/kvr-llm'
import { expect, vi } from 'vitest'
import { posixTest } from '../../../../tests/posix-test.ts'
import { scriptedHome, startHost } from '../../kvr-agent/src/scripted-host.ts'
import type { Reply } from '../../kvr-llm/src/scripted-endpoint.ts'

async function start({ asks = false }, ...replies: Reply[]) {
  const { home, endpoint } = await scriptedHome(...replies)
  const { root, remote } = await startHost({ asks })
  const { agent } = await root.agents.create({ meta: { cwd: home } })
  const events: string[] = []
  // One string for each event, such as "settled ended awaited"; the status is the one at the time
  // of the event.
  root.jobs.events.subscribe({}, ({ type, awaited, job }) => {
    events.push([type, job.status, ...(awaited ? ['awaited'] : [])].join(' '))
  })
  return { root, remote, home, endpoint, agent, events }
}

function say(agent: Agent, text: string): void {
  agent.followup(createUserMessage({ content: [{ type: 'text', text }], source: { kind: 'user' } }))
}

const call = (name: string, input: object): Reply => ({ calls: [{ name, input }] })

/** What the model read of its tools. */
function results({ session }: Agent): string[] {
  return session.events.flatMap(({ type, data }) =>
    type === 'tool/result' ? data.result.content.map((part) => (part.type === 'text' ? part.text : part.type)) : [],
  )
}

/** What has ended and only waits to be collected does not run. */
function runs(pid: number): boolean {
  // For a pid that is gone `ps` prints no state, so empty output means it does not run.
  const { stdout } = spawnSync('ps', ['-o', 'stat=', '-p', String(pid)], { encoding: 'utf8' })
  return stdout.trim() !== '' && !stdout.startsWith('Z')
}

posixTest('a command that the user allows leaves a server behind, which its agent looks after and ends', async () => {
  const { root, remote, home, endpoint, agent, events } = await start(
    { asks: true },
    call('bash', { command: 'sleep 60 & echo $! > pid' }),
  )
  // Read only when called, as the file does not exist before the command has run.
  const server = () => Number(readFileSync(path.join(home, 'pid'), 'utf8'))
  const ran: boolean[] = []
  // The job's id is random, so these replies cannot be written beforehand. The first one asks for
  // the output, the second ends the job, and the third finds it no longer running and closes the
  // turn.
  endpoint.answer(() => {
    const [job] = root.jobs.list(agent.id)
    if (job?.status !== 'running') return { text: ['It is over.'] }
    ran.push(runs(server()))
    return call(ran.length === 1 ? 'job_output' : 'job_kill', { jobId: job.id })
  })

  say(agent, 'Start the server for a moment.')
  // The rejection makes `waitFor` try again until the request is there.
  const request = await vi.waitFor(() => {
    const [first] = root.userRequests.pending(agent.id)
    return first ?? Promise.reject(new Error('nothing is asked'))
  })
  expect(request).toMatchObject({ toolName: 'bash', callId: 'call-0', detail: 'sleep 60 & echo $! > pid' })
  // No file yet: the command has not begun before it is allowed.
  expect(existsSync(path.join(home, 'pid'))).toBe(false)
  await remote('sessions').call('answer', agent.id, request.id, { kind: 'approval', decision: 'allowed-once' })
  await agent.whenIdle()

  expect(ran).toEqual([true, true])
  expect(runs(server())).toBe(false)
  // Awaited, because `job_kill` was waiting for the end when the job settled.
  expect(events).toEqual(['registered running', 'settled ended awaited'])
  expect(results(agent)).toEqual([
    expect.stringMatching(/^\[Done, without output\. What it has started still runs as job-/),
    '[Nothing new. Still running.]',
    expect.stringMatching(/^job-\w+ has ended\.$/),
  ])
})

posixTest(
  'an agent hears of the end of a job that it did not wait for, with what belongs to the turn that began it',
  async () => {
    // The loop keeps the job running until the test writes `go`, by which time the agent is idle
    // and waits for nothing.
    const { root, home, endpoint, agent, events } = await start(
      {},
      call('bash', { command: 'until [ -e go ]; do sleep 0.02; done; echo built; exit 3', run_in_background: true }),
      { text: ['I wait.'] },
      { text: ['It has failed.'] },
    )
    const release = root.jobs.deliverWith('stamp', ({ id }) => ({ of: id }))
    root.jobs.deliverWith('nothing', () => undefined)
    say(agent, 'Build it.')
    await agent.whenIdle()
    // The context was collected when the job was adopted, so its message carries the stamp even
    // after the provider has gone.
    release()
    expect(results(agent)).toEqual([expect.stringMatching(/^Runs in the background as job-/)])
    writeFileSync(path.join(home, 'go'), '')
    await vi.waitFor(() => expect(endpoint.requests).toHaveLength(3))
    await agent.whenIdle()
    expect(events).toEqual(['registered running', 'settled failed'])
    const { content, source } = agent.session.events.findLast(({ type }) => type === 'user/message')!.data as any
    expect(content[0].text).toMatch(/Ended with exit code 3\..*Its last output:\n\nbuilt$/s)
    expect(source).toMatchObject({ kind: 'job-settled', deliveryContext: { stamp: { of: agent.id } } })
    // A provider that answers undefined leaves no key behind.
    expect(source.deliveryContext).not.toHaveProperty('nothing')
  },
)

posixTest('output is read on from where it was read before, and jobs belong to their session', async () => {
  const { root, home, agent, events } = await start({})
  const handle = root.subprocess.spawn({
    argv: ['/bin/sh', '-c', 'echo one; echo oops >&2; until [ -e go ]; do sleep 0.02; done; echo two; sleep 60'],
    cwd: home,
    stdio: { stdin: 'ignore', stdout: { maxBytes: 100 }, stderr: { maxBytes: 100 } },
    graceMs: 100,
  })
  const { id } = root.jobs.adopt({ agent, title: 'count', handle })
  const first = await vi.waitFor(() => {
    const output = root.jobs.output(id, agent.id)
    // Each stream ends its own line, and the two parts are joined with another line break, hence
    // the empty line.
    expect(output.text).toBe('one\n\noops\n')
    return output
  })
  writeFileSync(path.join(home, 'go'), '')
  // Reading from `first.next` skips what both streams had said. Standard error has nothing new,
  // and an empty part adds no line break.
  await vi.waitFor(() => expect(root.jobs.output(id, agent.id, first.next).text).toBe('two\n'))

  // A job of another session is treated like one that does not exist, and only the asker's own
  // jobs are named.
  expect(() => root.jobs.kill(id, 'other')).toThrow(`There is no job ${id}. Nothing runs.`)
  expect(() => root.jobs.output('job-0', agent.id)).toThrow(`There are: ${id} (count).`)
  root.jobs.kill(id, agent.id, 'the account has changed')
  // The status changes within `kill` itself; "ended" follows once the process has gone.
  expect(root.jobs.list(agent.id)).toMatchObject([{ id, status: 'stopping' }])
  await vi.waitFor(() => expect(root.jobs.list(agent.id)).toMatchObject([{ status: 'ended' }]))
  // Nobody is told of an end that somebody wanted.
  expect(agent.inbox.nextTurn).toEqual([])
  expect(events).toEqual(['registered running', 'settled ended'])
})

posixTest('a deleted conversation takes its jobs along, and those of its subagents', async () => {
  const { root, home, agent, events } = await start({})
  // The parent session recorded here is what lets the removal of the first agent's session reach
  // the child's job.
  const meta = { cwd: home, parentSession: agent.id, origin: 'subagent' } as const
  const { agent: child } = await root.agents.create({ meta })
  const stdio = { stdin: 'ignore', stdout: { maxBytes: 100 }, stderr: { maxBytes: 100 } } as const
  const handles = [agent, child].map((owner) => {
    const handle = root.subprocess.spawn({ argv: ['/bin/sleep', '60'], cwd: home, stdio, graceMs: 100 })
    root.jobs.adopt({ agent: owner, title: 'sleep', handle })
    return handle
  })
  root.emit('api-session/removed', 'another')
  expect(root.jobs.list()).toHaveLength(2)
  root.emit('api-session/removed', agent.id)
  expect(root.jobs.list()).toEqual([])
  // The list is empty at once, but the processes still need a moment to end.
  for (const handle of handles) expect(await handle.waitForExit()).toBe(true)
  // The first two events are the registrations. No "settled" follows a removal, since the registry
  // no longer holds the job when its process ends.
  expect(events.slice(2)).toEqual(['removed stopping', 'removed stopping'])
})

posixTest('a command is ended when its agent may not leave it behind', async () => {
  const { root, home, agent, events } = await start({}, call('bash', { command: 'sleep 60 & echo $! > pid' }), {
    text: ['Well.'],
  })
  // Adopting the job fails on this error, which ends the process and reaches the model as the
  // result of its command.
  root.jobs.deliverWith('stamp', () => {
    throw new Error('signed out')
  })
  say(agent, 'Start the server.')
  await agent.whenIdle()
  expect(results(agent)).toEqual(['signed out'])
  // The provider is asked before the job is registered, so nobody hears of it.
  expect(events).toEqual([])
  await vi.waitFor(() => expect(runs(Number(readFileSync(path.join(home, 'pid'), 'utf8')))).toBe(false))
})
