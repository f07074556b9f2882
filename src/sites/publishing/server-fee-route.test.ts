/*
 * Takes the server fee route through a whole purchase against a test cloud, then through requests
 * it must reject, and last through a cloud that breaks after payment. The steps build on each
 * other: the recharge has to be paid before the second purchase can succeed.
 */
import { expect, test, vi } from 'vitest'
import { hostWithPage, said } from '../../common/test-page.ts'
import { testCloudSite } from '../git/test-git.ts'
import { handleVelquarinServerFeeRequest } from './server-fee-route.ts'
import { feesOf } from './test-cloud.ts'

test('server time is paid for and bought from the page', async () => {
  const { fees: client } = feesOf(await testCloudSite())
  const reported = vi.fn()
  const request = await hostWithPage({
    '/fee': (...asked) => handleVelquarinServerFeeRequest(...asked, { client }, reported),
  })
  const ask = async (action: string, more = {}) => {
    // Gives the body for 200 and the bare status number otherwise, so that rejections can be
    // compared with 400.
    const [status, answer] = await said(request('/fee', 'POST', { action, ...more }))
    return status === 200 ? (answer as Record<string, any>) : status
  }
  const { state } = (await ask('status', { months: 12 })) as { state: { active: boolean; monthlyPrice: number } }
  expect(state.active).toBe(false)
  const purchase = { months: 12, amount: 12 * state.monthlyPrice }
  // Nothing has been paid in yet, so the very same purchase that succeeds below fails here.
  expect(await ask('purchase', purchase)).toMatchObject({ status: 'error', code: 'failed', message: /积分不足/ })
  const order = await ask('recharge', { amount: purchase.amount, channel: 'WECHAT' })
  expect(order).toMatchObject({ status: 'order', channel: 'WECHAT' })
  const { orderId, codeUrl } = order as { orderId: string; codeUrl: string }
  // Plays the person who pays. The route only hands this address on.
  await fetch(codeUrl, { method: 'POST' })
  expect(await ask('poll', { orderId })).toMatchObject({ status: 'payment', payment: { status: 'PAID' } })
  expect(await ask('purchase', purchase)).toMatchObject({ status: 'purchased', state: { active: true } })
  expect(reported).not.toHaveBeenCalled()

  // Each wish breaks a single rule: 61 months is one over the limit, and 1_000_000.5 is half a
  // unit over.
  for (const [action, more] of [
    ['status', { months: 61 }],
    ['recharge', { amount: 0, channel: 'ALIPAY' }],
    ['recharge', { amount: 1_000_000.5, channel: 'ALIPAY' }],
    ['recharge', { amount: 1, channel: 'wechat' }],
    ['poll', { orderId: 'a/b' }],
    ['purchase', { months: 1.5, amount: 1 }],
  ] as const) {
    expect(await ask(action, more)).toBe(400)
  }
  expect((await request('/fee', 'POST', { action: 'status' }, { origin: 'https://elsewhere.test' })).status).toBe(403)

  // What was bought is not bought again because nobody could say what there is now.
  vi.spyOn(client, 'purchase').mockResolvedValue()
  // The route uses this same client object, so the purchase goes through and only the reading of
  // the new state fails.
  vi.spyOn(client, 'status').mockRejectedValue(new Error('broken'))
  const unread = '支付已完成，但积分服务暂时不可用，请稍后刷新查看。'
  expect(await ask('purchase', purchase)).toEqual({ status: 'error', code: 'failed', message: unread })
  expect(reported).not.toHaveBeenCalled()
  const broken = { status: 'error', code: 'failed', message: '操作失败，请检查网络后重试。' }
  expect(await ask('status')).toEqual(broken)
  // Once in the whole test: the unread state after the purchase wasn't reported, the plain status
  // failure is.
  expect(reported).toHaveBeenCalledOnce()
})
