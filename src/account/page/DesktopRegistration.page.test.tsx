/*
 * These tests drive the registration screens alone, without the gate around them. Each draws the
 * component with an onboarding snapshot, works it like a user, and compares the actions handed to
 * `onRequest`. No service answers: the test plays that part by drawing again with other
 * properties.
 */
import type { VelquarinAuthSnapshot } from 'kvr-plugin-velquarin-provider/client'
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { draw } from '../../../client-packages/workspace/model/test-page.tsx'
import { DesktopRegistration } from './DesktopRegistration.tsx'

const button = (name: string | RegExp) => page.getByRole('button', { name })
const field = (name: string) => page.getByRole('textbox', { name, exact: true })
const alert = page.getByRole('alert')

function show(first: Partial<VelquarinAuthSnapshot>) {
  const onRequest = vi.fn()
  const view = (rest: Partial<VelquarinAuthSnapshot>, busy = false) => (
    <DesktopRegistration auth={{ status: 'onboarding', ...rest }} busy={busy} onRequest={onRequest} />
  )
  const next = draw(view(first))
  // `change` draws the same component again, so its screen and draft survive as they do when a
  // real snapshot arrives. What it isn't given falls back to the defaults, so an earlier warning
  // is gone.
  return { asked: () => onRequest.mock.calls.flat(), change: (...now: Parameters<typeof view>) => next(view(...now)) }
}

/**
 * Each new screen has to move the focus to its heading, and one step of the progress list is
 * marked as current.
 */
const heading = async (name: string, step: string) => {
  await expect.element(page.getByRole('heading', { name })).toHaveFocus()
  expect(document.querySelector('[aria-current]')?.textContent).toBe(step)
}

test('an account is sent once each field is right and the passwords agree', async () => {
  const { asked, change } = show({ step: 'account-setup', warning: '请重试' })
  await heading('设置您的账号', '设置账号')
  await expect.element(alert).toHaveTextContent('请重试')
  await field('登录密码').fill('secret-1')
  await field('确认密码').fill('secret-2')
  await field('昵称').fill('小明')
  // One is too short with five characters, one has a hyphen, and one has six characters of which
  // one is accented.
  for (const wrong of ['abcde', 'abc-de', 'abcdé1']) {
    await field('登录账号').fill(wrong)
    await button('提交并继续').click()
    // The browser stops the form before its submit handler runs, so the passwords, which differ
    // too, are not complained of yet.
    expect(alert.element().textContent).toBe('请重试')
    expect(field('登录账号').element()).toHaveProperty('validationMessage', '请输入 6–20 位英文或数字。')
  }
  await field('登录账号').fill('abcde1')
  await button('提交并继续').click()
  await expect.element(alert).toHaveTextContent('两次输入的密码不一致')
  expect(asked()).toEqual([])
  await button('显示确认密码').click()
  await expect.element(button('隐藏确认密码')).toHaveAttribute('aria-pressed', 'true')
  await field('确认密码').fill('secret-1')
  await button('提交并继续').click()
  expect(asked()).toEqual([
    { action: 'complete-registration', username: 'abcde1', password: 'secret-1', nickname: '小明', email: '' },
  ])
  change({ step: 'account-setup' }, true)
  await expect.element(button('正在设置账号…')).toBeDisabled()
  // The fields carry no `disabled` of their own here; the fieldset around them turns them all off.
  expect(
    page
      .getByRole('textbox')
      .elements()
      .some((one) => one.matches(':enabled')),
  ).toBe(false)
  await expect.element(button('← 返回登录')).toBeDisabled()
  change({ step: 'submitted', application: 'join' })
  await heading('申请已提交', '加入企业')
  await button('检查审核结果').click()
  await button('← 返回登录').click()
  expect(asked().slice(1)).toEqual([{ action: 'refresh-onboarding' }, { action: 'cancel-onboarding' }])
})

test('an organisation is joined or founded, and what was typed for one is kept while the other is looked at', async () => {
  const { asked, change } = show({ step: 'organization' })
  await heading('选择入驻方式', '加入企业')
  await button(/加入已有企业/).click()
  await heading('加入已有企业', '加入企业')
  await field('邀请码').fill('CODE')
  await button('← 返回选择方式').click()
  await button(/创建新企业/).click()
  await heading('创建新企业', '加入企业')
  await field('公司全称').fill(' Tea ')
  // The first item is typed, the second is the address sent. A row without a second item expects
  // no request, while an `undefined` there expects a request without an address.
  for (const [typed, ...sent] of [
    ['no address'],
    ['  ', undefined],
    [' https://tea.example ', 'https://tea.example'],
  ]) {
    await field('公司官网（选填）').fill(typed!)
    const before = asked().length
    await button('创建企业').click()
    const officialSiteAddress = sent[0] && { officialSiteAddress: sent[0] }
    const expected = { action: 'apply-company', companyName: ' Tea ', ...officialSiteAddress }
    expect(asked().slice(before)).toEqual(sent.length ? [expected] : [])
  }
  // The application is now pending, and the form still shows and sends what was typed before.
  change({ step: 'organization', application: 'company' })
  await expect.element(field('公司全称')).toBeDisabled()
  await button('检查并进入组织').click()
  await button('← 返回选择方式').click()
  await button(/加入已有企业/).click()
  await button('申请加入').click()
  expect(asked().slice(2)).toEqual([
    { action: 'apply-company', companyName: ' Tea ', officialSiteAddress: 'https://tea.example' },
    { action: 'apply-join-tenant', inviteCode: 'CODE', remark: '' },
  ])
})
