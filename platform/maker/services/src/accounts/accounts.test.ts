import { once } from 'node:events'
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { request } from 'node:http'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { DEMO_ACCOUNT, type ServicesOptions, startServices } from '../index.ts'

const told: string[] = []

async function start(options: ServicesOptions = {}) {
  const services = await startServices({ tell: (line) => told.push(line), ...options })
  onTestFinished(() => services.close())
  /** The answer's data, or its refusal in words. */
  async function ask(route: string, body?: object, token = ''): Promise<any> {
    const [method, where] = route.split(' ')
    const answer = await fetch(`${services.url}/api/site/v1/${where}`, {
      method,
      headers: { authorization: `Bearer ${token}` },
      body: body && JSON.stringify(body),
    })
    const { success, data, message } = await answer.json()
    return success ? data : `${answer.status} ${message}`
  }
  return { ...services, ask }
}

const codeFor = (phone: string) => told.findLast((line) => line.includes(phone))!.slice(-6)

test('an account signs in by password, enters an organisation and leaves', async () => {
  const { ask } = await start()
  const { username, password, phone, organisations } = DEMO_ACCOUNT
  expect(await ask('POST auth/login', { account: username, password: 'something' })).toBe('400 账号或密码错误。')
  expect(await ask('POST auth/login', { account: 'nobody', password })).toBe('400 账号或密码错误。')
  const signIn = await ask('POST auth/login', { account: phone, password })
  expect(signIn.tenants.map((tenant: { name: string }) => tenant.name)).toEqual(organisations)
  expect(signIn.tenant).toBeUndefined()
  const [, second] = signIn.tenants
  const entered = await ask('POST auth/switch-tenant', { tenantId: second.id }, signIn.token)
  expect(entered.tenant).toEqual(second)
  expect(await ask('GET user/profile', undefined, signIn.token)).toMatch('401')
  expect(await ask('POST auth/switch-tenant', { tenantId: 'other' }, entered.token)).toMatch('403')
  await ask('POST auth/logout', {}, entered.token)
  expect(await ask('GET user/profile', undefined, entered.token)).toMatch('401')
})

test('no website reaches the services under a name of its own', async () => {
  const { url } = await start()
  const path = `${url}/api/site/v1/auth/login`
  const { username: account, password } = DEMO_ACCOUNT
  const headers = { host: `website.example:${new URL(url).port}` }
  const [answer] = await once(
    request(path, { method: 'POST', headers }).end(JSON.stringify({ account, password })),
    'response',
  )
  answer.resume()
  expect(answer.statusCode).toBe(403)
})

test('a code from the phone counts once, for a while, and only few are tried', async () => {
  const { ask, accounts } = await start()
  const phone = '13911112222'
  expect(await ask('POST auth/send-sms', { phone: '12' })).toMatch('400')
  expect(Date.parse((await ask('POST auth/send-sms', { phone })).cooldownUntil)).toBeGreaterThan(Date.now())
  expect(await ask('POST auth/send-sms', { phone })).toMatch('429')
  const code = codeFor(phone)
  const login = (code: string) => ask('POST auth/login/phone', { phone, code })
  expect(await login('wrong')).toBe('400 验证码错误，请重新输入。')
  expect((await login(code)).onboarding).toEqual({ step: 'account-setup' })
  expect(await login(code)).toMatch('400 验证码已失效')

  accounts.codes.cooldownMs = 0
  await ask('POST auth/send-sms', { phone })
  for (let tries = 0; tries < 5; tries += 1) await login('wrong')
  expect(await login(codeFor(phone))).toMatch('400 验证码已失效')
  accounts.codes.lifetimeMs = 0
  await ask('POST auth/send-sms', { phone })
  expect(await login(codeFor(phone))).toMatch('400 验证码已失效')
})

test('whoever is new names an account and joins or founds an organisation', async () => {
  const { ask, accounts } = await start()
  accounts.codes.cooldownMs = 0
  async function register(phone: string, username: string) {
    await ask('POST auth/send-sms', { phone })
    const { token } = await ask('POST auth/login/phone', { phone, code: codeFor(phone) })
    const registration = { username, password: 'secret-1', nickname: '小林', email: '' }
    const taken = { ...registration, username: DEMO_ACCOUNT.username }
    expect(await ask('POST auth/register/complete', taken, token)).toBe('409 该登录账号已被使用。')
    const { onboarding } = await ask('POST auth/register/complete', registration, token)
    expect(onboarding).toEqual({ step: 'organization' })
    return token
  }
  const founder = await register('13900000001', 'founder1')
  const { tenant } = await ask('POST customer-exp-app/auth-apply', { companyName: '新公司' }, founder)
  expect(tenant).toMatchObject({ name: '新公司', roleName: '管理员' })

  const { inviteCode } = accounts.organisations.get(tenant.id)!
  const joiner = await register('13900000002', 'joiner01')
  expect(await ask('POST tenant/join-requests/apply', { inviteCode: 'none' }, joiner)).toMatch('404')
  const applied = await ask('POST tenant/join-requests/apply', { inviteCode, remark: '' }, joiner)
  expect(applied.onboarding).toEqual({ step: 'submitted', application: 'join' })
  await fetch(/http\S+$/.exec(told.at(-1)!)![0])
  expect((await ask('GET user/profile', undefined, joiner)).tenant).toMatchObject({ name: '新公司', roleName: '成员' })
})

test('what is kept holds neither passwords nor tokens, and sessions outlive a restart until they end', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'services-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const { username, password } = DEMO_ACCOUNT
  const first = await start({ folder })
  const { token } = await first.ask('POST auth/login', { account: username, password })
  const tables = readdirSync(folder).filter((name) => name.endsWith('.json'))
  const kept = tables.map((name) => readFileSync(path.join(folder, name), 'utf8'))
  expect(kept.join()).toContain(username)
  expect(kept.join()).not.toMatch(new RegExp(`${password}|${token}`))

  await first.accounts.setPassword(first.accounts.byUsername(username)!, 'another')
  // Its own port is taken, still.
  const second = await start({ folder, port: Number(new URL(first.url).port) })
  expect(await second.ask('POST auth/login', { account: username, password })).toHaveProperty('token')
  expect((await second.ask('GET user/profile', undefined, token)).user.name).toBe(DEMO_ACCOUNT.name)
  const later = Date.now() + second.accounts.sessions.lifetimeMs
  vi.spyOn(Date, 'now').mockReturnValue(later)
  onTestFinished(() => void vi.restoreAllMocks())
  expect(await second.ask('GET user/profile', undefined, token)).toMatch('401')
})
