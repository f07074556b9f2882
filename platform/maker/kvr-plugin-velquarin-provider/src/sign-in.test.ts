import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { inspect } from 'node:util'
import * as credentials from '@kestrove-ai/kvr-credentials'
import { Context } from '@kestrove-ai/ravlin'
import { type Services, startServices } from 'velquarin-services'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { VELQUARIN_GATEWAY_API_KEY_REF } from './contracts.ts'
import * as plugin from './index.ts'
import type { SignIn } from './sign-in.ts'

const DEMO = { username: 'tester', password: 'open sesame', phone: '13800000001', name: '林晓' }
/**
 * Only an explicit false is refused by act, so actions without this field pass as well.
 */
const agreed = { agreementAccepted: true }
const byPassword = { action: 'password-login', account: DEMO.username, password: DEMO.password, ...agreed }

let services: Services
/**
 * Lines from the service, such as phone codes and approval links. It is not emptied between tests,
 * so they read only the last line.
 */
const told: string[] = []

beforeEach(async () => {
  const home = mkdtempSync(path.join(tmpdir(), 'sign-in-'))
  onTestFinished(() => rmSync(home, { recursive: true }))
  // The credentials file lies in this directory, so a fresh one keeps a sign-in from leaking into
  // the next test.
  vi.stubEnv('KVR_HOME', home)
  services = await startServices({
    tell: (line) => told.push(line),
    demo: { ...DEMO, organisations: ['晨光', '远帆'] },
  })
  onTestFinished(() => services.close())
  // Set before any start, because the plugin picks the service sign-in only when this variable has
  // a value.
  vi.stubEnv('VELQUARIN_BASE_URL', services.url)
})
afterEach(() => vi.unstubAllEnvs())

/** A start of the host. What it says of failures and to its log is collected. */
async function start() {
  const root = new Context()
  onTestFinished(() => root.fiber.dispose())
  const said: unknown[] = []
  root.logger.exporter({ export: ({ content }) => void said.push(...content) })
  // Failures of the service arrive here through the plugin's failed hook, and share one list with
  // the log so that both can be searched for secrets.
  root.provide('velquarinAuthDiagnostics', { capture: (failure) => void said.push(failure) })
  await root.plugin(credentials)
  await root.plugin(plugin)
  const auth = root.velquarinProvider.auth as SignIn
  // Restoring a kept sign-in is asynchronous; a test that went on earlier would see loading
  // instead of the outcome.
  await vi.waitFor(() => expect(auth.snapshot().status).not.toBe('loading'))
  const gatewayKey = async () => (await root.credentials.resolve(VELQUARIN_GATEWAY_API_KEY_REF))?.value
  return { root, auth, said, gatewayKey, act: (action: string, fields = {}) => auth.act({ action, ...fields }) }
}

test('a sign-in is told to everybody, kept for the next start and gone when its user leaves', async () => {
  const { root, auth, act, gatewayKey, said } = await start()
  const changes: string[] = []
  const invalidated = vi.fn()
  root.velquarinProvider.subscribeAuthChanges(() => changes.push(auth.snapshot().status))
  auth.subscribeRequestInvalidation(invalidated)
  expect(auth.snapshot()).toEqual({ status: 'signed-out' })

  const selection = await auth.act(byPassword)
  expect(selection?.tenants).toMatchObject([{ name: '晨光', roleName: '管理员' }, { name: '远帆' }])
  // The password alone gives no identity for requests and no gateway key; both come with the
  // choice of an organisation.
  expect([auth.requestIdentity(), await gatewayKey()]).toEqual([undefined, undefined])
  const [first, second] = selection!.tenants!
  expect(await act('select-tenant', { tenantId: first!.id })).toMatchObject({ status: 'authenticated', tenant: first })
  const identity = auth.requestIdentity()!
  expect(identity.token).toBe(await gatewayKey())
  expect(auth.automationIdentity()).toEqual({ accountId: auth.snapshot().user!.id, tenantId: first!.id })
  // Nobody had an identity before, so entering the first organisation invalidates nothing.
  expect(invalidated).not.toHaveBeenCalled()

  // Whoever only looks around stays who they are.
  expect(await act('start-tenant-selection')).toMatchObject({ status: 'tenant-selection', selection: 'switch' })
  expect(await act('cancel-tenant-selection')).toMatchObject({ status: 'authenticated' })
  // The page may not have heard of it.
  expect(await act('cancel-tenant-selection')).toMatchObject({ status: 'authenticated' })
  expect(auth.isCurrentRequest(identity)).toBe(true)
  await act('start-tenant-selection')
  expect(await act('select-tenant', { tenantId: second!.id })).toMatchObject({ tenant: second })
  // Changing the organisation makes the earlier identity stale, and its holders hear of it exactly
  // once.
  expect([auth.isCurrentRequest(identity), invalidated.mock.calls.length]).toEqual([false, 1])

  // The second host finds the sign-in in the shared home, in the organisation that was chosen
  // last.
  const next = await start()
  expect(next.auth.snapshot()).toMatchObject({ status: 'authenticated', tenant: second })
  const { token } = next.auth.requestIdentity()!
  await next.act('logout')
  expect([next.auth.snapshot(), await next.gatewayKey()]).toEqual([{ status: 'signed-out' }, undefined])
  // Logout has to remove the sign-in as well as the gateway key, so the file is compared whole.
  expect(readFileSync(path.join(process.env.KVR_HOME!, 'credentials.json'), 'utf8')).toBe('{}\n')

  // The first host still shows the sign-in until the gateway refuses it.
  await auth.invalidateFromGateway(auth.requestIdentity()!)
  expect(auth.snapshot()).toEqual({ status: 'signed-out', warning: '登录已失效，请重新登录。' })
  // The repeated cancel above has no entry here: an action that changes nothing tells nobody.
  expect(changes).toEqual([
    'tenant-selection',
    'authenticated',
    'tenant-selection',
    'authenticated',
    'tenant-selection',
    'authenticated',
    'signed-out',
  ])
  // The depth lets inspect reach nested causes and request details, where a password or token
  // could hide.
  expect(inspect([said, next.said], { depth: 9 })).not.toMatch(
    new RegExp(`${DEMO.password}|${token}|${identity.token}`),
  )
})

test('an organisation that is created can be chosen, and one that is refused does not look like it', async () => {
  const { auth, act } = await start()
  const sourceTenantId = (await auth.act(byPassword))!.tenants![0]!.id
  const wanted = { companyName: '新公司', officialWebsite: '', sourceTenantId }
  const created = await act('create-tenant', wanted)
  expect(created!.tenants!.at(-1)).toMatchObject({ id: created!.createdTenantId, name: '新公司' })
  // The id from the first creation must be gone, or the page could take the refused attempt for a
  // success.
  const refused = { warning: '该公司名称已被使用。', createdTenantId: undefined }
  expect(await act('create-tenant', wanted)).toMatchObject(refused)
})

test('who is new sets up an account, and enters the organisation that lets them in', async () => {
  const { act, auth } = await start()
  const phone = '13900000003'
  const codeSent = await act('request-phone-code', { phone, ...agreed })
  expect(Date.parse(codeSent!.cooldownUntil!)).toBeGreaterThan(Date.now())
  // The code is the last six characters of the newest line from the service.
  const code = told.at(-1)!.slice(-6)
  expect(await act('phone-login', { phone, code: '', ...agreed })).toMatchObject({
    warning: '验证码错误，请重新输入。',
  })
  // The empty attempt before has not used up the code.
  expect(await act('phone-login', { phone, code, ...agreed })).toMatchObject({ step: 'account-setup' })
  const registration = { username: 'newcomer', password: 'secret-1', nickname: '小陈', email: '' }
  expect(await act('complete-registration', registration)).toEqual({ status: 'onboarding', step: 'organization' })

  // The service may have founded the company before the connection broke: the next try looks first.
  const mend = services.fail('/api/site/v1/customer-exp-app', { breakOff: true })
  // The connection broke, so act notes the uncertain state of this action: the application may
  // exist.
  expect(await act('apply-company', { companyName: '新芽' })).toMatchObject({ application: 'company' })
  mend()
  // With that state set, act reads the profile instead of sending the form, so the empty name
  // never reaches the service. Finding no company clears the way for a new application.
  expect(await act('apply-company', { companyName: '' })).toMatchObject({ warning: '企业尚未创建，请重新提交。' })

  expect(await act('refresh-onboarding')).toMatchObject({ warning: '没有查到您的申请，请先选择入驻方式。' })
  // Founded directly at the service by somebody else, to get an invite code for the newcomer.
  const { inviteCode } = services.accounts.organisations.found('已有企业', '', 'somebody')
  expect(await act('apply-join-tenant', { inviteCode })).toMatchObject({ step: 'submitted', application: 'join' })
  expect(await act('refresh-onboarding')).toMatchObject({ warning: '申请仍在审核中，请稍后再查看。' })
  // Opening the link at the end of the newest line approves the request to join; the next refresh
  // then enters the organisation.
  await fetch(/http\S+$/.exec(told.at(-1)!)![0])
  expect(await act('refresh-onboarding')).toMatchObject({ status: 'authenticated', tenant: { roleName: '成员' } })
  await act('logout')
  expect(await auth.act({ ...byPassword, account: 'newcomer', password: 'secret-1' })).toMatchObject({
    user: { name: '小陈' },
  })
})

test('a service that fails is told to the user and to the diagnostics, without what was typed', async () => {
  const { auth, said } = await start()
  const login = '/api/site/v1/auth/login'
  // A line break cannot stand in a header value, so this token is useless although the answer
  // looks like a success.
  const data = { token: 'no header\ntakes this', expiresAt: '2100-01-01T00:00:00Z', user: { id: '1' }, tenants: [] }
  // The status is null where no complete answer was read: the connection broke, or the body of 17
  // MiB passed the limit of 16 MiB. A complete answer that makes no sense keeps its status.
  const faults = [
    { fault: { refuse: { status: 200, body: JSON.stringify({ success: true, data }) } }, httpStatus: 200 },
    { fault: { breakOff: true }, httpStatus: null },
    { fault: { refuse: { status: 502, body: 'Bad gateway' } }, httpStatus: 502 },
    { fault: { refuse: { status: 200, body: `<p>${DEMO.password}` } }, httpStatus: 200 },
    // Nobody reads it to its end.
    { fault: { refuse: { status: 200, body: ' '.repeat(17 * 1024 * 1024) } }, httpStatus: null },
  ]
  for (const { fault, httpStatus } of faults) {
    const mend = services.fail(login, fault)
    expect(await auth.act(byPassword)).toMatchObject({ status: 'signed-out', warning: expect.stringContaining('请') })
    mend()
    expect(said.at(-1)).toMatchObject({ action: 'password-login', method: 'POST', route: login, httpStatus })
  }
  expect(inspect(said, { depth: 9 })).not.toContain(DEMO.password)
  // From here on come refusals and unknown actions, which are no failures of the service; the
  // count at the end shows that none was reported.
  expect(await auth.act({ ...byPassword, password: 'wrong' })).toMatchObject({ warning: '账号或密码错误。' })
  expect(await auth.act({ ...byPassword, agreementAccepted: false })).toMatchObject({
    warning: '请先阅读并同意服务协议和隐私协议。',
  })
  // Every object inherits a property of this name, so a lookup that did not ask for own keys would
  // take it for a known action.
  expect(await auth.act({ action: 'constructor' })).toBeUndefined()
  expect(said).toHaveLength(faults.length)
})

test('a start without the service takes its user for who it was, and one after the end of the session asks to sign in', async () => {
  const { auth, act } = await start()
  const { tenants } = (await auth.act(byPassword))!
  const mend = services.fail('/api/site/v1/user/profile', { breakOff: true })
  // No organisation was chosen yet, so what is kept is not enough to show a user, and the host
  // reports that it is reconnecting.
  expect((await start()).auth.snapshot()).toEqual({ status: 'error', reconnecting: true })
  await act('select-tenant', { tenantId: tenants![0]!.id })
  const later = await start()
  // Now the last answer of the service is kept with the token, and the new host shows the same
  // user and organisation without asking.
  expect(later.auth.snapshot()).toEqual(auth.snapshot())
  // Work that nobody watches waits until the service has spoken.
  const changed = vi.fn()
  later.auth.subscribe(changed)
  expect(later.auth.automationIdentityLoading()).toBe(true)
  mend()
  // The test calls no refresh: the host tries again by itself, and one success gives one notice.
  await vi.waitFor(() => expect(changed).toHaveBeenCalledOnce())
  expect(later.auth.automationIdentityLoading()).toBe(false)

  services.accounts.sessions.closeAll(auth.snapshot().user!.id!)
  expect(await later.auth.refresh()).toEqual({ status: 'signed-out', warning: '登录已失效，请重新登录。' })
  // The refused sign-in is no longer kept, so the next start has nothing to restore and shows no
  // warning.
  expect((await start()).auth.snapshot()).toEqual({ status: 'signed-out' })
})

test('while somebody signs out, an answer on its way changes nothing', async () => {
  const { auth, act } = await start()
  await auth.act(byPassword)
  const profile = '/api/site/v1/user/profile'
  // The delay holds the profile answer back long enough for the logout to overtake it.
  const mend = services.fail(profile, { delayMs: 100 })
  const reading = auth.refresh()
  await act('logout')
  // The late answer still describes a signed-in user, but the refresh gives the state after the
  // logout.
  expect(await reading).toEqual({ status: 'signed-out' })
  mend()

  // Nor does a failure, after a start without the service.
  await auth.act(byPassword)
  // Stays broken to the end of the test; the service belongs to this test alone.
  services.fail(profile, { breakOff: true })
  const later = await start()
  expect(later.auth.snapshot()).toMatchObject({ reconnecting: true })
  const retrying = later.auth.refresh()
  await later.act('logout')
  expect(await retrying).toEqual({ status: 'signed-out' })
})

test('without the service a sign-in lasts, also where the clock says that its time is over', async () => {
  const { auth, act } = await start()
  const { tenants } = (await auth.act(byPassword))!
  await act('select-tenant', { tenantId: tenants![0]!.id })
  const mend = services.fail('/api/site/v1/user/profile', { breakOff: true })
  // Puts the clock exactly on the expiry, which already counts as over for unattended work.
  vi.spyOn(Date, 'now').mockReturnValue(Date.parse(auth.snapshot().expiresAt!))
  onTestFinished(() => void vi.restoreAllMocks())
  expect(auth.automationIdentity()).toBeUndefined()
  // An unreachable service proves nothing about the session, so the user stays signed in despite
  // the clock.
  expect(await auth.refresh()).toMatchObject({ status: 'authenticated' })
  mend()
  // The clock has not moved; only the answer of the service ends the sign-in.
  expect(await auth.refresh()).toEqual({ status: 'signed-out', warning: '登录已失效，请重新登录。' })
})
