/*
 * These browser tests put the sign-in gate over a small page with a composer and watch what a user
 * would see, hear and type. A fake auth client stands in for the service: a test pushes a snapshot
 * with `set`, or prepares the reply to the next request with `answer`, and the gate redraws from
 * it. The actions sent are then read back with `asked`. Where the state during a request matters,
 * the reply is a promise the test settles by hand, so the order of clicking, looking and settling
 * counts. One test runs the plugin's registration against a fake slot service instead.
 */
import type { PageContext, SlotOptions } from '@kestrove-ai/kvr-client'
import { Context } from '@kestrove-ai/ravlin'
import type { VelquarinAuthSnapshot } from 'kvr-plugin-velquarin-provider/client'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { draw } from '../../../client-packages/workspace/model/test-page.tsx'
import { accountStyles } from './account-styles.ts'
import { applyDesktopAuthGate, DesktopAuthGate } from './DesktopAuthGate.tsx'
import { fakeAuth, fakeDesktop } from './wechat/test-wechat.ts'

const signedOut: VelquarinAuthSnapshot = { status: 'signed-out' }
const tenants = [{ id: 'shop', name: '晨光外贸', roleName: '管理员' }]
/**
 * A locator looks its element up anew at each use, so this one constant serves gates that come and
 * go.
 */
const dialog = page.getByRole('dialog')
const button = (name: string | RegExp) => page.getByRole('button', { name })
/**
 * Without `exact` a name also matches as part of a longer one.
 */
const field = (name: string) => page.getByRole('textbox', { name, exact: true })

/** The gate above a page with a composer. `answer` says how things stand after the next request. */
function show(first = signedOut) {
  const { client, set } = fakeAuth(first)
  draw(
    <>
      <style>{accountStyles}</style>
      <textarea aria-label="composer" />
      <DesktopAuthGate authClient={client} />
    </>,
  )
  // The snapshot is set before the promise resolves, so the gate has the new state by the time its
  // own request returns. It holds for one request only.
  const answer = (next: VelquarinAuthSnapshot) =>
    client.request.mockImplementationOnce(async () => {
      set(next)
      return next
    })
  // Each call has the action as its one argument, so flattening the calls gives a plain list of
  // actions in the order sent.
  return { ...client, set, answer, asked: () => client.request.mock.calls.flat() }
}

test('gate, account page and styles are there as long as the service, and nothing without it', async () => {
  const root = new Context('page')
  onTestFinished(() => root.fiber.dispose())
  const entries = new Set<SlotOptions>()
  // A minimal slot service: `inject` runs the setup at once and hands back its cleanup, and
  // `register` returns the function that takes the entry out again. `entries` therefore shows what
  // is registered at the moment.
  root.provide('slots', {
    inject: (_name: string, setup: () => () => void) => setup(),
    register(options: SlotOptions) {
      entries.add(options)
      return () => entries.delete(options)
    },
  })
  applyDesktopAuthGate(root as unknown as PageContext)
  const styles = () => document.querySelectorAll('[data-plugin-css="kvr-plugin-desktop-auth-gate"]').length
  // The plugin is applied but its service is not provided yet, so neither slots nor styles may be
  // touched.
  expect([entries.size, styles()]).toEqual([0, 0])
  const withdraw = root.provide('velquarinAuth', fakeAuth(signedOut).client)
  await vi.waitFor(() => expect(styles()).toBe(1))
  expect([...entries]).toMatchObject([
    { name: 'shell.overlay', id: 'desktop-auth-gate', order: -1000 },
    { name: 'settings.section', id: 'velquarin-account', order: -5, label: '个人资料' },
  ])
  // Withdrawing the service runs the cleanup of the effect, which has to undo both registrations
  // and the style element.
  await withdraw()
  expect([entries.size, styles()]).toEqual([0, 0])
})

// Each row gives the dialog's name and the snapshot that leads to it; `undefined` means no dialog
// at all. An error without `reconnecting` falls through to the ordinary sign-in, and choosing a
// tenant in order to switch leaves the page uncovered.
test.each<[string | undefined, VelquarinAuthSnapshot]>([
  ['正在加载', { status: 'loading' }],
  ['正在恢复连接', { status: 'error', reconnecting: true }],
  ['欢迎登录Velquarin', { status: 'error', warning: '出错了' }],
  ['选择企业', { status: 'tenant-selection', tenants }],
  ['选择入驻方式', { status: 'onboarding', step: 'organization' }],
  [undefined, { status: 'tenant-selection', selection: 'switch', tenants }],
  [undefined, { status: 'authenticated' }],
])('shows %s for %j', async (name, snapshot) => {
  const { refresh } = show(snapshot)
  if (!name) return expect(dialog.elements()).toEqual([])
  await expect.element(page.getByRole('dialog', { name })).toBeVisible()
  if (snapshot.warning) await expect.element(page.getByRole('alert')).toHaveTextContent(snapshot.warning)
  if (snapshot.reconnecting) {
    await button('重试连接').click()
    expect(refresh).toHaveBeenCalledOnce()
  }
})

test('a password is sent once and kept until somebody is signed in; the keyboard never reaches the page behind', async () => {
  const { answer, asked, request, set } = show({ status: 'authenticated' })
  // The gate hides the page behind from screen readers, so a search by role finds the composer
  // only with `includeHidden`.
  const composer = page.getByRole('textbox', { name: 'composer', includeHidden: true })
  const menu = vi.fn()
  document.addEventListener('keydown', menu)
  onTestFinished(() => document.removeEventListener('keydown', menu))
  // A modal dialog lies in the browser's top layer, above whatever the gate draws, so the gate has
  // to close it.
  const open = document.body.appendChild(document.createElement('dialog'))
  onTestFinished(() => open.remove())
  open.showModal()
  composer.element().focus()
  set(signedOut)
  await expect.element(page.getByLabelText('账号')).toHaveFocus()
  expect(open.open).toBe(false)
  // No key has been pressed so far: this Escape is the one the gate dispatches itself to close
  // menus on the page.
  expect(menu.mock.calls[0]![0]).toMatchObject({ key: 'Escape', code: 'Escape' })

  // As after a click beside the fields.
  dialog.element().focus()
  // Shift+Tab from the cover itself goes round to the last control. From there two Tabs lead round
  // to the account field, and a third to the password.
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}')
  await expect.element(button('还没有账号？使用手机号注册')).toHaveFocus()
  await userEvent.keyboard('{Tab}{Tab}me{Tab}secret')
  // The composer asks for the focus while the gate is up. It is sent back to the password field,
  // but remembered as the one to get the focus at the end.
  composer.element().focus()
  await expect.element(field('登录密码')).toHaveFocus()
  const answered = Promise.withResolvers<VelquarinAuthSnapshot>()
  request.mockReturnValueOnce(answered.promise)
  await userEvent.keyboard('{Enter}')
  await expect.element(button('登录中…')).toBeDisabled()
  // A second Enter while the first request is pending must not send another; the count of two
  // further down depends on it.
  await userEvent.keyboard('{Enter}')
  answered.reject(new Error('no answer'))
  await expect.element(button('立即登录')).toBeEnabled()
  answer({ ...signedOut, warning: '账号或密码错误。' })
  await button('立即登录').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('账号或密码错误。')
  await expect.element(button('立即登录')).toHaveFocus()
  // One entry is for the request that failed, one for the refused one. Between them nothing was
  // typed again, so both carry the same password.
  expect(asked()).toEqual(
    Array(2).fill({ action: 'password-login', account: 'me', password: 'secret', agreementAccepted: true }),
  )
  await expect.element(field('登录密码')).toHaveValue('secret')
  answer({ status: 'authenticated' })
  await button('立即登录').click()
  await expect.element(composer).toHaveFocus()
  // The gate component stays mounted while it shows nothing, so the account name survives in its
  // form. The password was emptied on signing in, and with the account filled in the focus starts
  // there.
  set(signedOut)
  await expect.element(page.getByLabelText('账号')).toHaveValue('me')
  await expect.element(field('登录密码')).toHaveValue('')
  await expect.element(field('登录密码')).toHaveFocus()
})

test('a code is asked for again after a while, and signs in once the agreements are accepted', async () => {
  const { answer, asked, set } = show()
  await page.getByRole('tab', { name: '验证码登录' }).click()
  // The box starts ticked, so this click takes the consent away and the one further down gives it
  // back. A code may be requested without it, but signing in may not.
  await page.getByRole('checkbox').click()
  await expect.element(button('登录 / 注册')).toBeDisabled()
  await field('手机号码').fill('13800000000')
  // Enter without consent sends nothing, as the list of requests at the end shows.
  await userEvent.keyboard('{Enter}')
  const inMs = (wait: number) => ({ ...signedOut, cooldownUntil: new Date(Date.now() + wait).toISOString() })
  answer(inMs(60_000))
  await button('获取验证码').click()
  // While the cooldown runs, the button's label is the seconds left, such as 60s.
  await expect.element(button(/^\d+s$/)).toBeDisabled()
  await expect.element(field('验证码')).toHaveFocus()
  set(inMs(1000))
  await expect.element(button('获取验证码')).toBeEnabled()
  // A time that can't be parsed counts as no cooldown, rather than locking the button for good.
  set({ ...signedOut, cooldownUntil: 'soon' })
  await expect.element(button('获取验证码')).toBeEnabled()
  await page.getByRole('checkbox').click()
  await field('验证码').fill('123456')
  await userEvent.keyboard('{Enter}')
  expect(asked()).toEqual([
    { action: 'request-phone-code', phone: '13800000000', agreementAccepted: false },
    { action: 'phone-login', phone: '13800000000', code: '123456', agreementAccepted: true },
  ])
})

test('a user who has forgotten the password signs in by phone', async () => {
  show()
  await field('登录密码').fill('secret')
  await button('显示密码').click()
  await button('忘记密码？').click()
  await expect.element(field('手机号码')).toHaveFocus()
  await expect.element(field('手机号码')).toHaveAccessibleDescription(/账号安全/)
  await expect.element(button('验证码登录')).toBeVisible()
  await page.getByRole('tab', { name: '密码登录' }).click()
  // Going to the phone and back empties the password and hides it again, although it was shown
  // before.
  await expect.element(field('登录密码')).toHaveValue('')
  await expect.element(field('登录密码')).toHaveAttribute('type', 'password')
  await button('还没有账号？使用手机号注册').click()
  await expect.element(button('登录 / 注册')).toBeVisible()
})

test('a button that was pressed in vain can be pressed again at once', async () => {
  const refusal = { status: 'error', message: '稍后再试' }
  const { answers } = fakeDesktop({ start: refusal })
  show()
  await page.getByRole('tab', { name: '微信扫码' }).click()
  // Opening the tab has already made one attempt, which was refused.
  await expect.element(button('重新扫码')).toBeEnabled()
  const answered = Promise.withResolvers<object>()
  // From here on the start hangs until the test settles it, so that the button can be seen while
  // it is working.
  answers.start = () => answered.promise
  await button('重新扫码').click()
  await expect.element(button('刷新二维码')).not.toHaveFocus()
  answered.resolve(refusal)
  // The button lost the focus while the attempt ran and has to get it back, or a keyboard user
  // would start over.
  await expect.element(button('重新扫码')).toHaveFocus()
})

test('a new company is told of when its founder has entered it', async () => {
  const { answer } = show({ status: 'onboarding', step: 'organization', application: 'company' })
  await button(/创建新企业/).click()
  answer({ status: 'authenticated' })
  // The company name was never typed here. The form still submits, because a pending application
  // disables its fields and browsers don't validate disabled fields.
  await button('检查并进入组织').click()
  await expect.element(page.getByRole('status')).toHaveTextContent('企业创建成功，已进入组织')
  // The notice outlives the gate and is taken away by a timer of five seconds.
  await expect.poll(() => page.getByRole('status').elements()).toEqual([])
})

test('a narrow window has room for the panel alone', async () => {
  show()
  const logos = () =>
    page
      .getByRole('img', { name: 'Velquarin' })
      .elements()
      .map(({ clientWidth }) => clientWidth)
  // The size of the window is shared with the tests that follow, so it is put back even when this
  // one fails.
  onTestFinished(() => page.viewport(414, 896))
  await page.viewport(761, 600)
  // The gate draws two logos with the same name, and one of them at a time is exposed: 198 pixels
  // wide at 761, 180 at 760.
  await expect.poll(logos).toEqual([198])
  await page.viewport(760, 600)
  await expect.poll(logos).toEqual([180])
})

test('each refusal is said, also in the words of the last one and after a look at another way', async () => {
  const { answer, request } = show()
  const refusal = { ...signedOut, warning: '账号或密码错误' }
  const alert = page.getByRole('alert')
  answer(refusal)
  await button('立即登录').click()
  await expect.element(alert).toHaveTextContent(refusal.warning)
  // The first round repeats the refusal at once, the other two after a look at another tab. Each
  // gets the very same snapshot object, which alone would not make the gate redraw.
  for (const look of [false, true, true]) {
    if (look) {
      await page.getByRole('tab', { name: '验证码登录' }).click()
      await page.getByRole('tab', { name: '密码登录' }).click()
    }
    const answered = Promise.withResolvers<VelquarinAuthSnapshot>()
    request.mockReturnValueOnce(answered.promise)
    await button('立即登录').click()
    // Screen readers say it again only when it was gone.
    await expect.element(alert).not.toBeInTheDocument()
    answered.resolve(refusal)
    await expect.element(alert).toHaveTextContent(refusal.warning)
  }
  // A request that fails brings no new snapshot, so the old warning must stay away and not return
  // as if it were the answer.
  request.mockRejectedValueOnce(new Error('no answer'))
  await button('立即登录').click()
  await expect.element(button('立即登录')).toBeEnabled()
  await expect.element(alert).not.toBeInTheDocument()
})

test('the ways to sign in are one stop, and what went wrong with one is not said of the next', async () => {
  const { answer, asked } = show()
  const tab = (name: string) => page.getByRole('tab', { name })
  const stops = () =>
    page
      .getByRole('tab')
      .elements()
      .map((one) => (one as HTMLElement).tabIndex)
  // Only the selected tab can be reached with Tab; the arrow keys move among the others.
  expect(stops()).toEqual([-1, 0, -1])
  await button('立即登录').click()
  answer({ ...signedOut, warning: '账号或密码错误' })
  await button('立即登录').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('账号或密码错误')
  tab('密码登录').element().focus()
  await userEvent.keyboard('{ArrowLeft}')
  await expect.element(tab('验证码登录')).toHaveFocus()
  await expect.element(tab('验证码登录')).toHaveAttribute('aria-selected', 'true')
  expect(page.getByRole('alert').query()).toBeNull()
  await expect.element(page.getByRole('tabpanel', { name: '验证码登录' })).toContainElement(field('手机号码').element())
  // End goes to the third tab, and ArrowRight from there wraps round to the first.
  await userEvent.keyboard('{End}{ArrowRight}')
  await expect.element(tab('验证码登录')).toHaveFocus()

  // Numbers come from everywhere.
  field('手机号码').element().focus()
  const paste = (text: string) => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/plain', text)
    // A paste event made by a script inserts nothing by itself, so the number gets into the field
    // only through the component's own handler.
    document.activeElement!.dispatchEvent(
      new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }),
    )
  }
  paste('+86 139 0000-1111')
  await field('验证码').fill('１２３４５６')
  await button('登录 / 注册').click()
  // The country code, spaces and hyphen are gone from the number, and the full-width digits of the
  // code have become plain ones.
  await vi.waitFor(() => expect(asked().at(-1)).toMatchObject({ phone: '13900001111', code: '123456' }))
})

test('the page behind is not read out, and is again when the sign-in has gone', async () => {
  const { set } = show()
  // The child of the body that holds the composer, since whole children of the body are what gets
  // hidden.
  const place = document.querySelector('[aria-label=composer]')!.closest('body > *')!
  expect(place.ariaHidden).toBe('true')
  const late = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => late.remove())
  // Something added to the page later is hidden too, though only after a moment.
  await vi.waitFor(() => expect(late.ariaHidden).toBe('true'))
  // A dialog that was open closes below it.
  place.ariaHidden = null
  await vi.waitFor(() => expect(place.ariaHidden).toBe('true'))
  expect(dialog.element().closest('[aria-hidden=true]')).toBeNull()
  set({ status: 'authenticated' })
  // Both had no `aria-hidden` of their own, so both must end up without one.
  await expect.poll(() => [place.ariaHidden, late.ariaHidden]).toEqual([null, null])
})
