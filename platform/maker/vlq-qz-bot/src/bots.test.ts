/*
 * Runs the bots plugin in a real host whose model answers from a script, and calls it as a page
 * would. What an agent was told is read from the requests that the scripted endpoint has recorded.
 * The market and the targets of tasks come from the tests, which can make single calls fail and
 * look at what they were given. Bots are kept in `kvr/bots.json` under the home, so a test can
 * restart a host on the same bots or write that file itself beforehand.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { createUserMessage } from '@kestrove-ai/kvr-llm'
import type { Plugin } from '@kestrove-ai/ravlin'
import { onSetAside } from 'durable-files'
import { expect, onTestFinished, test, vi } from 'vitest'
import { scriptedHome, startHost } from '../../../host/kvr-agent/src/scripted-host.ts'
import * as bots from './index.ts'
import type { BotTemplate } from './templates.ts'

/**
 * The skill has two names for two uses: `skillName` is what the agent is told to load, and
 * `capabilityId` is what goes to the market on publishing.
 */
const TEMPLATE: BotTemplate = {
  id: 'minutes',
  version: 3,
  name: '会议纪要助手',
  description: '整理会议记录。',
  instructions: 'List the decisions first.',
  memories: ['Owners by name.'],
  skills: [{ name: 'Sum up', description: 'in ten lines', skillName: 'sum-up', capabilityId: 'cap-1' }],
  routines: [],
}

/** A host with bots and, as the desktop would bring them, templates and targets of tasks. */
async function start() {
  const { root, remote } = await startHost()
  const targets = new Map<string, { list(): Promise<object[]>; resolve(id: string): Promise<string | undefined> }>()
  const market = {
    list: () => [TEMPLATE],
    // Knows a single version, so asking for another fails before `prepare` has run.
    import: async (id: string, version: number, prepare: (template: BotTemplate) => unknown) => {
      if (id !== TEMPLATE.id || version !== TEMPLATE.version) throw new Error('模板不存在')
      return prepare(TEMPLATE)
    },
    importRemote: async (template: BotTemplate, prepare: (template: BotTemplate) => unknown) => prepare(template),
    // The details win over the template: `Tea` replaces the name, while the instructions stay
    // those of the template.
    prepareRemote: (detail: object) => ({ ...TEMPLATE, ...detail }),
    seedRoutines: vi.fn(async () => undefined),
    archiveRoutines: vi.fn(async () => undefined),
    remote: {
      // The key goes along with recruiting, uploading and updating, where the tests look for it.
      scope: () => ({ ownerKey: 'k' }),
      detail: vi.fn(async (id: string) => ({ id, name: 'Tea' })),
      recruit: vi.fn(),
      uploadIcon: () => ({ iconShape: 'star' }),
      upload: vi.fn(async (): Promise<object> => ({ status: 'published', id: 'market-1' })),
      update: vi.fn(async (): Promise<object> => ({ status: 'unknown', message: 'Look there first.' })),
    },
  }
  root.provide('desktopBotTemplateMarket', market as never)
  // The plugin gets this very array, so a test can add tasks after the start.
  const tasks: object[] = []
  root.provide('desktopAutomationTargets', {
    tasks: () => tasks,
    register: (provider: string, target: never) => {
      targets.set(provider, target)
      return () => targets.delete(provider)
    },
  } as never)
  // Comes last, when the market and the targets are already provided.
  await root.plugin(bots as Plugin)
  // The target is looked up at each call, under the name with which the plugin has registered it.
  return { root, market, tasks, page: remote('qzBots'), targets: () => targets.get('vlq-qz-bot')! }
}

test('a bot of a template answers by its instructions and memory, also after a restart', async () => {
  // Replies are used up in this order. The first question takes two, as the model goes on after
  // its tool call; `Again.` is for the restarted host and `Hello.` for the agent that is no bot.
  const { home, endpoint } = await scriptedHome(
    { calls: [{ name: 'bot_remember', input: { note: 'The table is at /t.' } }] },
    { text: ['Done.'] },
    { text: ['Again.'] },
    { text: ['Hello.'] },
  )
  const first = await start()
  const registry = first.root.workspaceRegistry
  await registry.create(path.dirname(home))
  const workspace = await registry.create(home)
  // The user is at work there.
  await workspace.attachSession('open')
  first.root.emit('conversation/opened', 'open')
  const lists = first.page.watch('list')
  const bot = await first.page.call('add', 'minutes', 3, '/t')
  // The third argument of `add` reaches the routines unchanged.
  expect(first.market.seedRoutines).toHaveBeenCalledWith(TEMPLATE, { id: bot.id, name: TEMPLATE.name }, '/t')
  expect(lists.at(-1)).toEqual([bot])
  expect(await first.targets().list()).toEqual([{ id: bot.id, title: TEMPLATE.name }])

  // Two tasks may begin at once.
  const [session, same] = await Promise.all([first.targets().resolve(bot.id), first.page.call('converse', bot.id)])
  expect(same).toBe(session)
  const isInstructed = (id: string) => first.root.bail('session/instructed', { id })
  // For a conversation that is no bot's the answer is undefined, not false.
  expect([isInstructed(session!), isInstructed('open')]).toEqual([true, undefined])
  // The bot's conversation joins the workspace where the user is at work, ahead of the open one.
  // The workspace that was created first gets nothing.
  expect(registry.list().map(({ sessionIds }) => sessionIds)).toEqual([[], [session, 'open']])
  const ask = async ({ root }: typeof first, id: string) => {
    const agent = root.agents.get(id)!
    agent.followup(createUserMessage({ content: [{ type: 'text', text: 'Go on.' }], source: { kind: 'user' } }))
    // Waiting until the agent is idle covers tool calls as well, so the last request is the one
    // made after the tool has run.
    await agent.whenIdle()
    return JSON.stringify(endpoint.requests.at(-1))
  }
  const asked = await ask(first, session!)
  for (const part of ['List the decisions first.', 'Owners by name.', 'sum-up', 'The table is at /t.'])
    expect(asked).toContain(part)
  // The first host has to be gone here, so that the second knows only what was left on disk.
  await first.root.fiber.dispose()

  const second = await start()
  expect(await second.targets().resolve(bot.id)).toBe(session)
  expect(await ask(second, session!)).toContain('The table is at /t.')
  // An agent without a bot gets neither the instructions nor the tool, which `allows` keeps from
  // it.
  const { agent } = await second.root.agents.create({ meta: {} })
  const other = await ask(second, agent.id)
  expect(other).not.toContain('decisions first')
  expect(other).not.toContain('bot_remember')

  await second.page.call('remove', bot.id)
  expect(second.market.archiveRoutines).toHaveBeenCalledWith(bot.id)
  expect(await second.targets().resolve(bot.id)).toBeUndefined()
  expect(second.page.watch('list')).toEqual([[]])
})

test('a bot whose tasks cannot be made is not added, and one of the market is taken on as it was seen', async () => {
  await scriptedHome()
  const { market, page } = await start()
  await expect(page.call('add', 'minutes', 9)).rejects.toThrow('模板不存在')
  // This time the template is found and its routines fail, which is a later step than the wrong
  // version above.
  market.seedRoutines.mockRejectedValueOnce(new Error('too long'))
  await expect(page.call('add', 'minutes', 3)).rejects.toThrow('too long')
  // Neither failure may leave a bot behind.
  expect(page.watch('list')).toEqual([[]])
  expect(await page.call('look', 'bot-1')).toMatchObject({ name: 'Tea' })
  // The market changes its mind between the look and the recruiting. The user gets the bot that
  // was looked at, so the name stays `Tea`.
  market.remote.detail.mockResolvedValue({ id: 'bot-1', name: 'What nobody has seen' })
  expect(await page.call('recruit', 'bot-1')).toMatchObject({ name: 'Tea' })
  expect(market.remote.recruit).toHaveBeenCalledWith('bot-1', { ownerKey: 'k' })
})

test('of a bot only what its user has chosen is published, and the next time in the same place', async () => {
  await scriptedHome()
  const { market, tasks, page } = await start()
  const { id } = await page.call('add', 'minutes', 3)
  const schedule = { kind: 'weekly', interval: 1, weekdays: [1], dayOfMonth: 1, time: '09:00' }
  // The two tasks differ only in their target, so the single one in the publication shows that the
  // other bot's task was left out.
  for (const targetId of [id, 'another']) {
    tasks.push({ title: 'Remind', instruction: 'Ask for notes', target: { mode: 'plugin', targetId }, schedule })
  }
  const whole = await page.call('publication', id)
  // Weekday 1 of a weekly schedule at 09:00 becomes `每周一 09:00`.
  const remind = { name: 'Remind', schedule: '每周一 09:00', action: 'Ask for notes' }
  expect(whole).toEqual({ instructions: TEMPLATE.instructions, memories: TEMPLATE.memories, tasks: [remind] })

  // The bot still has its memories; the empty list is the user's choice and must win.
  const wish = { ...whole, memories: [], categoryId: 'office', intro: 'Short' }
  await page.call('publish', id, wish)
  const content = {
    rolePosition: TEMPLATE.instructions,
    memories: [],
    skills: [{ capabilityId: 'cap-1' }],
    routines: [{ routineName: 'Remind', scheduleDesc: '每周一 09:00', actionDesc: 'Ask for notes' }],
  }
  const upload = { botName: TEMPLATE.name, categoryId: 'office', intro: 'Short', iconShape: 'star', content }
  expect(market.remote.upload).toHaveBeenCalledWith(expect.objectContaining(upload), { ownerKey: 'k' })
  // The second publishing goes to `update` with the id that the upload returned. Its status
  // `unknown` must reach the user as an error with the market's message.
  await expect(page.call('publish', id, wish)).rejects.toThrow('Look there first.')
  expect(market.remote.update).toHaveBeenCalledWith('market-1', expect.objectContaining(upload), { ownerKey: 'k' })
})

test('one damaged bot does not take the others with it, and the user hears where it is', async () => {
  const copies: string[] = []
  onTestFinished(onSetAside(({ copy }) => copies.push(copy)))
  const { home } = await scriptedHome()
  const file = path.join(home, 'kvr', 'bots.json')
  // Id and version of the template move under `template`, because a bot has an id of its own.
  const { id, version, ...known } = TEMPLATE
  const whole = { ...known, id: 'a', icon: { shape: 'star', color: 'red' }, template: { id, version } }
  mkdirSync(path.dirname(file), { recursive: true })
  // The first entry has nothing but an id and fails the schema, while the second one is complete.
  const damaged = JSON.stringify({ version: 1, bots: [{ id: 'b' }, whole] })
  writeFileSync(file, damaged)
  const { page } = await start()
  expect(page.watch('list')).toMatchObject([[{ id: 'a' }]])
  await page.call('remove', 'a')
  // The change writes only the bots that could be read, so the damaged entry is gone from the file
  // too.
  expect(JSON.parse(readFileSync(file, 'utf8')).bots).toEqual([])
  // The copy holds the file as it was before the change, with the damaged entry in it.
  expect(copies.map((copy) => readFileSync(copy, 'utf8'))).toEqual([damaged])
})

test('what a bot has noted for months leaves room for the conversation', async () => {
  // The same words as one of the first twenty notes below, so the bot notes something that it
  // already knows.
  const again = 'Check 7 is done.'
  const { home, endpoint } = await scriptedHome(
    { calls: [{ name: 'bot_remember', input: { note: again } }] },
    { text: ['Done.'] },
  )
  const checks = Array.from({ length: 5000 }, (_, index) => `Check ${index} is done.`)
  const { id, version, ...known } = TEMPLATE
  const memories = [...TEMPLATE.memories, ...checks]
  const bot = { ...known, memories, id: 'a', icon: { shape: 'star', color: 'red' }, template: { id, version } }
  mkdirSync(path.join(home, 'kvr'))
  writeFileSync(path.join(home, 'kvr', 'bots.json'), JSON.stringify({ version: 1, bots: [bot] }))
  const { root, targets } = await start()
  const agent = root.agents.get((await targets().resolve('a'))!)!
  agent.followup(createUserMessage({ content: [{ type: 'text', text: 'Go on.' }], source: { kind: 'user' } }))
  await agent.whenIdle()
  // One request comes before the note is made and one after it, and the memory is told anew in
  // each.
  const [before, after] = endpoint.requests.map(({ body }): string => body.messages[0].content)
  // Notes may take 32,768 bytes. The first twenty need 328, and then 1,707 of the latest fit with
  // 19 bytes each, back to `Check 3293`. Dashes and line breaks add some 5,000 bytes that are not
  // counted there, so the limit here is wider.
  expect(Buffer.byteLength(before!)).toBeLessThan(50_000)
  expect(before).toContain(TEMPLATE.memories[0])
  expect(before).toContain(checks.at(-1))
  expect(before).not.toContain(checks[100])
  // Two pieces mean that the note is there once. It has left its early place and stands after the
  // last check, as the latest note.
  expect(after!.split(again)).toHaveLength(2)
  expect(after!.indexOf(again)).toBeGreaterThan(after!.indexOf(checks.at(-1)!))
})
