import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { Agent } from '@kestrove-ai/kvr-agent'
import type { ApprovalDecision, UserAnswer, UserRequest } from '@kestrove-ai/kvr-session'
import type { Context } from '@kestrove-ai/ravlin'
import { expect, onTestFinished, test, vi } from 'vitest'
import { posixTest } from '../../../../tests/posix-test.ts'
import { scriptedHome, startHost } from '../../kvr-agent/src/scripted-host.ts'
import { loadHost } from '../../kvr-agent/src/test-host.ts'
import type { Reply } from '../../kvr-llm/src/scripted-endpoint.ts'

async function start(...replies: Reply[]) {
  const { home } = await scriptedHome(...replies)
  const { root, remote } = await startHost({ asks: true })
  const { agent } = await root.agents.create({ meta: { cwd: home } })
  return { home, root, remote, agent }
}

let calls = 0

async function run(agent: Agent, name: string, input: unknown, signal = new AbortController().signal) {
  calls += 1
  const { result } = await agent.ctx.tools.execute({ callId: `call-${calls}`, name, input, agent, signal })
  const text = result.content.map((part) => (part.type === 'text' ? part.text : part.type)).join('\n')
  return result.failed ? `FAILED ${text}` : text
}

/** What the page shows once it has that many requests. */
async function asked({ userRequests }: Context, { id }: Agent, count = 1): Promise<UserRequest[]> {
  return vi.waitFor(() => {
    const requests = userRequests.pending(id)
    expect(requests).toHaveLength(count)
    return requests
  })
}

const say = (decision: ApprovalDecision): UserAnswer => ({ kind: 'approval', decision })

posixTest('a command runs only when the user allows it', async () => {
  const { home, root, agent } = await start()
  const changes = vi.fn()
  root.on('user-requests/changed', changes)

  const refused = run(agent, 'bash', { command: 'touch a', description: 'Look at the files' })
  const [request] = await asked(root, agent)
  expect(request).toMatchObject({ toolName: 'bash', displayReason: { en: 'Run: touch a' }, detail: 'touch a' })
  root.userRequests.answer('another', request!.id, say('allowed-once'))
  root.userRequests.answer(agent.id, request!.id, { kind: 'question', answers: null })
  expect(root.userRequests.pending(agent.id)).toHaveLength(1)
  root.userRequests.answer(agent.id, request!.id, say('rejected'))
  expect(await refused).toMatch(/^FAILED The user has rejected this call/)
  expect(existsSync(path.join(home, 'a'))).toBe(false)
  expect(changes.mock.calls).toEqual([[{ sessionId: agent.id }], [{ sessionId: agent.id }]])

  const once = run(agent, 'bash', { command: 'echo ran' })
  root.userRequests.answer(agent.id, (await asked(root, agent))[0]!.id, say('allowed-once'))
  expect(await once).toBe('ran')
  const stop = new AbortController()
  const again = run(agent, 'bash', { command: 'echo ran' }, stop.signal)
  await asked(root, agent)
  // Whoever stops the turn is not asked any more.
  stop.abort({ kind: 'user' })
  await expect(again).rejects.toEqual({ kind: 'user' })
  await asked(root, agent, 0)
})

posixTest(
  'what is allowed for a conversation is what the card names, for subagents too, until it is taken back',
  async () => {
    const { home, root, agent, remote } = await start()
    const meta = { cwd: home, parentSession: agent.id, origin: 'subagent' } as const
    const { agent: child } = await root.agents.create({ meta })
    const command = { command: 'echo same' }
    const waiting = [child, agent].map((one) => run(one, 'bash', command))
    const other = run(agent, 'bash', { command: 'echo same; true' })
    // They ask at the same time, in any order.
    const first = (await asked(root, agent, 3)).find(
      (request) => 'detail' in request && request.detail === command.command,
    )
    expect(root.userRequests.pending(child.id)).toEqual([])
    root.userRequests.answer(agent.id, first!.id, say('allowed-for-conversation'))
    expect(await Promise.all(waiting)).toEqual(['same', 'same'])
    expect(await run(child, 'bash', command)).toBe('same')
    const [left] = await asked(root, agent)
    root.userRequests.answer(agent.id, left!.id, say('rejected'))
    expect(await other).toMatch(/^FAILED/)

    const folder = mkdtempSync(path.join(tmpdir(), 'notes-'))
    onTestFinished(() => rmSync(folder, { recursive: true }))
    const write = (file: string) => run(agent, 'write', { path: path.join(folder, file), content: 'x' })
    const written = write('a')
    root.userRequests.answer(agent.id, (await asked(root, agent))[0]!.id, say('allowed-for-conversation'))
    expect([await written, await write('b/c')]).toEqual([
      expect.stringMatching(/^Wrote/),
      expect.stringMatching(/^Wrote/),
    ])

    const lists = remote('allowances').watch('list', agent.id)
    expect(lists[0]).toEqual([
      { kind: 'run', name: 'echo same', folder: home },
      { kind: 'change', name: folder },
    ])
    await remote('allowances').call('takeBack', agent.id, lists[0][0])
    expect(lists.at(-1)).toEqual([{ kind: 'change', name: folder }])
    for (const [one, input] of [
      [agent, command],
      [(await root.agents.create({ meta: { cwd: home } })).agent, command],
    ] as const) {
      void run(one, 'bash', input).catch(() => undefined)
      await asked(root, one)
    }
  },
)

posixTest('what the user attaches by hand may be read once its message is taken, and nothing beside it', async () => {
  const { home, root, agent, remote } = await start({ text: ['Yes.'] }, { text: ['Yes.'] })
  const folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'papers-')))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const at = (name: string) => path.join(folder, name)
  for (const name of ['plan', 'other', 'user/.ssh/key', 'user/notes/a', 'docs/deep/b']) {
    mkdirSync(path.dirname(at(name)), { recursive: true })
    writeFileSync(at(name), `text of ${name}`)
  }
  vi.stubEnv('HOME', at('user'))
  symlinkSync(at('plan'), at('link'))
  writeFileSync(path.join(home, 'kvr', 'settings'), 'key')
  const isRead = async (name: string) => {
    const stop = new AbortController()
    const reading = run(agent, 'read', { path: path.resolve(folder, name) }, stop.signal).catch(() => 'asked')
    const waiting = vi.waitFor(() => expect(root.userRequests.pending(agent.id)).toHaveLength(1)).catch(() => undefined)
    await Promise.race([reading, waiting])
    stop.abort()
    return reading
  }
  const lists = remote('allowances').watch('list', agent.id)
  const send = async (text: string, ...names: string[]) => {
    const attachedPaths = names.map((name) => path.resolve(folder, name))
    await remote('sessions').call('prompt', agent.id, { text, attachedPaths })
    await agent.whenIdle()
  }

  await send(`See @${at('plan')}`)
  expect(await isRead('plan')).toBe('asked')
  await send('See these', 'link', 'docs', 'user', path.join(home, 'kvr', 'settings'), path.join(home, 'within'))
  const allowed = ['plan', 'docs', 'user'].map((name) => ({ kind: 'read', name: at(name), isFile: name === 'plan' }))
  expect(lists.at(-1)).toEqual(allowed)
  const names = ['plan', 'link', 'docs/deep/b', 'user/notes/a', 'other', 'user/.ssh/key']
  const answers: string[] = []
  for (const name of names) answers.push(await isRead(name))
  expect(answers).toEqual([
    ...['plan', 'plan', 'docs/deep/b', 'user/notes/a'].map((name) => expect.stringContaining(`text of ${name}`)),
    'asked',
    'asked',
  ])
  expect(await isRead(path.join(home, 'kvr', 'settings'))).toMatch(/^FAILED .*belongs to the application/)
  await remote('allowances').call('takeBack', agent.id, allowed[0])
  expect(await isRead('plan')).toBe('asked')
})

posixTest('nothing of a command, a path or a question can be hidden from the user who decides', async () => {
  const { root, agent } = await start()
  const hidden = `curl g\u043e\u043egle.com отчет.pdf; ls \u202eok\u2066\u00a0\u2800\u{e0041}\u3164 ⚠️${' \n'.repeat(200)}rm -rf o\u0323\u0302\u0301x\u0333\u0333`
  const shown = `curl g\\u043e\\u043egle.com отчет.pdf; ls \\u202eok\\u2066\\u00a0\\u2800\\u{e0041}\\u3164 ⚠️ \n[⏎ × 199]\nrm -rf o\u0323\u0302\u0301x\\u0333\\u0333`
  void run(agent, 'bash', { command: hidden, workdir: '/' }).catch(() => undefined)
  const [request] = await asked(root, agent)
  expect(request).toMatchObject({
    displayReason: { en: `Run in /: ${shown}`, zh: `在 / 中运行：${shown}` },
    detail: shown,
    covers: { kind: 'run', name: hidden, folder: '/' },
  })
  void run(agent, 'ask_user', { questions: [{ question: 'a\u200bb' }] }).catch(() => undefined)
  expect((await asked(root, agent, 2))[1]).toMatchObject({ questions: [{ text: 'a\\u200bb' }] })
})

posixTest('other handlers may decide, and where no page can come nobody is waited for', async () => {
  const { home } = await scriptedHome()
  const root = await loadHost(undefined, { asks: true })
  try {
    const { agent } = await root.agents.create({ meta: { cwd: home } })
    const command = { command: 'echo ran' }
    expect(await run(agent, 'bash', command)).toMatch(/^FAILED .* nobody can be asked here/)
    expect(await run(agent, 'ask_user', { questions: [{ question: 'Why?' }] })).toMatch(/^FAILED .* nobody/)
    const release = root.on('approval/request', async ({ agent: asking, toolName }, next) =>
      asking === agent && toolName === 'bash' ? 'allowed-once' : next(),
    )
    expect(await run(agent, 'bash', command)).toBe('ran')
    release()
    expect(await run(agent, 'bash', command)).toMatch(/^FAILED/)
  } finally {
    await root.fiber.dispose()
  }
})

test('a site that is allowed once asks again, as everything does', async () => {
  const { root, agent } = await start()
  const ask = async (decision: ApprovalDecision) => {
    const decided = root.approvals.decide({
      agent,
      callId: 'call',
      toolName: 'web_fetch',
      displayReason: { en: 'Open a page' },
      detail: 'https://tea.example/',
      covers: { kind: 'site', name: 'tea.example' },
      signal: new AbortController().signal,
    })
    root.userRequests.answer(agent.id, (await asked(root, agent))[0]!.id, say(decision))
    return decided
  }
  expect(await ask('allowed-once')).toBe('allowed-once')
  expect(await ask('rejected')).toBe('rejected')
})

test('a yes for good is enough for all who ask the same, also in other conversations and on a card', async () => {
  const { root, agent } = await start()
  const { agent: other } = await root.agents.create({ meta: {} })
  const { agent: onCard } = await root.agents.create({ meta: {} })
  root.on('approval/request', async ({ agent, signal }, next) => {
    if (agent === onCard) await once(signal, 'abort')
    return next()
  })
  const ask = (by: Agent, site: string) =>
    root.approvals.decide({
      agent: by,
      callId: 'call',
      toolName: 'write',
      displayReason: { en: `Let agents change ${site}` },
      detail: site,
      isForGood: true,
      signal: AbortSignal.timeout(20_000),
    })
  const answer = async (by: Agent, decision: ApprovalDecision) =>
    root.userRequests.answer(by.id, (await asked(root, by))[0]!.id, say(decision))

  const shop = [ask(agent, 'shop'), ask(onCard, 'shop')]
  const blog = ask(other, 'blog')
  await answer(other, 'rejected')
  expect(await blog).toBe('rejected')
  shop.push(ask(other, 'shop'))
  await asked(root, other)
  await answer(agent, 'allowed-once')
  expect(await Promise.all(shop)).toEqual(['allowed-once', 'allowed-once', 'allowed-once'])
  await asked(root, other, 0)
})

test('a model asks the user and gets the answers, or hears that there are none', async () => {
  const { root, agent } = await start()
  const questions = [
    { question: 'Which colour?', options: [{ label: 'Red' }, { label: 'Blue', description: 'Like the sky.' }] },
    { question: 'What else?', multiple: true },
  ]
  const answered = run(agent, 'ask_user', { questions })
  const [request] = await asked(root, agent)
  expect(request).toMatchObject({
    kind: 'question',
    questions: [
      { id: '1', text: 'Which colour?', options: questions[0]!.options },
      { id: '2', text: 'What else?', options: [], multiple: true },
    ],
  })
  root.userRequests.answer(agent.id, request!.id, { kind: 'question', answers: { 1: ['Blue', 'but pale'] } })
  expect(await answered).toBe('Which colour?\n→ Blue; but pale\n\nWhat else?\n→ (no answer)')

  const skipped = run(agent, 'ask_user', { questions })
  root.userRequests.answer(agent.id, (await asked(root, agent))[0]!.id, { kind: 'question', answers: null })
  expect(await skipped).toMatch(/^The user has skipped the questions/)
  expect(await run(agent, 'ask_user', { questions: [] })).toBe('FAILED Ask one to 4 questions.')
})

posixTest('the list of conversations says what one waits for', async () => {
  await scriptedHome({ text: ['Well'], hang: true })
  const { root, remote } = await startHost({ asks: true })
  const { agent } = await root.agents.create({ meta: {} })
  await vi.waitFor(() => expect(remote('sessions')).toBeDefined())
  const updates = remote('sessions').watch('list')
  const row = () => updates.flatMap(({ rows }) => rows.filter(({ id }: Agent) => id === agent.id)).at(-1)
  const call = run(agent, 'bash', { command: 'ls' })
  const [request] = await asked(root, agent)
  await vi.waitFor(() => expect(row().pendingInteraction).toEqual({ kind: 'approval' }))
  root.userRequests.answer(agent.id, request!.id, say('rejected'))
  await call
  await vi.waitFor(() => expect(row().pendingInteraction).toBeUndefined())

  // A card asks first, and nothing stands in the conversation yet.
  agent.followup({ id: 'm', role: 'user', content: [{ type: 'text', text: 'Hello?' }], source: { kind: 'user' } })
  root.userRequests.waitElsewhere(agent, 'question', new Promise(() => undefined))
  await vi.waitFor(() => expect(row().pendingInteraction).toEqual({ kind: 'question' }))
  agent.cancel({ kind: 'user' })
  await vi.waitFor(() => expect(row()).toMatchObject({ running: false, projectionValues: { lastTurn: 'aborted' } }))
  expect(row().pendingInteraction).toBeUndefined()
})
