import { readdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { DEMO_ACCOUNT, startServices } from 'velquarin-services'
import { expect, onTestFinished, test, vi } from 'vitest'
import { scriptedEndpoint } from '../platform/host/kvr-llm/src/scripted-endpoint.ts'
import { type Desktop, machine, press } from './desktop.ts'

const ROUTE = '/api/velquarin-auth'

/** What the page hears when it asks for an action, or how things stand. */
const ask = (desktop: Desktop, action?: object) => {
  const headers = { 'content-type': 'application/json' }
  const init = action && { method: 'POST', headers, body: JSON.stringify(action) }
  return desktop.run(
    ({ page }, args) =>
      page()!.runScript<{ status: string; tenants?: { id: string }[] }>(
        `fetch(${args}).then((answer) => answer.json())`,
      ),
    JSON.stringify([ROUTE, init]).slice(1, -1),
  )
}

test('failures before and after a sign-in are reported as its account, which is still signed in after a restart', async () => {
  const services = await startServices()
  onTestFinished(() => services.close())
  const received = async (): Promise<{ accountId: string; message: string }[]> =>
    (await (await fetch(`${services.url}/received/exception-reports`)).json()).data
  const { username: account, password, phone } = DEMO_ACCOUNT
  const login = { action: 'password-login', account, password, agreementAccepted: true }

  const { start } = machine({ VELQUARIN_BASE_URL: services.url })
  const first = await start()
  await first.healthy()
  expect(await first.run(({ page }) => page()!.runScript('__VELQUARIN_AUTH__'))).toEqual({ status: 'signed-out' })
  const breakOff = async (path: string, action?: object) => {
    const mend = services.fail(path, { breakOff: true })
    const snapshot = await ask(first, action)
    mend()
    return snapshot
  }
  expect(await breakOff('/api/site/v1/auth/login', login)).toMatchObject({ warning: expect.any(String) })
  const { tenants } = await ask(first, login)
  const entered = await ask(first, { action: 'select-tenant', tenantId: tenants![0]!.id })
  expect(entered.status).toBe('authenticated')
  expect(await breakOff('/api/site/v1/user/profile')).toEqual(entered)
  await vi.waitFor(async () => expect(await received()).toHaveLength(2))
  const accountId = services.accounts.byPhone(phone)!.id
  expect(await received()).toMatchObject([
    { accountId, message: expect.stringContaining('POST /api/site/v1/auth/login') },
    { accountId, message: expect.stringContaining('GET /api/site/v1/user/profile') },
  ])
  await first.stop()

  const second = await start()
  await second.healthy()
  expect(await ask(second)).toEqual(entered)
  expect(await ask(second, { action: 'logout' })).toEqual({ status: 'signed-out' })
  expect(first.output() + second.output()).not.toContain(password)
})

/** Types into the field as soon as it is there and takes letters. */
const type = (desktop: Desktop, field: string, text: string) =>
  vi.waitFor(async () => {
    const source = `{
      const field = document.querySelector(${JSON.stringify(field)})
      field?.focus()
      !!field && field === document.activeElement && document.execCommand('insertText', false, ${JSON.stringify(text)})
    }`
    expect(await desktop.run(({ page }, script) => page()!.runScript(script), source)).toBe(true)
  })

/**
 * Stands for the phone: the page that shows the code has a button for it. It is pressed from within, as that page has a
 * process of its own: a key that comes before this one has drawn anything goes elsewhere, or nowhere.
 */
const scan = (desktop: Desktop) =>
  vi.waitFor(async () => {
    const isScanned = await desktop.run(async ({ page }) => {
      const isInSight = `!!document.querySelector('.kvrVlqWechatFrame:not(:has(.kvrVlqWechatFrame__cover)) iframe')`
      if (!(await page()!.runScript(isInSight))) return false
      const { debugger: browser } = page()!
      await browser.attach()
      let frame: string | undefined
      browser.on('message', ({ method, params }) => {
        if (method === 'Target.attachedToTarget') frame = String(params.sessionId)
      })
      await browser.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: false, flatten: true })
      if (frame)
        await browser.send('Runtime.evaluate', { expression: `document.querySelector('button').click()` }, frame)
      browser.detach()
      return frame !== undefined
    })
    expect(isScanned).toBe(true)
  })

test('somebody signs in with WeChat and a phone, rates an answer, which the maker gets, and leaves', async () => {
  const codes: string[] = []
  const services = await startServices({ tell: (line) => codes.push(line.slice(-6)) })
  onTestFinished(() => services.close())
  const endpoint = await scriptedEndpoint({ text: ['At 80 °C.'] })
  onTestFinished(() => endpoint.close())
  const { start } = machine({
    KVR_LLM_BASE_URL: endpoint.baseUrl,
    KVR_LLM_MODEL: 'scripted',
    VELQUARIN_BASE_URL: services.url,
    VELQUARIN_WECHAT_URL: services.url,
  })
  const desktop = await start()
  await desktop.healthy()
  await press(desktop, '微信扫码')
  await scan(desktop)
  await type(desktop, '[type=tel]', DEMO_ACCOUNT.phone)
  await press(desktop, '获取验证码')
  await vi.waitFor(() => expect(codes).toHaveLength(1))
  await type(desktop, '[autocomplete=one-time-code]:enabled', codes[0]!)
  await press(desktop, '验证并继续')
  await press(desktop, '确认进入')

  await type(desktop, '[data-composer-card] textarea', 'How hot?')
  await press(desktop, 'Send')
  await press(desktop, 'Good response')
  await press(desktop, 'Submit')
  await vi.waitFor(async () => {
    const { data } = await (await fetch(`${services.url}/received/session-feedback`)).json()
    expect(data).toMatchObject([{ accountId: services.accounts.byPhone(DEMO_ACCOUNT.phone)!.id, feedbackType: 'like' }])
  })
  await press(desktop, 'Settings')
  await press(desktop, '退出登录')
  await press(desktop, '密码登录')
  expect(desktop.output()).not.toContain(codes[0])
})

test('a new user registers by phone and founds an organisation; their password is kept nowhere', async () => {
  const codes: string[] = []
  const services = await startServices({ tell: (line) => codes.push(line.slice(-6)) })
  onTestFinished(() => services.close())
  const { home, start } = machine({ VELQUARIN_BASE_URL: services.url })
  const desktop = await start()
  await desktop.healthy()
  const password = 'not-to-be-kept'
  await press(desktop, '还没有账号？使用手机号注册')
  await type(desktop, '[type=tel]', '13911112222')
  await press(desktop, '获取验证码')
  await vi.waitFor(() => expect(codes).toHaveLength(1))
  await type(desktop, '[autocomplete=one-time-code]', codes[0]!)
  await press(desktop, '登录 / 注册')
  await type(desktop, '.kvrVlqRegistration [autocomplete=username]', 'newcomer')
  await type(desktop, '[aria-label=登录密码]', password)
  await type(desktop, '[aria-label=确认密码]', password)
  await type(desktop, '[autocomplete=nickname]', '小新')
  await press(desktop, '提交并继续')
  await press(desktop, '创建新企业\n填写公司信息，立即免费使用\n→')
  await type(desktop, '[autocomplete=organization]', '新茶')
  await press(desktop, '创建企业')
  await vi.waitFor(async () => {
    const { id } = services.accounts.byUsername('newcomer')!
    expect(services.accounts.organisations.of(id)).toMatchObject([{ name: '新茶' }])
    const focused = await desktop.run(({ page }) => page()!.runScript('document.activeElement.tagName'))
    expect(focused).toBe('TEXTAREA')
  })
  await desktop.stop()
  const kept = readdirSync(home, { recursive: true, withFileTypes: true }).filter(
    (entry) => entry.isFile() && readFileSync(path.join(entry.parentPath, entry.name)).includes(password),
  )
  expect(kept.map(({ name }) => name)).toEqual([])
  expect(desktop.output()).not.toContain(password)
})
