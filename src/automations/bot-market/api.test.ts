import { DEMO_ACCOUNT, startServices } from 'velquarin-services'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createBotMarketApi } from './api.ts'

const PATH = '/api/site/v1/bot-market'
const SWITCHED = '登录账号或企业已切换，请重新打开招募大厅。'
const INVALID_DATA = '招募大厅返回的数据无效，请稍后重试。'

/** The market as the demo account sees it, until somebody else signs in. */
async function start({ patienceMs = 15_000 } = {}) {
  const services = await startServices()
  onTestFinished(() => services.close())
  const { accounts, url } = services
  const identityOf = (phone: string) => {
    const account = accounts.ofPhone(phone)
    // The default applies only to an account without organisations, which then gets a new one.
    const [tenant = accounts.organisations.found('新公司', '', account.id)] = accounts.organisations.of(account.id)
    return { token: accounts.signIn(account, tenant.id).token!, tenantId: tenant.id, userId: account.id }
  }
  const demo = identityOf(DEMO_ACCOUNT.phone)
  let identity: typeof demo | undefined = demo
  const invalidateFromGateway = vi.fn(async () => undefined)
  const provider = {
    siteBaseUrl: `${url}/`,
    auth: {
      // Reads `identity` at each call, so a later `signInAs` shows at once through the same
      // provider object.
      snapshot: () => ({
        status: identity ? ('authenticated' as const) : ('signed-out' as const),
        user: { id: identity?.userId },
        tenant: identity && { id: identity.tenantId },
      }),
      requestIdentity: () => identity,
      // Compares by reference: each sign-in with a phone makes a new object, and whatever was
      // captured before stops being current.
      isCurrentRequest: (other: object) => other === identity,
      invalidateFromGateway,
    },
  }
  const asked: string[] = []
  const api = createBotMarketApi(
    () => provider,
    (address, init) => {
      // Keeps the method and the route below `PATH`, such as `GET /home`.
      asked.push(`${init!.method} ${String(address).slice(url.length + PATH.length)}`)
      // Replaces any signal that came in `init`, so `patienceMs` alone sets the time limit here.
      return fetch(address, { ...init, signal: AbortSignal.timeout(patienceMs) })
    },
  )
  return {
    api,
    asked,
    services,
    invalidateFromGateway,
    token: demo.token,
    signInAs(phone?: string) {
      identity = phone === undefined ? undefined : identityOf(phone)
    },
    /** The market answers this from now on. */
    answers(data: unknown, status = 200) {
      // A string goes out as it is, which allows broken JSON and refusals; other data is wrapped
      // as a success.
      const envelope = typeof data === 'string' ? data : JSON.stringify({ success: true, data })
      services.fail(PATH, { refuse: { status, body: envelope } })
    },
  }
}

const UPLOAD = {
  creatorName: ' 林晓 ',
  botName: '样品登记员',
  categoryId: 'category-office',
  iconShape: 'gem',
  iconColor: '#AABBCC',
  apiKey: 'stays here',
  content: {
    rolePosition: '登记样品。',
    memories: [{ content: '记下快递单号。' }],
    skills: [{ capabilityId: 'cap-1' }],
    routines: [{ routineName: '核对', scheduleDesc: '每天 9:00', actionDesc: '核对签收情况。' }],
  },
}

test('bots are found, looked at and recruited, and a detail is asked for once', async () => {
  const { api, asked } = await start()
  const home = await api.home()
  expect(home.featured).toHaveLength(4)
  expect(home.categories).toEqual(await api.categories())
  // Out-of-range paging is pulled into range: page 0 becomes 1 and size 500 becomes 100. The code
  // is trimmed.
  const page = await api.search({ pageNo: 0, pageSize: 500, categoryCode: ' trade ', keyword: '询盘' })
  expect(page).toMatchObject({ total: 1, pageNum: 1, pageSize: 100, list: [{ recruited: false, uploadedByMe: false }] })
  const { id } = page.list[0]!

  // Empties the record in place, since `api` keeps pushing to this same array.
  asked.length = 0
  // The second call finds the first one's pending promise, so both together make a single GET.
  const [detail, same] = await Promise.all([api.detail(id), api.detail(id)])
  expect(same).toEqual(detail)
  expect(detail).toMatchObject({ name: '询盘跟进助手', role: { position: expect.any(String) }, bindStatus: 'UNBOUND' })
  await api.detail(id, undefined, { fresh: true })
  expect(await api.recruit(id)).toMatchObject({ botId: id, status: 'ACTIVE' })
  expect(await api.detail(id)).toMatchObject({ recruited: true })
  // One GET for the pair, one for `fresh`, then the recruitment, which drops the remembered detail
  // and so causes the last GET.
  expect(asked).toEqual([`GET /bots/${id}`, `GET /bots/${id}`, `POST /bots/${id}/recruit`, `GET /bots/${id}`])
})

test('an account publishes a bot without its secrets and replaces it', async () => {
  const { api, services } = await start()
  const published = await api.upload(UPLOAD)
  if (published.status !== 'published') throw new Error(published.message)
  const { id } = published
  expect((await api.search({})).list[0]).toMatchObject({ id, uploadedByMe: true, iconColor: '#AABBCC' })
  expect(api.validateUpload(UPLOAD)).not.toHaveProperty('apiKey')
  expect(await api.update(id, { ...UPLOAD, botName: '样品员' })).toEqual(published)
  expect(await api.detail(id)).toMatchObject({ name: '样品员' })
  await expect(api.update('bot-support', UPLOAD)).rejects.toThrow('只能替换自己上传的 Bot。（HTTP 403，业务码 403）')

  // The bare refusal about the shape must come out as the longer text that names the icon sent.
  services.fail(PATH, { refuse: { status: 400, body: '{"success":false,"code":40001,"message":"图标形状不合法"}' } })
  await expect(api.upload(UPLOAD)).rejects.toThrow('尚不支持当前头像类型（iconShape：gem）')
  // Each change replaces top-level fields of `UPLOAD`; those within `content` therefore spread the
  // old content first.
  const bad: [object, string][] = [
    [{ iconShape: 'https://example.com/a.svg' }, '请选择有效的客户端内置图标。'],
    [{ iconColor: 'pink' }, '图标颜色应为客户端内置颜色 ID 或 #RRGGBB。'],
    [{ creatorName: 'x'.repeat(65) }, '创建者最多 64 字。'],
    [{ botName: ' ' }, 'Bot 名称不能为空。'],
    [{ categoryId: 'a/b' }, '分类无效。'],
    [{ content: { ...UPLOAD.content, allowCreateBot: 'yes' } }, '团队管理权限必须是布尔值。'],
    [{ content: { ...UPLOAD.content, skills: [{ capabilityId: 'a' }, { capabilityId: 'a' }] } }, '技能或技能包重复。'],
    [{ content: { ...UPLOAD.content, routines: Array(21).fill({}) } }, '例行任务最多 20 项。'],
    [{ content: [] }, '上传内容格式不正确。'],
  ]
  // The payload is checked before anything is sent, so these messages win over the refusal that
  // the market is still set to give.
  for (const [change, message] of bad) await expect(api.upload({ ...UPLOAD, ...change })).rejects.toThrow(message)
})

test('an answer without end is given up', async () => {
  const { api, answers } = await start()
  answers('x'.repeat(17 * 1024 * 1024))
  // The user gets a general error; the reason is found only in its `cause`.
  await expect(api.categories()).rejects.toMatchObject({ cause: { message: 'the answer is too long' } })
})

test('nobody sees what was meant for another account', async () => {
  const { api, services, signInAs } = await start()
  // Taken before the switch, so that it can be tried afterwards as an outdated owner.
  const owner = api.scope()
  const { id } = (await api.search({})).list[0]!
  await api.detail(id)
  await api.recruit(id)
  // Holds the answers back long enough for the sign-in below to happen while both requests are
  // under way.
  const endDelay = services.fail(PATH, { delayMs: 100 })
  const [detail, upload] = [api.detail(id), api.upload(UPLOAD)]
  signInAs('13700000000')
  await expect(detail).rejects.toThrow(SWITCHED)
  // A read can simply fail, but an upload may already have arrived, so its result is unknown
  // instead of an error.
  expect(await upload).toEqual({
    status: 'unknown',
    message: '账号已切换，上传结果未确认；请切回原企业检查招募大厅。',
  })
  endDelay()
  await expect(api.home(owner)).rejects.toThrow(SWITCHED)
  expect(() => api.scope(owner.ownerKey)).toThrow(SWITCHED)
  // The first account has recruited this bot; the second must get its own answer.
  expect(await api.detail(id)).toMatchObject({ recruited: false })
  signInAs()
  await expect(api.home()).rejects.toThrow('请先登录并选择企业')
})

test('a market that is slow, away or broken is told from one that refuses', async () => {
  // The limit of 200 ms ends before the delay of 400 ms, so each request times out.
  const slow = await start({ patienceMs: 200 })
  slow.services.fail(PATH, { delayMs: 400 })
  await expect(slow.api.home()).rejects.toThrow('无法连接招募大厅，请检查网络后重试。')
  // The text names 15 seconds whatever `patienceMs` is.
  const late = '请求超时（15 秒）。 替换结果未确认，请先在招募大厅检查，避免重复替换。'
  expect(await slow.api.update('b', UPLOAD)).toEqual({ status: 'unknown', message: `替换${late}` })

  const { api, services, token, answers, invalidateFromGateway } = await start()
  services.fail(PATH, { breakOff: true })
  expect(await api.upload(UPLOAD)).toMatchObject({ message: expect.stringMatching(/^上传网络连接失败（\w+）：/) })
  answers('<html>', 502)
  await expect(api.home()).rejects.toThrow('招募大厅请求失败，请稍后重试。')
  expect(await api.upload(UPLOAD)).toEqual({
    status: 'unknown',
    message: '上传接口返回 HTTP 502，响应不是有效的 JSON 对象。 上传结果未确认，请先在招募大厅检查，避免重复公开上传。',
  })
  // A success without the expected data proves nothing: an upload needs an id, a replacement needs
  // null.
  answers({})
  expect(await api.upload(UPLOAD)).toMatchObject({ status: 'unknown' })
  expect(await api.update('b', UPLOAD)).toMatchObject({ status: 'unknown' })
  // The message repeats the user's token, which has to be masked before it is shown.
  answers(`{"success":false,"message":" ${token} is worn "}`, 400)
  await expect(api.home()).rejects.toThrow(/^\[已隐藏\] is worn$/)
  expect(invalidateFromGateway).not.toHaveBeenCalled()
  // The code counts even as a string and under HTTP 200; only this refusal, not those before it,
  // reports the identity to the provider.
  answers('{"success":false,"code":"401"}')
  await expect(api.home()).rejects.toThrow('登录已失效，请重新登录。')
  expect(invalidateFromGateway).toHaveBeenCalledWith(api.scope().identity)
})

test('strange answers are refused, and strange pictures replaced', async () => {
  const { api, answers } = await start()
  const card = { id: 'x', name: '  ', iconShape: 'https://example.com/a.svg', iconColor: 'url(//example.com/a)' }
  const shown = { id: 'x', name: '未命名 Bot', intro: '', iconShape: 'acorn', iconColor: 'green' }
  // Six featured cards become four. The first section has no code and the second no bots, so
  // neither stays.
  answers({ featured: Array(6).fill(card), sections: [{ categoryCode: '', bots: [card] }, { categoryCode: 'a' }] })
  const home = await api.home()
  expect([home.featured.length, home.sections]).toEqual([4, []])
  expect(home.featured[0]).toMatchObject(shown)
  // Besides the paging defaults, this makes the client remember the whale for 'x', which the
  // detail below relies on.
  answers({ list: [{ ...card, iconShape: 'whale' }], total: -1 })
  expect(await api.search({ pageNo: 3 })).toMatchObject({ total: 0, pageNum: 3, pageSize: 12, pages: 0 })
  // The blank shape counts as missing, so the whale from the list is used; 'yes' isn't a boolean
  // and reads as false.
  answers({ id: 'x', memories: [' ', 7, 'Tea'], role: { position: '' }, recruited: 'yes', iconShape: ' ' })
  expect(await api.detail('x')).toMatchObject({
    ...shown,
    iconShape: 'whale',
    memories: ['Tea'],
    role: null,
    recruited: false,
  })

  answers({ featured: {} })
  await expect(api.home()).rejects.toThrow(INVALID_DATA)
  answers({ featured: [{ ...card, id: '../x' }] })
  await expect(api.home()).rejects.toThrow('Bot 标识无效，请重新打开招募大厅。')
  answers({ id: 'y' })
  // Without `fresh` the detail read above would be served from memory and the wrong id never seen.
  await expect(api.detail('x', undefined, { fresh: true })).rejects.toThrow(INVALID_DATA)
  answers({ id: 'x', routines: ['run'] })
  // The failure before has dropped the remembered answer, so this one asks again without `fresh`.
  await expect(api.detail('x')).rejects.toThrow(INVALID_DATA)
  answers({ recruitId: 'r', botId: 'x', status: 'PENDING' })
  await expect(api.recruit('x')).rejects.toThrow(INVALID_DATA)
  await expect(api.detail('../my-bots')).rejects.toThrow('Bot 标识无效')
})
