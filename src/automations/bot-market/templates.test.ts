/*
 * Checks the template service, the making of templates from market bots, the reading of schedules
 * and the choice of icons. Tasks are seeded into the automation service of a test host, so their
 * ids, repeats and archiving are seen from its list. The expected versions come from the built-in
 * catalog and change with it, while the expected icons follow from the hash of the id.
 */
import { AsyncLocalStorage } from 'node:async_hooks'
import { expect, test } from 'vitest'
import { startTestHost, testHome } from '../test-host.ts'
import type { BotMarketDetail } from './answers.ts'
import type { BotMarketApi } from './api.ts'
import { marketIcon, marketUploadIcon } from './avatar.ts'
import { marketRoutineSchedule } from './published-bot.ts'
import { createBotTemplateMarket } from './templates.ts'

/**
 * The market's API is an empty object because no test here calls it; the service merely hands it
 * on as `remote`.
 */
async function start() {
  const { automations } = await startTestHost(testHome())
  return { automations, market: createBotTemplateMarket(automations, {} as BotMarketApi) }
}

test('templates are found by their versions, and old ones are listed for the bots that have them', async () => {
  const { market } = await start()
  const versions = (...imported: { id: string; version: number }[]) =>
    market.list(imported).map(({ id, version }) => `${id} ${version}`)
  // Without imported versions the list holds just the current templates. Naming `meeting-notes 3`
  // below adds nothing, as it is current already; `export-prospects 4` is added from the history.
  const current = ['export-prospects 6', 'meeting-notes 3']
  expect(versions()).toEqual(current)
  expect(versions({ id: 'meeting-notes', version: 3 }, { id: 'export-prospects', version: 4 })).toEqual([
    ...current,
    'export-prospects 4',
  ])
  expect(market.find('export-prospects', 7)).toBeUndefined()
  // The store stands for the context of a call. `prepare` must find it undefined, or what it makes
  // would stay tied to the call that asked for it.
  const caller = new AsyncLocalStorage<string>()
  const prepare = async ({ name }: { name: string }) => [name, caller.getStore()]
  await caller.run('a call', async () => {
    // Version 1 isn't the current one, yet a bot can still be made of it.
    expect(await market.import('meeting-notes', 1, prepare)).toEqual(['会议纪要助手', undefined])
    await expect(market.import('meeting-notes', 9, prepare)).rejects.toThrow('模板不存在或版本已变更')
  })
})

test('the routines of a bot become tasks once, and end with it for good', async () => {
  const { automations, market } = await start()
  const template = market.get('export-prospects', 6)
  const seed = () => market.seedRoutines(template, { id: 'b', name: 'Mia' }, 'https://example.com/t')
  await seed()
  const tasks = automations.list()
  // The id is a fixed prefix and the 64 hex digits of a SHA-256. The link stands on a line of its
  // own after the steps.
  expect(tasks).toMatchObject([
    {
      id: expect.stringMatching(/^auto_template_[0-9a-f]{64}$/),
      title: '飞书潜客初筛',
      instruction: `${template.routines[0]!.content}\nhttps://example.com/t`,
      target: { mode: 'plugin', provider: 'vlq-qz-bot', targetId: 'b', targetTitle: 'Mia' },
      schedule: { kind: 'weekdays', weekdays: [1, 2, 3, 4, 5], time: '09:00' },
      enabled: true,
    },
  ])
  // The same bot, template and routine give the same id, so the list stays exactly as it was.
  await seed()
  expect(automations.list()).toEqual(tasks)
  // Archiving has to outlast a new seeding: the ids are still known, and the tasks must not come
  // back.
  await market.archiveRoutines('b')
  await seed()
  expect(automations.list()).toEqual([])
  // What the automation service refuses reaches the caller instead of being passed over.
  await expect(market.seedRoutines(template, { id: 'c', name: '' }, 'x'.repeat(1500))).rejects.toThrow('is invalid')
})

/**
 * Each odd entry is a case of its own: `a` comes twice, `b` and `q` are not official, 6点 is no
 * time the pattern knows, and the last action is one letter longer than the 1500 allowed. Neither
 * icon value is a known name or a six-digit colour, so both are replaced.
 */
const DETAIL: BotMarketDetail = {
  id: 'x',
  name: 'Tea',
  intro: '',
  description: 'Knows tea',
  creatorName: '',
  providerName: '',
  allowCreateBot: false,
  allowGroupChat: true,
  role: null,
  memories: ['Green at 80 °C'],
  skills: [
    { capabilityId: 'a', name: 'One', description: '' },
    { capabilityId: 'b', name: '', description: '' },
    { capabilityId: 'a', name: 'Two', description: '' },
  ],
  skillPackages: [
    { capabilityId: 'p', name: '', description: '' },
    { capabilityId: 'q', name: '', description: '' },
  ],
  routines: [
    { name: 'Soon', schedule: '每天 6点', action: 'Boil' },
    { name: 'Sunday', schedule: '每周日 18:00', action: 'Count' },
    { name: 'Long', schedule: '每天 6:00', action: 'x'.repeat(1501) },
  ],
  related: [],
  recruited: false,
  bindStatus: 'UNBOUND',
  iconShape: 'javascript:alert(1)',
  iconColor: 'red;background:url(//example.com)',
}

test('a bot of the market becomes a template: what is official, what is unknown and what is no schedule', async () => {
  const { market } = await start()
  const skills = [{ capabilityId: 'a', skillName: 'tea-one', name: 'Official', description: 'Pours' }]
  // This package has no `capabilityId`, so it is found by its `packageId` and gets the id that the
  // market gave.
  const packages = [{ packageId: 'p', name: 'Kettle', description: 'Boils', skillNames: ['kettle'] }]
  // The shape can be worked out: the hash of `x` is 4245442695, which leaves 15 when divided by
  // the 20 shapes, and index 15 is `acorn`. A change to the order or number of shapes breaks this.
  expect(market.prepareRemote(DETAIL, 'me', skills, packages)).toMatchObject({
    id: 'x',
    version: 1,
    marketOwner: 'me',
    description: 'Knows tea',
    instructions: 'Knows tea',
    avatar: { shape: 'acorn' },
    color: 'green',
    teamPermissions: { createBot: false, createGroup: true },
    skills: [
      { capabilityId: 'a', skillName: 'tea-one', name: 'Two', description: 'Pours' },
      { capabilityId: 'b', skillName: 'b', name: '官方技能', description: '' },
    ],
    requiredPackages: [
      { packageId: 'p', capabilityId: 'p', name: 'Kettle', skillNames: ['kettle'] },
      { packageId: 'q', name: '官方技能包', unresolved: true },
    ],
    routines: [{ key: 'market-routine-1', name: 'Sunday', content: 'Count', weekday: 7, time: '18:00' }],
    routineNotes: [{ name: 'Soon' }, { name: 'Long' }],
  })
})

test('schedules are read from their words', () => {
  const schedules: Record<string, object | undefined> = {
    ' 每个工作日 9:30 ': { weekday: 1, time: '09:30', workdays: true },
    '每周天08:05': { weekday: 7, time: '08:05' },
    '每日 23:59': { weekday: 1, time: '23:59', daily: true },
    '每天 24:00': undefined,
    '每周一 9:5': undefined,
    '每周一 9：30': undefined,
    '每 天 9:00': undefined,
    '每周 9:00': undefined,
  }
  // The text is passed as the message too, so that a failure says which schedule it was.
  for (const [text, schedule] of Object.entries(schedules)) expect(marketRoutineSchedule(text), text).toEqual(schedule)
})

test('an icon is the same for a bot wherever it is shown', () => {
  // The hash of `abc` is 440920331; modulo 20 that is 11, `kitty`.
  expect(marketIcon({ id: 'abc' })).toEqual({ iconShape: 'kitty', iconColor: 'cyan' })
  expect(marketIcon({ id: 'x', iconShape: 'zed', iconColor: '#ABCDEF' })).toEqual({
    iconShape: 'zed',
    iconColor: '#ABCDEF',
  })
  // `#abcd` has four digits instead of six, so the colour falls back. The shape differs from
  // `kitty` above because uploads use `defaultShape`, with further mixing and a list of seven.
  expect(marketUploadIcon({ id: 'abc', color: '#abcd' })).toEqual({ iconShape: 'gumdrop', iconColor: 'cyan' })
  expect(marketUploadIcon({ id: 'x', avatar: { shape: 'star' } })).toEqual({ iconShape: 'star', iconColor: 'green' })
  const withPicture = { id: 'x', avatar: { image: 'data:', shape: 'star' } }
  // The shape is drawn at random from 20, so 60 equal draws are practically impossible.
  const shapes = new Set(Array.from({ length: 60 }, () => marketUploadIcon(withPicture).iconShape))
  expect(shapes.size).toBeGreaterThan(1)
})
