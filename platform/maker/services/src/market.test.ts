/*
 * Tests the bot market over HTTP against services started afresh in each test. `start` signs in
 * two accounts, each with an organisation, and gives each a function that sends requests in its
 * name. The tests then compare what the two see, which shows what belongs to one organisation or
 * account and what is common to both.
 */
import { expect, onTestFinished, test } from 'vitest'
import { DEMO_ACCOUNT, startServices } from './index.ts'

const PATH = '/api/site/v1/bot-market'

async function start() {
  // Without a folder everything stays in memory, so the tests share no data.
  const services = await startServices()
  onTestFinished(() => services.close())
  const { accounts, url } = services
  const ofPhone = (phone: string) => {
    const account = accounts.ofPhone(phone)
    // The default runs only when the account belongs to no organisation yet, so a new company is
    // founded just for an account that has none.
    const [tenant = accounts.organisations.found('新公司', '', account.id)] = accounts.organisations.of(account.id)
    const { token } = accounts.signIn(account, tenant.id)
    return async (route: string, body?: object): Promise<any> => {
      const [method, where] = route.split(' ')
      const headers = { authorization: `Bearer ${token}`, 'client-id': tenant.id }
      const answer = await fetch(`${url}${PATH}${where}`, { method, headers, body: body && JSON.stringify(body) })
      const { success, data, message } = await answer.json()
      // A refusal comes back as text, such as "400 图标形状不合法", instead of being thrown. That lets a
      // test compare status and message in one go, or match the status alone.
      return success ? data : `${answer.status} ${message}`
    }
  }
  return { ...services, ask: ofPhone(DEMO_ACCOUNT.phone), askAsOther: ofPhone('13700000000') }
}

/**
 * Uploads use other field names than the bot that is read back: `botName` becomes `name`,
 * `rolePosition` belongs to the nested `content`, and `routineName` returns as a routine's `name`.
 * The capital letters in `iconColor` also show that case is accepted.
 */
const UPLOAD = {
  creatorName: '林晓',
  botName: '样品登记员',
  intro: '记下每一件寄出的样品。',
  categoryId: 'category-office',
  iconShape: 'gem',
  iconColor: '#AABBCC',
  content: {
    rolePosition: '登记样品。',
    memories: [{ content: '记下快递单号。' }],
    skills: [{ capabilityId: 'cap-of-another-market' }],
    routines: [{ routineName: '核对', scheduleDesc: '每天 9:00', actionDesc: '核对签收情况。' }],
  },
}

test('an organisation finds bots and takes them on, once and for itself', async () => {
  const { url, ask, askAsOther } = await start()
  expect((await fetch(`${url}${PATH}/home`)).status).toBe(401)
  const home = await ask('GET /home')
  expect(home.categories).toEqual(await ask('GET /categories'))
  expect(home.sections).toHaveLength(home.categories.length)

  const trade = await ask('GET /bots?pageNo=2&pageSize=1&categoryCode=trade')
  // Two official bots are in trade, so with one to a page the second page holds the last of them.
  expect(trade).toMatchObject({ total: 2, pageNum: 2, pageSize: 1, pages: 2, list: [{ categoryCode: 'trade' }] })
  const { list } = await ask(`GET /bots?keyword=${encodeURIComponent('询盘')}`)
  expect(list).toHaveLength(1)
  expect(await ask('GET /bots?pageSize=1000')).toBe('400 查询条件不正确。')

  const [{ id }] = list
  const { skills, skillPackages, related } = await ask(`GET /bots/${id}`)
  // The bot found lists two capabilities, one plain skill and one marked `isPackage`, and they
  // arrive in separate lists.
  expect([skills, skillPackages, related].map(({ length }) => length)).toEqual([1, 1, 1])
  const recruitment = await ask(`POST /bots/${id}/recruit`)
  expect(recruitment).toMatchObject({ botId: id, status: 'ACTIVE' })
  // Taking a bot on again answers the same recruitment rather than making a second one.
  expect(await ask(`POST /bots/${id}/recruit`)).toEqual(recruitment)
  expect(await ask(`GET /bots/${id}`)).toMatchObject({ recruited: true })
  expect(await askAsOther(`GET /bots/${id}`)).toMatchObject({ recruited: false })
})

test('an account publishes bots that only it can replace', async () => {
  const { ask, askAsOther } = await start()
  const id = await ask('POST /my-bots', UPLOAD)
  // Read by the other account, which shows that a published bot is visible beyond its own
  // organisation. The unknown skill id is kept, and `providerName`, which the upload lacks, is
  // filled in by the service.
  expect(await askAsOther(`GET /bots/${id}`)).toMatchObject({
    name: '样品登记员',
    providerName: '晨光外贸',
    memories: ['记下快递单号。'],
    skills: [{ capabilityId: 'cap-of-another-market' }],
    routines: [{ name: '核对', schedule: '每天 9:00', action: '核对签收情况。' }],
  })
  expect(await askAsOther(`PUT /my-bots/${id}`, { ...UPLOAD, id })).toMatch('403')
  // Success without data is null here, whereas a refusal would be text.
  expect(await ask(`PUT /my-bots/${id}`, { ...UPLOAD, id, botName: '样品员' })).toBeNull()
  expect(await ask(`GET /bots/${id}`)).toMatchObject({ name: '样品员' })
  expect(await ask('POST /my-bots', { ...UPLOAD, iconShape: 'triangle' })).toBe('400 图标形状不合法')
  expect(await ask('POST /my-bots', { ...UPLOAD, iconColor: 'pink' })).toBe('400 图标颜色不合法')
  expect(await ask('GET /bots/gone')).toMatch('404')
})
