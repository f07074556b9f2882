/*
 * Plays the desktop WeChat sign-in through in a browser page, with the host's routes, the desktop
 * bridge and the auth client faked. A test gives fakeDesktop one answer per action, draws the
 * component, and then acts as the user or, through scan, as the phone. Answers are looked up at
 * each request, so replacing one between two steps changes what the next request gets. The
 * recorded calls show what reached the service, and bridge.awaited shows which scan the desktop
 * still waits for.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { draw } from '../../../../client-packages/workspace/model/test-page.tsx'
import { DesktopWechatLogin } from './DesktopWechatLogin.tsx'
import { fakeAuth, fakeDesktop, SCAN_PAGE } from './test-wechat.ts'

/**
 * One minute ahead, so that nothing expires during a test and a resend countdown starts at 60.
 */
const later = () => new Date(Date.now() + 60_000).toISOString()
const qr = (state: string, url = SCAN_PAGE) => ({ status: 'qr', state, url, expiresAt: later() })
const frame = page.getByTitle('微信登录二维码')
const button = (name: string) => page.getByRole('button', { name, exact: true })
const alert = page.getByRole('alert')

test('a WeChat that has no account yet gets one by phone, and the page follows', async () => {
  const { calls, scan, answers, bridge } = fakeDesktop({
    start: qr('a'),
    authorize: { status: 'phone', state: 'a', expiresAt: later() },
    'send-code': () => ({ status: 'code-sent', cooldownUntil: later() }),
    'bind-phone': { status: 'error', message: '验证码错误' },
  })
  const { client } = fakeAuth({ status: 'signed-out' })
  client.refresh.mockResolvedValue({ status: 'signed-out' })
  draw(<DesktopWechatLogin agreement authClient={client} warning="从前的提示" />)
  // The attribute is compared whole, so a further permission, such as navigating the top window,
  // would fail here.
  await expect.element(frame).toHaveAttribute('sandbox', 'allow-scripts allow-same-origin allow-forms')
  await expect.element(alert).toHaveTextContent('从前的提示')
  // Of these three scans one counts. The first has a state nobody waits for, and the second ends
  // the waiting for 'a', so the third is ignored too. The calls below therefore hold a single
  // authorize.
  scan('another')
  scan('a')
  scan('a')

  await expect.element(page.getByLabelText('手机号码')).toHaveFocus()
  // Ten digits with a 2 in second place, which the phone pattern rejects on both counts.
  await userEvent.keyboard('1291111222')
  await expect.element(button('获取验证码')).toBeDisabled()
  await page.getByLabelText('手机号码').fill('13911112222')
  await button('获取验证码').click()
  // A second may pass before the label is read, hence 60 or 59.
  await expect.element(page.getByRole('button', { name: /^(60|59)s 后重发$/ })).toBeDisabled()
  await expect.element(page.getByLabelText('短信验证码')).toHaveFocus()
  await userEvent.keyboard('1234{Enter}')
  await expect.element(alert).toHaveTextContent('验证码错误')
  await expect.element(page.getByLabelText('手机号码')).toHaveValue('13911112222')

  answers['bind-phone'] = { status: 'continue' }
  // Enter reaches the form because the code field gets the focus back once the failed request is
  // over. The code was kept as well, so the same bind is sent twice.
  await userEvent.keyboard('{Enter}')
  await expect.element(alert).toHaveTextContent('登录状态更新失败，请重试进入客户端')
  // The desktop was told to stop waiting, but the service gets no cancel, as the full list of
  // calls below confirms.
  expect(bridge.awaited).toBe('')
  client.refresh.mockResolvedValue({ status: 'authenticated' })
  // Retrying only refreshes the auth client again, so it adds nothing to the calls.
  await button('重试进入').click()
  await expect.element(page.getByText('正在进入客户端…')).toBeVisible()
  const phone = { state: 'a', phone: '13911112222' }
  const bind = { action: 'bind-phone', ...phone, code: '1234' }
  expect(calls).toEqual([
    { action: 'start', agreementAccepted: true },
    { action: 'authorize', state: 'a', code: 'code' },
    { action: 'send-code', ...phone },
    bind,
    bind,
  ])
})

test('what the user leaves behind is given up on both sides', async () => {
  const first = Promise.withResolvers<object>()
  const { answers, calls, actions, bridge, scan } = fakeDesktop({ start: () => first.promise })
  const { client } = fakeAuth({ status: 'signed-out' })
  const show = draw(<DesktopWechatLogin agreement={false} authClient={client} />)
  await expect.element(page.getByText('同意协议后开始扫码')).toBeVisible()
  expect(calls).toEqual([])
  show(<DesktopWechatLogin agreement authClient={client} />)
  await vi.waitFor(() => expect(actions()).toEqual(['start']))
  show(<DesktopWechatLogin agreement={false} authClient={client} />)
  await expect.element(page.getByText('同意协议后开始扫码')).toBeVisible()
  // The answer arrives after the agreement was withdrawn. Its state is cancelled at the service,
  // and the desktop never begins to wait for it.
  first.resolve(qr('late'))
  await vi.waitFor(() => expect(calls.at(-1)).toEqual({ action: 'cancel', state: 'late' }))
  expect(bridge.awaited).toBe('')

  answers.start = qr('b')
  show(<DesktopWechatLogin agreement authClient={client} />)
  await expect.element(frame).toBeVisible()
  const next = Promise.withResolvers<object>()
  answers.start = () => next.promise
  await button('刷新二维码').click()
  expect(calls.at(-2)).toEqual({ action: 'cancel', state: 'b' })
  // This scan still matches, but it has to wait while the new start is running. The answer with
  // 'c' then discards it, so no authorize is sent.
  scan('b')
  next.resolve(qr('c'))
  await expect.element(frame).toBeVisible()
  expect([bridge.awaited, actions().includes('authorize')]).toEqual(['c', false])
  show(null)
  await vi.waitFor(() => expect(calls.at(-1)).toEqual({ action: 'cancel', state: 'c' }))
  expect(bridge.awaited).toBe('')
})

const OPENING_FAILED = '无法打开微信扫码，请重启客户端后重试'

// Each row has a name, the answer to start, and the message expected. The first two addresses are
// turned down before the desktop is asked to wait: one is not http or https, the other has the
// page's own origin.
test.each<[string, object, string]>([
  ['a page that could reach the desktop', qr('a', 'javascript:top.done=1'), OPENING_FAILED],
  ['a page of the host itself', qr('a', location.origin), OPENING_FAILED],
  ['a refusal', { status: 'error', message: '稍后再试' }, '稍后再试'],
  ['an error', new Response('', { status: 500 }), '无法连接微信登录服务，请重试'],
  ['no JSON', new Response('<html>'), '无法连接微信登录服务，请重试'],
])('%s starts nothing, and the next try may', async (_, answer, message) => {
  const { answers } = fakeDesktop({ start: answer })
  draw(<DesktopWechatLogin agreement authClient={fakeAuth({ status: 'signed-out' }).client} />)
  await expect.element(alert).toHaveTextContent(message)
  await expect.element(page.getByText('微信登录尚未完成')).toBeVisible()
  expect(frame.elements()).toEqual([])
  answers.start = qr('b')
  await button('重新扫码').click()
  await expect.element(frame).toBeVisible()
})

test('an authorisation that has ended needs a new scan', async () => {
  // Without expiresAt the phone step never runs out by itself, so it is the refused send-code that
  // ends it.
  const { scan, answers } = fakeDesktop({ start: qr('a'), authorize: { status: 'phone', state: 'a' } })
  draw(<DesktopWechatLogin agreement authClient={fakeAuth({ status: 'signed-out' }).client} />)
  await expect.element(frame).toBeVisible()
  scan('a')
  await page.getByLabelText('手机号码').fill('13911112222')
  answers['send-code'] = { status: 'error', message: '已过期', restartRequired: true }
  await button('获取验证码').click()
  await expect.element(alert).toHaveTextContent('已过期')
  // Expires at once, so the expiry notice takes the place of the frame although the start
  // succeeded.
  answers.start = { ...qr('b'), expiresAt: new Date().toISOString() }
  await button('重新扫码').click()
  await expect.element(page.getByText('二维码已过期')).toBeVisible()
})
