/*
 * Draws the whole settings page with fakes for the sign-in client, the desktop's answers and the
 * session and workspace stores. Tests push new sign-in snapshots with set() and watch two records:
 * what was asked of the desktop, and which actions went to the sign-in client. Several replies are
 * held back with Promise.withResolvers, so that a test can act while a request is still open. The
 * last test leaves the page out and checks the style sheet on markup of its own.
 */
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import type { VelquarinAuthSnapshot } from 'kvr-plugin-velquarin-provider/client'
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { draw, hook } from '../../../client-packages/workspace/model/test-page.tsx'
import { DESKTOP_SIGN_OUT_PATH } from '../sign-in-contract.ts'
import { accountStyles } from './account-styles.ts'
import { DesktopAccountSettings } from './DesktopAccountSettings.tsx'
import { fakeAuth, fakeDesktop } from './wechat/test-wechat.ts'

/**
 * The fake desktop keys its answers by action or by path, so this path serves as a key next to
 * names like load.
 */
const USAGE = '/api/velquarin-usage'
const [shop, mill] = [
  { id: 'shop', name: '晨光外贸', roleName: '管理员' },
  { id: 'mill', name: '远帆贸易', roleName: '成员' },
]
/**
 * Tests spread this into a new object when they call set(). Even with equal contents that is a new
 * snapshot, and the balances are read again for it.
 */
const signedIn: VelquarinAuthSnapshot = { status: 'authenticated', user: { id: 'me', phone: '138' }, tenant: shop }
const balances = (accountBalance: unknown, ...packages: object[]) => ({ accountBalance, packageDetails: packages })
/**
 * Three decimals given as text, so that rounding shows: 12.345 appears as 12.35.
 */
const points = { categoryCode: 'ai_points', categoryName: 'AI 点数', balance: '12.345', unit: '点' }
const button = (name: string) => page.getByRole('button', { name })

/**
 * Starts with two sessions and one workspace. The usage reply may be a function, for tests that
 * need to decide when it arrives.
 */
function show(auth: VelquarinAuthSnapshot, usage: object | (() => Promise<object>) = balances(1)) {
  const desktop = fakeDesktop({ load: { status: 'ready', profile: {}, wechat: {} }, [USAGE]: usage })
  const { client, set } = fakeAuth(auth)
  const sessions = createSnapshotStore({ ids: ['a', 'b'] })
  const workspaces = createSnapshotStore({ items: [{}] })
  const redraw = draw(
    <DesktopAccountSettings
      authClient={client}
      useSessions={hook(sessions) as never}
      useWorkspaces={hook(workspaces) as never}
    />,
  )
  return { ...desktop, request: client.request, set, sessions, leave: () => redraw(null) }
}

// The first name is a character outside the basic plane, two code units long, so indexing the
// string would show half of it. In the second case name and phone are equal and the number appears
// once. With neither, a fallback label is used.
test.each([
  [{ name: '𠮷田', phone: '138' }, '𠮷', '𠮷田138'],
  [{ name: '138', phone: '138' }, '1', '138'],
  [{ phone: '138' }, '1', '138'],
  [{}, 'V', 'Velquarin用户'],
])('the user %j is called so', async (user, first, label) => {
  show({ ...signedIn, user })
  const identity = document.querySelector('.kvrVlqAccountSettings__identity')!
  // Only the avatar and the text block are compared. The third child is the sign-out button.
  expect([...identity.children].slice(0, 2).map(({ textContent }) => textContent)).toEqual([first, label])
  // None of these users has an id, and without one the security panel is left out.
  expect(document.body.textContent).not.toContain('账号安全')
  await expect.element(page.getByText('账户与服务余额')).toBeVisible()
})

test('another organisation is chosen beside the rest of the page, which begins anew for it', async () => {
  const { request, set, sessions, actions: asked } = show(signedIn)
  // The first figure is the number of sessions, which must follow the store while the page stays
  // open.
  await expect.element(page.getByRole('definition').first()).toHaveTextContent('2')
  sessions.set({ ids: [] })
  await expect.element(page.getByRole('definition').first()).toHaveTextContent('0')
  await button('切换企业').click()
  set({ ...signedIn, status: 'tenant-selection', selection: 'switch', tenants: [shop, mill], warning: '请重试' })
  await expect.element(page.getByRole('alert')).toHaveTextContent('请重试')
  // During the choice everything that belongs to an organisation is gone, and so is signing out.
  expect(document.body.textContent).not.toMatch(/账号安全|账户与服务余额|退出登录/)
  await expect.element(button('晨光外贸')).toHaveAttribute('aria-pressed', 'true')
  await button('远帆贸易').click()
  await button('取消切换').click()
  set({ ...signedIn, tenant: mill })
  // Both panels ask once for the first organisation. Choosing the other one asks whether leaving
  // is allowed, and then both panels start again with a load and a usage request of their own.
  await vi.waitFor(() => expect(asked()).toEqual(['load', USAGE, DESKTOP_SIGN_OUT_PATH, 'load', USAGE]))
  await button('退出登录').click()
  const actions = ['start-tenant-selection', 'select-tenant', 'cancel-tenant-selection', 'logout']
  // Only the order of the actions is compared here. The tenant that was chosen is checked on the
  // next line.
  await vi.waitFor(() => expect(request.mock.calls.map(([asked]) => asked.action)).toEqual(actions))
  expect(request).toHaveBeenCalledWith({ action: 'select-tenant', tenantId: 'mill' })
  set({ status: 'signed-out' })
  await expect.element(page.getByText('个人资料')).not.toBeInTheDocument()
})

test('whoever would lose work by leaving is asked before, and may stay', async () => {
  const { request, answers, calls, set } = show(signedIn)
  answers[DESKTOP_SIGN_OUT_PATH] = { allowed: false }
  await button('退出登录').click()
  // Waiting for the button to be enabled again makes sure that the refusal has arrived. Otherwise
  // the next check could pass merely by coming too early.
  await expect.element(button('退出登录')).toBeEnabled()
  expect(request).not.toHaveBeenCalled()
  answers[DESKTOP_SIGN_OUT_PATH] = { allowed: true }
  await button('退出登录').click()
  await vi.waitFor(() => expect(request).toHaveBeenCalledExactlyOnceWith({ action: 'logout' }))

  // So is whoever enters another organisation.
  set({ ...signedIn, status: 'tenant-selection', selection: 'switch', tenants: [shop, mill] })
  answers[DESKTOP_SIGN_OUT_PATH] = { allowed: false }
  await button('远帆贸易').click()
  await expect.element(button('远帆贸易')).toBeEnabled()
  expect(calls.at(-1)).toEqual({ action: DESKTOP_SIGN_OUT_PATH, by: 'switch-organisation' })
  // The one request is still the sign-out from before, so the refused switch sent nothing.
  expect(request).toHaveBeenCalledOnce()
})

// Leaving before the reply means the cleanup has to wait for the request that is still open.
// Leaving after it means the choice is already in the snapshot. Either way exactly one
// cancellation follows the start.
test.each(['before', 'after'])('whoever leaves %s the choice has begun keeps the organisation', async (time) => {
  const { request, set, leave } = show(signedIn)
  const tenants = [shop, mill]
  const choice: VelquarinAuthSnapshot = { ...signedIn, status: 'tenant-selection', selection: 'switch', tenants }
  const begun = Promise.withResolvers<VelquarinAuthSnapshot>()
  // Holds back the reply to the start of the choice until begun is resolved.
  request.mockReturnValueOnce(begun.promise)
  await button('切换企业').click()
  if (time === 'before') leave()
  // The snapshot changes before the request resolves, because the cleanup looks at the snapshot as
  // soon as its waiting ends.
  set(choice)
  begun.resolve(choice)
  if (time === 'after') {
    await expect.element(button('远帆贸易')).toBeEnabled()
    leave()
  }
  const actions = [{ action: 'start-tenant-selection' }, { action: 'cancel-tenant-selection' }]
  // Each call has a single argument, so flattening the calls gives the plain list of actions.
  await vi.waitFor(() => expect(request.mock.calls.flat()).toEqual(actions))
})

test('the keyboard goes on from the button that was pressed, however long the answer takes', async () => {
  const { answers } = show(signedIn)
  await expect.element(button('刷新余额')).toBeEnabled()
  const answered = Promise.withResolvers<object>()
  answers[USAGE] = () => answered.promise
  await button('刷新余额').click()
  // The button is disabled while it loads and cannot hold the focus. Once the answer is there, the
  // focus must be back on it without another key press.
  await expect.element(button('刷新中…')).not.toHaveFocus()
  answered.resolve(balances(7))
  await expect.element(button('刷新余额')).toHaveFocus()
})

test('balances are shown for the sign-in that they were read for', async () => {
  // A package with this category code is left out of the list, so its name must not appear
  // anywhere.
  const hidden = { ...points, categoryCode: 'seo_article', categoryName: 'SEO' }
  const { answers, set } = show(signedIn, balances(200, points, hidden))
  await expect.element(page.getByRole('region', { name: 'AI 点数' })).toHaveTextContent('AI 点数可用余额12.35点')
  expect(document.body.textContent).not.toContain('SEO')
  const next = Promise.withResolvers<object>()
  answers[USAGE] = () => next.promise
  // Same user and organisation, but a new snapshot object. The old balance must vanish at once,
  // before the new answer comes.
  set({ ...signedIn })
  await expect.element(page.getByText('正在读取账户余额…')).toBeVisible()
  expect(document.body.textContent).not.toContain('12.35')
  // An amount of -0.004 rounds to zero and must read 0.00 without a minus sign. The hidden package
  // alone counts as having no details to show.
  next.resolve(balances('-0.004', hidden))
  await expect.element(page.getByText('暂无服务余额明细。')).toBeVisible()
  await expect.element(page.getByText('0.00', { exact: true })).toBeVisible()
})

// The answers fail at different points: the status, the JSON parsing, the amount with a thousands
// separator, and a package without a unit. The last one shows that a single bad entry discards the
// whole answer, the good package included.
test.each<[string, object]>([
  ['an error', new Response('{}', { status: 500 })],
  ['no JSON', new Response('<html>')],
  ['an amount that is none', balances('1,000')],
  ['one bad package', balances(1, points, { ...points, unit: undefined })],
])('after %s no balance is shown, and it can be asked for again', async (_, answer) => {
  const { answers } = show(signedIn, answer)
  await expect.element(page.getByRole('alert')).toHaveTextContent('暂时无法读取账户余额，请点击“刷新余额”重试。')
  answers[USAGE] = balances(7)
  await button('刷新余额').click()
  await expect.element(page.getByText('7.00')).toBeVisible()
})

test('the button that counts keeps its colour under the pointer', async () => {
  // The two colours differ, so the result tells which rule wins: blue, computed as rgb(0, 0, 255),
  // must outlast the silver of the hover rule.
  draw(
    <div className="kvrVlqSecurityDialog">
      <style>{`:root { --qhw-alias-brand-primary: blue; --qhw-alias-interactive-bg-hover: silver } ${accountStyles}`}</style>
      <button type="button" data-primary="">
        确认修改
      </button>
    </div>,
  )
  await button('确认修改').hover()
  expect(getComputedStyle(button('确认修改').element()).backgroundColor).toBe('rgb(0, 0, 255)')
})
