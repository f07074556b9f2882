/*
 * Checks in a real browser how a user picks, searches and creates organisations. Each test draws
 * the component with mocked callbacks through show, acts on it by role and label, and then
 * compares the recorded calls. Busy stays false throughout, so the component's own guards are what
 * is tested.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { draw } from '../../../client-packages/workspace/model/test-page.tsx'
import { TenantSelection } from './TenantSelection.tsx'

/**
 * Locators look the element up at each use, so they stay valid after the view switches between
 * list and form.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name })
const name = page.getByRole('textbox', { name: '公司名称' })
const alert = page.getByRole('alert')
/**
 * numbered(2) gives t1 with Org 1 and t2 with Org 2.
 */
const numbered = (count: number) =>
  Array.from({ length: count }, (_, index) => ({ id: `t${index + 1}`, name: `Org ${index + 1}`, roleName: '成员' }))

function show(count: number) {
  const given = { busy: false, onSelect: vi.fn(), onCancel: vi.fn(), onCreate: vi.fn() }
  const next = draw(<TenantSelection tenants={numbered(count)} {...given} />)
  // Redraws with a longer list but the same mocks, as when a created organisation arrives.
  return { ...given, grow: (to: number) => next(<TenantSelection tenants={numbered(to)} {...given} />) }
}

// Creation needs an existing organisation as its source, hence false at 0; 5 is the last count
// that still allows it.
test.each([
  [0, false],
  [5, true],
  [6, false],
])('of %i organisations, one is entered; whether there may be another: %s', async (count, canCreate) => {
  const { onSelect, onCancel } = show(count)
  await expect.element(page.getByRole('searchbox', { name: '搜索企业' })).toHaveFocus()
  expect(button('新建组织').elements()).toHaveLength(canCreate ? 1 : 0)
  if (!count) {
    await expect.element(page.getByText('暂无匹配的企业')).toBeVisible()
    await expect.element(button('确认进入')).toBeDisabled()
    await button('取消').click()
    await button('← 返回登录').click()
    return expect(onCancel).toHaveBeenCalledTimes(2)
  }
  // Nothing is searched for yet, so this Enter must not enter Org 1, which is preselected.
  await userEvent.keyboard('{Enter}')
  await button('Org 2').click()
  // The spaces around are trimmed, and rg 4 is found inside Org 4. The search minds case, so RG
  // below finds nothing.
  await userEvent.fill(page.getByRole('searchbox'), ' rg 4 ')
  expect(button(/Org/).elements()).toHaveLength(1)
  await userEvent.fill(page.getByRole('searchbox'), 'RG')
  await expect.element(page.getByText('暂无匹配的企业')).toBeVisible()
  await button('确认进入').click()
  // The confirm button enters the chosen t2 even while the search hides it. The single call also
  // shows that the first Enter did nothing.
  expect(onSelect.mock.calls).toEqual([['t2']])

  // By keyboard, nobody enters one that the search hides.
  await userEvent.fill(page.getByRole('searchbox'), 'Org 4')
  // The first Enter moves the choice from the hidden t2 to t4; the second one enters it.
  await userEvent.keyboard('{Enter}')
  await expect.element(button(/Org 4/)).toHaveAttribute('aria-pressed', 'true')
  expect(onSelect).toHaveBeenCalledTimes(1)
  await userEvent.keyboard('{Enter}')
  expect(onSelect.mock.lastCall).toEqual(['t4'])
})

test('a new organisation is created once its name is right, and entered only when that is confirmed', async () => {
  const { onCreate, onSelect, grow } = show(1)
  await button('新建组织').click()
  await expect.element(name).toHaveFocus()
  // A space, an ampersand and a full-width digit are each refused before onCreate is called.
  for (const wrong of ['Tea Shop', 'Tea&Co', '１号']) {
    await name.fill(wrong)
    await button('创建').click()
    await expect.element(alert).toHaveTextContent('公司名称仅支持中文、英文、数字、短横线和下划线')
    await expect.element(name).toHaveFocus()
  }
  await name.fill(' 茶_Shop-1 ')
  await page.getByRole('textbox', { name: '官方网址（选填）' }).fill(' tea.example ')
  // The answers that follow are a rejection, nothing at all, a warning, and a success. The draft
  // survives the first three.
  onCreate.mockRejectedValueOnce(new Error('no answer'))
  await button('创建').click()
  await expect.element(alert).toHaveTextContent('请求中断，请先确认是否已创建，勿重复提交。')
  onCreate.mockResolvedValueOnce(undefined)
  await button('创建').click()
  await expect.element(alert).toHaveTextContent('创建结果暂不可用，请先确认是否已创建，勿重复提交。')
  onCreate.mockResolvedValueOnce({ status: 'tenant-selection', warning: '名称已被使用' })
  await button('创建').click()
  await expect.element(alert).toHaveTextContent('名称已被使用')
  const created = Promise.withResolvers()
  onCreate.mockReturnValueOnce(created.promise)
  await button('创建').click()
  // The first promise is still pending, so this click must be dropped: the attempts add up to four
  // calls, not five.
  await button('创建').click()
  grow(2)
  created.resolve({ status: 'tenant-selection', createdTenantId: 't2' })
  await expect.element(page.getByRole('status')).toHaveTextContent('组织已创建，请确认进入。')
  expect(onCreate.mock.calls).toEqual(Array(4).fill(['茶_Shop-1', 'tea.example', 't1']))
  expect(onSelect).not.toHaveBeenCalled()
  await button('确认进入').click()
  expect(onSelect.mock.calls).toEqual([['t2']])
})
