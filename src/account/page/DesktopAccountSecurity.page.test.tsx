/*
 * Drives the security panel in a real browser against fakes for the desktop's answers and the
 * sign-in client. Each panel test goes through show(), which draws the panel and hands back the
 * recorded calls together with an answers object. Tests change entries of that object between
 * steps, so that the same action gets a different reply the next time. Focus is checked as closely
 * as text, because much of the typing goes to whatever has the focus. The last test calls the
 * phone masking function directly.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { draw } from '../../../client-packages/workspace/model/test-page.tsx'
import { DesktopAccountSecurity } from './DesktopAccountSecurity.tsx'
import { maskPhone } from './security-parts.tsx'
import { fakeAuth, fakeDesktop, SCAN_PAGE } from './wechat/test-wechat.ts'

/**
 * What a load answers unless a test overrides it. The phone matters: without one the password
 * button stays disabled.
 */
const ready = { status: 'ready', profile: { phone: '13800000000' }, wechat: { status: 'unbound' } }
/**
 * The state tells one binding attempt from another, so a test can say which one was scanned or
 * cancelled.
 */
const qr = (state: string) => ({ status: 'wechat-qr', state, url: SCAN_PAGE })
const button = (name: string) => page.getByRole('button', { name, exact: true })
const dialog = page.getByRole('dialog')
const alert = page.getByRole('alert')
const code = page.getByLabelText('短信验证码')

/**
 * Answers given by a test win over the default load because they are spread after it. Calling
 * leave() draws nothing in place of the panel, which unmounts it and runs its cleanup.
 */
function show(answers: Parameters<typeof fakeDesktop>[0]) {
  const desktop = fakeDesktop({ load: ready, ...answers })
  const { client } = fakeAuth({ status: 'authenticated' })
  const next = draw(<DesktopAccountSecurity accountId="me" tenantId="shop" authClient={client} />)
  return { ...desktop, client, leave: () => next(null) }
}

test('a new password is sent once both fields agree, and the sign-in is looked at again', async () => {
  const { calls, client } = show({
    'request-password-code': () => ({ status: 'code-sent', cooldownUntil: new Date(Date.now() + 60_000) }),
    'change-password': { status: 'password-changed' },
  })
  await button('修改密码').click()
  await expect.element(code).toHaveFocus()
  // Tab moves from the code field to the button that sends the code, and Enter presses it.
  await userEvent.keyboard('{Tab}{Enter}')
  // The cooldown ends 60 seconds from the request, so the label reads 60 or 59 depending on when
  // it is drawn.
  await expect.element(page.getByRole('button', { name: /^(60|59) 秒后重发$/ })).toBeDisabled()
  await expect.element(code).toHaveFocus()
  // The button that sends the code is disabled by now, so Tab skips it and lands in the new
  // password. Enter submits with a code of only three digits.
  await userEvent.keyboard('123{Tab}secret-1{Tab}secret-2{Enter}')
  // The two calls are the load and the request for a code. The short code was therefore stopped
  // before anything was sent.
  expect(calls).toHaveLength(2)
  await code.fill('1234')
  await button('确认修改').click()
  await expect.element(alert).toHaveTextContent('两次输入的密码不一致')
  await expect.element(page.getByLabelText('确认新密码')).toHaveFocus()
  // Removes the 2 of secret-2. Any edit takes the complaint away, and the 1 typed next makes both
  // fields secret-1.
  await userEvent.keyboard('{Backspace}')
  expect(alert.elements()).toEqual([])
  await userEvent.keyboard('1{Enter}')
  await expect.element(page.getByRole('status')).toHaveTextContent('密码修改成功，请重新登录。')
  await expect.element(button('修改密码')).toHaveFocus()
  expect(calls.at(-1)).toEqual({
    action: 'change-password',
    code: '1234',
    newPassword: 'secret-1',
    confirmPassword: 'secret-1',
    accountId: 'me',
    tenantId: 'shop',
  })
  expect(client.refresh).toHaveBeenCalledOnce()
  // Opening the dialog a second time must not bring back the password typed before.
  await button('修改密码').click()
  await expect.element(page.getByLabelText('新密码', { exact: true })).toHaveValue('')
})

test('a WeChat is bound once the phone was verified', async () => {
  const { answers, actions, bridge, scan } = show({
    'start-wechat-binding': qr('a'),
    'authorize-wechat': { status: 'error', message: '该微信已绑定其他账号。' },
    'confirm-wechat-binding': { status: 'error', message: '验证码错误' },
  })
  await button('绑定微信').click()
  await expect.element(page.getByTitle('微信绑定二维码')).toBeVisible()
  scan('a')
  await expect.element(alert).toHaveTextContent('该微信已绑定其他账号。')
  // Scanning again starts a new binding, so both answers are replaced before the button is
  // pressed, and the new state b is the one to scan.
  answers['start-wechat-binding'] = qr('b')
  answers['authorize-wechat'] = { status: 'wechat-phone', state: 'b', phone: '13800000000' }
  await button('重新扫码').click()
  await expect.element(page.getByTitle('微信绑定二维码')).toBeVisible()
  scan('b')
  await expect.element(code).toHaveFocus()
  await userEvent.keyboard('1234{Enter}')
  await expect.element(alert).toHaveTextContent('验证码错误')
  await expect.element(code).toHaveFocus()
  answers['confirm-wechat-binding'] = { status: 'wechat-bound', nickname: '小明' }
  // Enter alone sends the form again, which works only if the refused code is still in the field
  // and the field has the focus.
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('已绑定 · 小明')).toBeVisible()
  expect(dialog.elements()).toEqual([])
  expect(bridge.awaited).toBe('')
  // A finished binding has nothing left to give up. Closing the dialog after success must not be
  // taken for cancelling.
  expect(actions()).not.toContain('cancel-wechat-binding')
})

test('a binding is given up on both sides when its dialog closes or its panel goes', async () => {
  const { answers, calls, bridge, leave } = show({ 'start-wechat-binding': qr('a') })
  // Polls, since the cancellation goes out on its own after the dialog or panel has gone. It has
  // to be the latest call and carry the state of the attempt in question.
  const cancelled = (state: string) =>
    vi.waitFor(() => expect(calls.at(-1)).toMatchObject({ action: 'cancel-wechat-binding', state }))
  await button('绑定微信').click()
  await expect.element(dialog).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await cancelled('a')
  await expect.element(button('绑定微信')).toHaveFocus()

  // The service has already begun attempt b when the bridge refuses to open the scan, so b must be
  // cancelled although no dialog is left open.
  bridge.refuses = true
  answers['start-wechat-binding'] = qr('b')
  await button('绑定微信').click()
  await expect.element(alert).toHaveTextContent('无法打开微信扫码，请重启客户端后重试')
  await cancelled('b')
  expect(dialog.elements()).toEqual([])
  bridge.refuses = false
  answers['start-wechat-binding'] = qr('c')
  await button('绑定微信').click()
  await expect.element(dialog).toBeVisible()
  expect(bridge.awaited).toBe('c')
  // Unmounting the panel with the dialog still open has to end the attempt for the service and for
  // the bridge alike.
  leave()
  await cancelled('c')
  expect(bridge.awaited).toBe('')
})

test('what can’t be loaded can be asked for again', async () => {
  // The rejection is an English TypeError, yet the user sees the panel's own message.
  const { answers } = show({ load: () => Promise.reject(new TypeError('Failed to fetch')) })
  await expect.element(alert).toHaveTextContent('账号信息加载失败，请重试')
  // A WeChat error inside a successful load concerns its own row only. The empty profile has no
  // phone, which is why the password button is disabled.
  answers.load = { ...ready, profile: {}, wechat: { status: 'error', message: '微信服务繁忙' } }
  await button('重新加载').click()
  await expect.element(page.getByText('微信服务繁忙')).toBeVisible()
  await expect.element(button('修改密码')).toBeDisabled()
  answers.load = { ...ready, wechat: { status: 'bound' } }
  await button('重试').click()
  await expect.element(button('修改密码')).toBeEnabled()
  // Without a nickname the row's text is the bare word, the same as the badge, so it is found
  // twice.
  expect(page.getByText('已绑定', { exact: true }).elements()).toHaveLength(2)
})

test('only a plain phone number is masked', () => {
  // Eleven digits keep the first three and last four. Ten digits stay as they are, and so does the
  // third value, which has eleven characters but begins with a plus.
  expect(['13812345678', '1381234567', '+8613812345'].map(maskPhone)).toEqual([
    '138****5678',
    '1381234567',
    '+8613812345',
  ])
})
