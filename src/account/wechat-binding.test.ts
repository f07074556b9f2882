import type { Frame } from 'desktop-webview'
import { expect, test, vi } from 'vitest'
import { WechatBindingCapture } from './wechat-binding.ts'

const frame = {
  name: '',
  url: 'https://wechat.test/qr',
  isMain: false,
  detached: false,
  failed: false,
  children: [],
} satisfies Frame
const state = 's'.repeat(43)

test('a callback that comes too late or looks wrong is stopped, and its code goes nowhere', () => {
  const deliver = vi.fn()
  let now = 0
  const origins = { application: 'https://maker.test', platform: 'https://wechat.test' }
  const capture = new WechatBindingCapture(
    () => origins,
    deliver,
    () => now,
  )
  const stops = (address: string, mainFrame = false) => {
    const cancel = vi.fn()
    capture.navigate({ url: address, mainFrame, frame, redirect: false, cancel })
    return cancel.mock.calls.length > 0
  }
  const callback = `https://maker.test/app/app?state=${state}&code=`
  expect(stops(`${callback}early`)).toBe(false)
  capture.begin(state)
  expect([stops(`${callback}main`, true), stops('https://maker.test/app/other')]).toEqual([false, false])
  expect(stops(`${callback}named`.replace('maker', 'me@maker'))).toBe(true)
  expect([stops(callback), stops(`${callback}${'x'.repeat(513)}`)]).toEqual([true, true])
  now = 300_000
  expect(stops(`${callback}late`)).toBe(true)
  expect(deliver).not.toHaveBeenCalled()
  capture.begin(state)
  now += 299_999
  expect(stops(`${callback}good`)).toBe(true)
  expect(deliver.mock.calls).toEqual([[{ state, code: 'good' }]])
})
