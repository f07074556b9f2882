/*
 * Tests installWindowInteraction from the outside, with event emitters for the window, its page
 * and the channels. Events go in through raise and raiseInPage, probes sent to the page are
 * collected, and reply() answers them over the channel. What the monitor records is drained by
 * recorded(), so each check sees only what is new since the last one. Fake timers drive the
 * probing.
 */
import { EventEmitter } from 'node:events'
import type { Channels, MessageSender, Window } from 'desktop-webview'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { InteractionSnapshot } from './interaction-contract.ts'
import { installWindowInteraction } from './window-interaction.ts'

beforeEach(() => void vi.useFakeTimers({ now: Date.UTC(2027, 0, 1) }))
afterEach(() => void vi.useRealTimers())

const SAMPLE: InteractionSnapshot = {
  dialogs: [],
  center: 'page',
  centerDialog: null,
  focus: 'page',
  focusInDialog: false,
  workspaceInert: false,
  pointerDisabled: false,
  lastPointer: 'none',
  lastPointerDialog: null,
  keyDown: false,
}

/** A window that raises what the test wants, as no display here would. */
function watched() {
  const records: Record<string, unknown>[] = []
  const emitting = () => {
    const emitter = new EventEmitter()
    // Returns its own release function, which lets the test see that a disposed monitor no longer
    // hears events.
    const on = (event: string, listener: (value: unknown) => void) => {
      emitter.on(event, listener)
      return () => void emitter.off(event, listener)
    }
    return { emitter, on }
  }
  const [ofWindow, ofPage, ofChannels] = [emitting(), emitting(), emitting()]
  const probes: unknown[][] = []
  // The channel name is dropped, so a collected probe starts with its number, followed by three
  // flags.
  const page = { destroyed: false, on: ofPage.on, send: (_: string, ...probe: unknown[]) => void probes.push(probe) }
  const children: Window['children'][number][] = []
  const state = { destroyed: false, visible: true, minimized: false, focused: true, enabled: true, views: [], children }
  // Object.assign returns state itself, so a test that changes focused or enabled, or pushes a
  // child, changes what the monitor reads.
  const window = Object.assign(state, { id: 7, page, on: ofWindow.on })
  const dispose = installWindowInteraction(window as unknown as Window, {
    channels: { on: ofChannels.on } as unknown as Channels,
    isTrusted: (sender) => (sender as unknown) === 'page',
    record: (event, details) => records.push({ event, ...details }),
  })
  return {
    window: state,
    page,
    probes,
    dispose,
    raise: (event: string, value?: unknown) => void ofWindow.emitter.emit(event, value),
    raiseInPage: (event: string, value?: unknown) => void ofPage.emitter.emit(event, value),
    // By default the answer is to the latest probe and comes from the trusted page. At least one
    // probe must have been sent, or reading its number throws.
    reply(reply: unknown, id = probes.at(-1)![0], sender: unknown = 'page') {
      ofChannels.emitter.emit('desktop.interaction.reply', sender as MessageSender, id, reply)
    },
    /** What has been recorded since the last time. */
    recorded: () => records.splice(0),
  }
}

test('a page that stops answering is recorded once, and again when it answers', () => {
  const { window, probes, reply, raise, raiseInPage, recorded, dispose } = watched()
  // Time alone sends no probe; the first goes out as soon as the page has loaded.
  vi.advanceTimersByTime(10_000)
  expect(probes).toEqual([])
  raiseInPage('loadFinished')
  expect(probes).toEqual([[1, false, false, true]])
  reply(SAMPLE)
  expect(recorded().map(({ event }) => event)).toEqual(['window-created', 'window-state', 'renderer-responded'])

  raiseInPage('mouseDown')
  vi.advanceTimersByTime(3000)
  // The click since the previous probe sets the first flag.
  expect(probes.at(-1)).toEqual([2, true, false, false])
  raiseInPage('keyDown')
  // While probe 2 is unanswered no other is sent, and its timeout is recorded a single time, after
  // 9000 ms. The key press came after the probe went out but is still in the record.
  vi.advanceTimersByTime(30_000)
  expect(probes).toHaveLength(2)
  const input = { nativeKey: true, nativeClick: true }
  expect(recorded()).toEqual([{ event: 'renderer-probe-timeout', window: 7, waitedMs: 9000, ...input }])
  // An answer to an older probe and one from an untrusted sender are both ignored, so the page
  // still counts as hanging until the next reply.
  reply('heartbeat', 1)
  reply('heartbeat', 2, 'a frame')
  expect(recorded()).toEqual([])
  reply('heartbeat')
  // Probe 2 went out 3000 ms after the first and is answered 30 seconds later, so the delay counts
  // from sending, not from the timeout.
  expect(recorded()).toEqual([{ event: 'renderer-probe-recovered', window: 7, delayMs: 30_000 }])

  vi.advanceTimersByTime(3000)
  window.focused = false
  raise('blur')
  reply(SAMPLE)
  // Without focus no further probe follows, however long it takes; regaining it sends probe 4 at
  // once.
  vi.advanceTimersByTime(30_000)
  expect(probes).toHaveLength(3)
  expect(recorded().map(({ event }) => event)).toEqual(['window-blur', 'window-state'])
  window.focused = true
  raise('focus')
  expect(probes.at(-1)).toEqual([4, false, false, true])
  raiseInPage('rendererGone')
  vi.advanceTimersByTime(30_000)
  expect(probes).toHaveLength(4)
  dispose()
  // A second dispose is harmless: the stop is recorded once, and the focus raised afterwards not
  // at all.
  dispose()
  raise('focus')
  expect(recorded().map(({ event }) => event)).toEqual([
    'window-focus',
    'window-state',
    'renderer-gone',
    'window-monitor-stopped',
  ])
})

test('what the page answers is recorded when it says something new, or why a click does nothing', () => {
  const { reply, raiseInPage, recorded } = watched()
  // One round: the native input comes first so that the probe sent within the 3000 ms can carry
  // it, then the page answers that probe.
  const answer = (value: unknown, native?: 'mouseDown' | 'keyDown') => {
    if (native) raiseInPage(native)
    vi.advanceTimersByTime(3000)
    reply(value)
    return recorded().map(({ event }) => event)
  }
  raiseInPage('loadFinished')
  reply(SAMPLE)
  recorded()
  const none = { kind: 'no-frame', lastPointer: 'none', lastPointerDialog: null, keyDown: false }
  const settings = { ...SAMPLE, dialogs: ['settings'], center: 'dialog', centerDialog: 'settings' }
  expect(answer(SAMPLE)).toEqual([])
  // The page saw the pointer too, so the click needs no record. In the next line the native click
  // has no counterpart in the answer, and that is recorded.
  expect(answer({ ...SAMPLE, lastPointer: 'control' }, 'mouseDown')).toEqual([])
  expect(answer(SAMPLE, 'mouseDown'), 'the click never reached the page').toEqual(['renderer-responded'])
  expect(answer({ ...SAMPLE, keyDown: true }, 'keyDown')).toEqual([])
  expect(answer({ ...settings, text: 'hunter2' })).toEqual(['renderer-responded'])
  expect(answer(settings)).toEqual([])
  // The dialog is the same as before, but a click that landed on the backdrop is worth a record of
  // its own.
  expect(answer({ ...settings, lastPointer: 'backdrop' })).toEqual(['renderer-responded'])
  expect(answer(none)).toEqual(['renderer-sample-unavailable'])
  expect(answer(null)).toEqual([])
  expect(answer({ ...none, keyDown: true })).toEqual(['renderer-sample-unavailable'])
  expect(answer(SAMPLE)).toEqual(['renderer-responded'])
  // An unchanged answer is recorded again after a minute: 19 rounds of 3000 ms stay silent, and
  // the 20th completes 60 seconds.
  for (let index = 0; index < 19; index += 1) expect(answer(SAMPLE)).toEqual([])
  expect(answer(SAMPLE), 'once a minute').toEqual(['renderer-responded'])

  // Sends the probe that all the malformed answers below refer to. None of them counts as an
  // answer, so 9000 ms later it times out as if the page had said nothing.
  vi.advanceTimersByTime(3000)
  const wrong = [
    { ...SAMPLE, dialogs: Array(5).fill('menu') },
    { ...SAMPLE, dialogs: ['#secret'] },
    { ...SAMPLE, center: 'somewhere' },
    { ...SAMPLE, keyDown: 'yes' },
    { ...none, kind: 'other' },
    'text',
    undefined,
  ]
  for (const value of wrong) reply(value)
  vi.advanceTimersByTime(9000)
  expect(recorded().map(({ event }) => event)).toEqual(['renderer-probe-timeout'])
})

test('a machine that slept, a dialog and a page that can’t be asked are told apart from a page that hangs', () => {
  const { window, page, probes, raise, raiseInPage, recorded } = watched()
  raiseInPage('loadFinished')
  recorded()
  // Moves the clock without firing timers, as sleep does. The next tick then sees 3,600,000 + 3000
  // ms and records a gap; the unanswered first probe isn't taken for a hang, and a fresh one goes
  // out.
  vi.setSystemTime(Date.now() + 3_600_000)
  vi.advanceTimersByTime(3000)
  expect(recorded()).toEqual([{ event: 'main-timer-gap', window: 7, gapMs: 3_603_000 }])
  expect(probes.at(-1)).toEqual([2, false, false, true])

  window.enabled = false
  window.children.push({ visible: true, modal: true })
  raise('sheetBegin')
  expect(recorded()).toEqual([
    { event: 'window-sheet-begin', window: 7, enabled: false, focused: true },
    { event: 'window-state', window: 7, enabled: false, focused: true, modalChildren: 1, embeddedViews: 0 },
  ])
  // Replaced on the same page object the monitor holds, so its next send throws. That is recorded
  // once and not followed by a timeout, since no question reached the page.
  page.send = () => {
    throw new Error('gone')
  }
  raiseInPage('navigationStarted', { mainFrame: true, sameDocument: false })
  raiseInPage('loadFinished')
  vi.advanceTimersByTime(10_000)
  expect(recorded()).toEqual([{ event: 'probe-send-failed', window: 7 }])
})
