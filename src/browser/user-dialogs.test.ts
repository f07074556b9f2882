/*
 * Checks how dialogs of a page become boxes for the user, with a function in place of the native
 * box that records what it is asked and picks a button by its index. The first test has a real
 * page ask through its script; the others hand the dialog over directly, which lets them mark it
 * as an agent's.
 */
import type { MessageBoxOptions } from 'desktop-webview'
import { app, createChildView, createWindow } from 'desktop-webview'
import { expect, test } from 'vitest'
import { startWebview } from '../common/test-webview.ts'
import { startSite } from './test-site.ts'
import { userDialogs } from './user-dialogs.ts'

startWebview()

const site = startSite({})

test('the user answers what a page asks, until they want to hear no more of it', async () => {
  const window = createWindow()
  const asked: MessageBoxOptions[] = []
  // One for each box that is shown. The last one silences the page, so `g` and `h` are answered
  // without a box.
  const choices = ['OK', 'Cancel', 'OK', 'OK', 'No More Messages']
  const { page } = createChildView()
  const answer = userDialogs(page, window, async (box) => {
    asked.push(box)
    return { response: box.buttons.indexOf(choices.shift()!), text: box.field && `${box.field}!` }
  })
  page.on('dialog', answer)
  await page.load(site.origin)
  const questions = `[confirm('a'), confirm('b'), prompt('c', 'd'), alert('e'), confirm('f'), confirm('g'), alert('h')]`
  expect(await page.runScript(questions)).toEqual([true, false, 'd!', null, false, false, null])
  expect(asked.map(({ detail, buttons }) => [detail, ...buttons])).toEqual([
    ['a', 'OK', 'Cancel'],
    ['b', 'OK', 'Cancel', 'No More Messages'],
    ['c', 'OK', 'Cancel', 'No More Messages'],
    ['e', 'OK', 'No More Messages'],
    ['f', 'OK', 'Cancel', 'No More Messages'],
  ])
  expect(asked.map(({ field }) => field)).toEqual([undefined, undefined, 'd', undefined, undefined])
  expect(asked[0]!.message).toBe(`${new URL(site.origin).host} says`)
  page.close()
  window.destroy()
})

// The first is longer than 1000 characters, the second has more than 20 lines.
test.each(['x'.repeat(2000), `Subscribe?${'\n'.repeat(50)}And delete all`])(
  'what can’t be read whole is not allowed to an agent',
  async (message) => {
    const window = createWindow()
    const asked: (readonly string[])[] = []
    const ask = userDialogs(window.page, window, async ({ buttons }) => {
      asked.push(buttons)
      return { response: 0 }
    })
    const dialog = { type: 'confirm', message, suggestion: '', answer: () => undefined } as const
    // Index 0 is Cancel for the agent but OK for the user. The agent's question runs first, so the
    // second box has the third button.
    expect([await ask(dialog, true), await ask(dialog)]).toEqual([false, true])
    expect(asked).toEqual([['Cancel'], ['OK', 'Cancel', 'No More Messages']])
    window.destroy()
  },
)

test('an agent’s page is agreed to only by who has read to the end what really stands there', async () => {
  const window = createWindow()
  const asked: MessageBoxOptions[] = []
  const ask = userDialogs(window.page, window, async (box) => {
    asked.push(box)
    return { response: 0 }
  })
  app.language = 'zh'
  const message = 'Keep \u202eeteled\u202c all?'
  expect(await ask({ type: 'confirm', message, suggestion: '', answer: () => undefined }, true)).toBe(true)
  // The marks that turn the reading direction are spelled out, and button 0, the agreeing one, is
  // tied to reading first.
  expect(asked).toMatchObject([
    { detail: 'Keep \\u202eeteled\\u202c all?', afterReading: [0], buttons: ['确定', '取消'] },
  ])
  // The language belongs to the whole app and would last beyond this test.
  app.language = 'en'
  window.destroy()
})
