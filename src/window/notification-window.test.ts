/*
 * Drives DesktopAttentionWindow through windows and pages of the webview. A test presents
 * requests, waits until the page shows the expected title, acts on that page by script or
 * debugger, and then reads the outcome that present() resolves to. The main window and the cards
 * are made anew for each test, while `conversation` keeps its value from one test to the next;
 * later cards don't notice, as they name none.
 */
import type { Window } from 'desktop-webview'
import { allWindows, createWindow } from 'desktop-webview'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startWebview } from '../common/test-webview.ts'
import type { DesktopAttentionRequest } from './notification-window.ts'
import { DesktopAttentionWindow, parseAttentionDecision } from './notification-window.ts'

startWebview()

let cards: DesktopAttentionWindow
let mainWindow: Window
let conversation: string | undefined
const reveal = vi.fn()
const logError = vi.fn()

beforeEach(() => {
  mainWindow = createWindow()
  cards = new DesktopAttentionWindow({
    getMainWindow: () => mainWindow,
    getLocale: () => 'zh',
    getConversation: () => conversation,
    requestAttention: () => undefined,
    playAlert: () => undefined,
    reveal,
    logError,
  })
})
afterEach(() => {
  // The cards go first: this takes their focus and closed listeners off the main window before it
  // is destroyed.
  cards.dispose()
  mainWindow.destroy()
  vi.clearAllMocks()
})

const open = { id: 'open', label: 'Open' }
const approval = [{ id: 'allow', label: 'Allow', primary: true }, { id: 'reject', label: 'Reject' }, open]

/**
 * The title doubles as the key, so cards replace each other only where a test gives them the same
 * key. A minute of lifetime keeps the timer from ending a card in the middle of a test.
 */
function card(title: string, more: Partial<DesktopAttentionRequest> = {}): DesktopAttentionRequest {
  return { key: title, title, body: 'Text', actions: approval, timeoutMs: 60_000, ...more }
}

/** The page of the card window, once it shows the card. */
async function shows(title: string) {
  return await vi.waitFor(async () => {
    // The card window is opened after the main one, with the first card, so it is looked for at
    // the end of the list.
    const { page, visible } = allWindows().at(-1)!
    // The title alone would be too early: the page gets its card before the window is shown.
    expect([visible, await page.runScript(`document.querySelector('h1')?.innerText`)]).toEqual([true, title])
    return page
  })
}

const click = (selector: string) => `document.querySelector(${JSON.stringify(selector)}).click()`

// A is seen and B to E fill the four waiting places. F is a fifth, so B, the oldest that waits, is
// dismissed.
test('cards wait for each other, the newest four; a newer one with the same key takes the place of the older', async () => {
  const ended: string[] = []
  const present = (request: DesktopAttentionRequest, signal?: AbortSignal) =>
    void cards.present(request, signal).then(({ kind }) => ended.push(`${request.body} ${kind}`))
  const stop = new AbortController()
  present(card('A', { body: 'a' }))
  for (const name of ['B', 'C', 'D', 'E']) present(card(name, { body: name.toLowerCase() }), stop.signal)
  present(card('F', { body: 'f' }))
  await vi.waitFor(() => expect(ended).toEqual(['b dismissed']))
  await shows('A')

  // Cards that were called back make room, and leave the one that is seen alone.
  stop.abort()
  // C, D and E have ended by the signal, so F is the only one waiting. Its newer card takes its
  // place, and the newer A then takes the seen A off the screen and queues behind F.
  present(card('F', { body: 'newer f' }))
  present(card('A', { body: 'newer a' }))
  await vi.waitFor(() => expect(ended.slice(1)).toEqual(['c', 'd', 'e', 'f', 'a'].map((name) => `${name} dismissed`)))
  await shows('F')
  mainWindow.show()
  // Focus ends only the card that is seen. The newer A comes up afterwards with a listener of its
  // own, which waits for the next focus.
  await vi.waitFor(() => expect(ended.at(-1)).toBe('newer f focused'))
  const page = await shows('A')
  await page.runScript(`dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))`)
  await vi.waitFor(() => expect(ended.at(-1)).toBe('newer a dismissed'))
  expect(allWindows().at(-1)!.visible).toBe(false)
  // A signal that has already been aborted sends no further event, so present() has to look at its
  // state first.
  expect(await cards.present(card('G'), AbortSignal.abort())).toEqual({ kind: 'dismissed' })
})

test('a conversation that the user opens has its own questions, and leaves those of others on their cards', async () => {
  const ended: string[] = []
  for (const name of ['A', 'B', 'C', 'B too'])
    void cards.present(card(name, { conversation: name[0] })).then(({ kind }) => ended.push(`${name} ${kind}`))
  await shows('A')
  conversation = 'B'
  cards.endShown()
  expect(ended, 'while the user is somewhere else').toEqual([])
  mainWindow.show()
  // The waiting cards of B end before A, which was seen, hence the sorting. C belongs to another
  // conversation and comes up next.
  await vi.waitFor(() => expect(ended.toSorted()).toEqual(['A focused', 'B focused', 'B too focused']))
  await shows('C')
  conversation = 'C'
  cards.endShown()
  // The main window already has the focus and sends no new event, so here endShown() itself has to
  // end the card that is seen.
  await vi.waitFor(() => expect(ended.at(-1)).toBe('C focused'))
  expect(allWindows().at(-1)!.visible).toBe(false)
})

// "Done" is put back at the front of the queue when "May I?" comes, so it returns before "Also
// done" once both questions are answered.
test('what an agent waits for comes before what is only told, but takes no reply from its writer', async () => {
  const ended: string[] = []
  const present = (title: string, more?: Partial<DesktopAttentionRequest>) =>
    void cards.present(card(title, more), stop.signal).then(() => ended.push(title))
  const stop = new AbortController()
  const told = { actions: [open], reply: { placeholder: 'Answer', submitLabel: 'Send' } }
  present('Done', told)
  await shows('Done')
  present('Also done', told)
  present('May I?', { isAwaited: true })
  present('And this?', { isAwaited: true })
  const page = await shows('May I?')
  for (const next of ['And this?', 'Done']) {
    await page.runScript(click('footer button:last-child'))
    await shows(next)
  }
  await page.debugger.attach()
  // The key has to be heard before more cards come: it marks "Done" as being written, and without
  // that mark the first awaited card would push it aside.
  const heard = new Promise((resolve) => page.once('keyDown', resolve))
  await page.debugger.send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'a' })
  await heard
  // "Also done" and the first three make four that wait. The fourth is one too many, and the first
  // card that nobody awaits has to go.
  for (const title of ['1', '2', '3', '4']) present(title, { isAwaited: true })
  // There is no room for more, and what is told gives way.
  await vi.waitFor(() => expect(ended).toEqual(['May I?', 'And this?', 'Also done']))
  await shows('Done')
  stop.abort()
})

test('a choice counts for the card that was seen, and only when that card offers it', async () => {
  const first = new AbortController()
  const seen = cards.present(card('Seen'), first.signal)
  const page = await shows('Seen')
  await vi.waitFor(async () => expect(await page.runScript('outerHeight')).toBe(192))
  // Both cards offer "allow", so a late click on the old card would be a valid choice for the new
  // one. It is dropped because "Next" isn't answerable until the page has been given it.
  const next = cards.present(card('Next'))
  first.abort()
  // The card that has just ended is still what the user sees.
  await page.runScript(click('footer button'))
  expect(await seen).toEqual({ kind: 'dismissed' })
  await shows('Next')
  // The card doesn't offer the first id, has no field for a reply, and an id given twice is no
  // decision at all. None of them may end it.
  for (const address of ['action?id=other', 'reply?text=yes', 'action?id=allow&id=allow'])
    await page.runScript(`location.href = 'kvr-attention://${address}'`)
  await page.runScript(click('footer button:last-child'))
  expect(await next).toEqual({ kind: 'action', id: 'reject' })
  expect(reveal).not.toHaveBeenCalled()

  const opened = cards.present(card('Opens', { actions: [open] }))
  await shows('Opens')
  // With "open" as its only action the card asks for nothing, and gets the lower height.
  await vi.waitFor(async () => expect(await page.runScript('outerHeight')).toBe(148))
  await page.runScript(click('header button'))
  // Opening is no answer to the request, so the caller hears of a dismissal while the main window
  // is brought forward.
  expect(await opened).toEqual({ kind: 'dismissed' })
  expect(reveal).toHaveBeenCalledOnce()
})

test('a reply is what was typed, however long that takes, and a click that comes before the card can have been read does nothing', async () => {
  const reply = { placeholder: 'Answer', submitLabel: 'Send' }
  // The clock is replaced before the card sets its timer. It still moves along with real time, as
  // the waiting in between needs timers too.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true })
  const answered = cards.present(card('Reply', { reply, actions: [open] }))
  const page = await shows('Reply')
  expect(await page.runScript(`document.querySelector('form').ariaLabel`)).toBe('快捷回复')
  await page.runScript(`document.querySelector('input').focus()`)
  await page.debugger.attach()
  const heard = new Promise((resolve) => page.once('keyDown', resolve))
  await page.debugger.send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'a' })
  await heard
  // The card would have ended after 60 seconds, but the key has given it 120 from then on, so it
  // outlives these 100.
  vi.advanceTimersByTime(100_000)
  vi.useRealTimers()
  await page.debugger.send('Input.insertText', { text: ` ${'好'.repeat(1300)}` })
  await page.runScript(`
    dispatchEvent(new CustomEvent('kvr-attention', { detail: { title: 'No text' } }))
    document.querySelector('form').requestSubmit()`)
  // Of 1301 characters 1200 are kept, and the leading space is trimmed from these. The limit in
  // bytes isn't what cuts them: 1300 such characters take 3900 of the 6000.
  expect(await answered).toEqual({ kind: 'reply', text: '好'.repeat(1199) })

  const decided = cards.present(card('Decide'))
  await shows('Decide')
  // Prepares a mouse click 20 ms after the next card reaches the page. The script ends in 0 and
  // not in the promise, which settles only once that card has been presented below.
  await page.runScript(`
    pressed = new Promise((resolve) => addEventListener('kvr-attention', () => setTimeout(() => {
      const press = new MouseEvent('click', { detail: 1, bubbles: true, cancelable: true })
      resolve(document.querySelector('footer button').dispatchEvent(press))
    }, 20), { once: true }))
    0`)
  const unread = cards.present(card('Unread', { key: 'Decide' }))
  expect(await decided).toEqual({ kind: 'dismissed' })
  await shows('Unread')
  await page.runScript('pressed')
  await page.runScript(click('footer button:last-child'))
  // The early click was on the first button. Had it counted, the outcome would be "allow".
  expect(await unread).toEqual({ kind: 'action', id: 'reject' })
})

test('a page that dies takes its card along, and the next card has a new one', async () => {
  const lost = cards.present(card('Lost'))
  const page = await shows('Lost')
  const next = cards.present(card('Next'))
  await page.debugger.attach()
  // Not awaited, since the page that would answer is the one that dies.
  page.debugger.send('Page.crash').catch(() => undefined)
  expect(await lost).toEqual({ kind: 'dismissed' })
  const another = await shows('Next')
  expect(another).not.toBe(page)
  cards.dispose()
  expect([await next, another.destroyed]).toEqual([{ kind: 'dismissed' }, true])
  // afterEach disposes once more, and finds neither a card nor a window left.
  expect(await cards.present(card('Late'))).toEqual({ kind: 'dismissed' })
})

test('an address is a decision only in its exact form', () => {
  // Each of these characters takes three bytes, so 2000 of them fill the 6000 bytes of a reply
  // exactly, and one more letter below is too much.
  const longest = '文'.repeat(2000)
  const decisions = {
    dismiss: { kind: 'dismiss' },
    open: { kind: 'open' },
    'action?id=a%20b': { kind: 'action', id: 'a b' },
    'reply?text=+yes+': { kind: 'reply', text: 'yes' },
    [`reply?text=${longest}`]: { kind: 'reply', text: longest },
  }
  for (const [address, decision] of Object.entries(decisions))
    expect(parseAttentionDecision(`kvr-attention://${address}`), address).toEqual(decision)
  for (const address of [
    'dismiss?now=1',
    'open/',
    'open#now',
    'action',
    'action?id=',
    'action?id=a&id=a',
    'action?text=a',
    `action?id=${'a'.repeat(129)}`,
    'reply?text=%20%20',
    `reply?text=${longest}a`,
    'me@open',
    'open:80',
  ])
    expect(parseAttentionDecision(`kvr-attention://${address}`), address).toBeUndefined()
  expect(parseAttentionDecision('https://open')).toBeUndefined()
})
