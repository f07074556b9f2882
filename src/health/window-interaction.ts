/*
 * Keeps at most one probe in flight to the window's page while that page is loaded and the window
 * is in the foreground, and records answers, silences and window changes. Page and window events
 * start and stop a timer, and each tick notes the window's state, then sends a probe or checks how
 * long the pending one has waited. The answer comes back over a channel, must carry the pending id
 * and fit the schema, and is recorded if it is new, old enough or at odds with the input. Leaving
 * the foreground or the page drops the pending probe, so a late answer to it is ignored.
 */
import type { Channels, MessageSender, Page, Release, Window, WindowEvents } from 'desktop-webview'
import { z } from 'zod'
import type { RecordInteraction } from '../diagnostics/interaction-log.ts'
import type { InteractionNoFrame, InteractionReply, InteractionSnapshot } from './interaction-contract.ts'
import {
  dialogIds,
  INTERACTION_PROBE,
  INTERACTION_REPLY,
  isBlocker,
  isBlocking,
  targetTypes,
} from './interaction-contract.ts'

/**
 * Three intervals make up the timeout, so a probe sent at 0 ms is found overdue at the third tick
 * after it, at 9000 ms or slightly later.
 */
const INTERVAL_MS = 3000
/** A probe's, and the longest time between two ticks in which the machine can't have slept. */
const TIMEOUT_MS = 9000
/** A page that stays as it is is recorded once in this time. */
const RECORD_MS = 60_000

/**
 * The keys are the events to listen for, the values the ending of the recorded name: `sheetBegin`
 * is recorded as `window-sheet-begin`.
 */
const WINDOW_EVENTS = {
  focus: 'focus',
  blur: 'blur',
  show: 'show',
  hide: 'hide',
  minimize: 'minimize',
  restore: 'restore',
  unresponsive: 'unresponsive',
  responsive: 'responsive',
  sheetBegin: 'sheet-begin',
  sheetEnd: 'sheet-end',
} as const satisfies Partial<Record<keyof WindowEvents, string>>
const CHANGING = ['blur', 'sheetBegin', 'sheetEnd']
/**
 * These pause the probing by themselves, even if the window's properties still say that it is in
 * the foreground.
 */
const LEAVING = ['hide', 'minimize', 'blur']

const Target = z.enum(targetTypes)
const Dialog = z.enum(dialogIds).nullable()
const SeenInput = { lastPointer: Target, lastPointerDialog: Dialog, keyDown: z.boolean() }
/** What else the page may have put there is left behind. */
const Snapshot = z.object({
  dialogs: z.array(z.enum(dialogIds)).max(4),
  center: Target,
  centerDialog: Dialog,
  focus: Target,
  focusInDialog: z.boolean(),
  workspaceInert: z.boolean(),
  pointerDisabled: z.boolean(),
  ...SeenInput,
}) satisfies z.ZodType<InteractionSnapshot>
const NoFrame = z.object({ kind: z.literal('no-frame'), ...SeenInput }) satisfies z.ZodType<InteractionNoFrame>
/**
 * Zod strips unknown keys from objects, so a parsed `NoFrame` can't carry a `center`. `hear`
 * relies on that to tell the two objects apart.
 */
const Reply = z.union([z.literal('heartbeat'), z.null(), NoFrame, Snapshot]) satisfies z.ZodType<InteractionReply>

interface Probe {
  id: number
  sentAt: number
  timedOut: boolean
  nativeClick: boolean
  nativeKey: boolean
}

interface WindowInteractionOptions {
  channels: Channels
  isTrusted(sender: MessageSender): boolean
  record: RecordInteraction
}

/** Asks the page every few seconds whether it answers, and records what says something, until the answer is called. */
export function installWindowInteraction(window: Window, options: WindowInteractionOptions): Release {
  const probe = new InteractionProbe(window, options.record)
  const { page } = window
  const releases = [
    options.channels.on(INTERACTION_REPLY, (sender, id, reply) => {
      if (options.isTrusted(sender)) probe.hear(id, reply)
    }),
    page.on('loadFinished', () => probe.loaded()),
    page.on('navigationStarted', ({ mainFrame, sameDocument }) => {
      // A frame inside the page, or a jump within the same document, leaves the page able to
      // answer, so probing goes on.
      if (mainFrame && !sameDocument) probe.unloaded()
    }),
    page.on('rendererGone', () => {
      probe.unloaded()
      probe.record('renderer-gone')
    }),
    page.on('keyDown', () => probe.sawInput('nativeKey')),
    page.on('mouseDown', () => probe.sawInput('nativeClick')),
    ...(Object.keys(WINDOW_EVENTS) as (keyof typeof WINDOW_EVENTS)[]).map((event) =>
      window.on(event, () => probe.windowChanged(event)),
    ),
    () => probe.unloaded(),
  ]
  probe.record('window-created')
  return () => {
    if (!releases.length) return
    // `splice(0)` empties the list first, which makes a second call do nothing. The timer is
    // stopped last, when no listener is left that could start it again.
    for (const release of releases.splice(0)) release()
    probe.record('window-monitor-stopped')
  }
}

export function isInForeground({ destroyed, visible, minimized, focused }: Window): boolean {
  return !destroyed && visible && !minimized && focused
}

class InteractionProbe {
  readonly #window: Window
  readonly #page: Page
  readonly #write: RecordInteraction
  #isLoaded = false
  #lastId = 0
  #pending: Probe | undefined
  #lastTick = 0
  /** What the last sample showed; empty when the next one is to be recorded whatever it shows. */
  #signature = ''
  #lastState = ''
  #lastSample = 0
  /**
   * Input seen since the last probe was sent. It moves into the next probe, so that each answer is
   * compared with the input from before its question.
   */
  #input = { nativeKey: false, nativeClick: false }
  #interval: ReturnType<typeof setInterval> | undefined

  constructor(window: Window, write: RecordInteraction) {
    this.#window = window
    this.#page = window.page
    this.#write = write
  }

  record(event: string, details?: Record<string, unknown>): void {
    this.#write(event, { window: this.#window.id, ...details })
  }

  loaded(): void {
    // Without the pause a running interval would make `#resume` return early, and the new page
    // would inherit the pending probe and signature of the old one.
    this.#pause()
    this.#isLoaded = true
    this.#resume()
  }

  unloaded(): void {
    this.#isLoaded = false
    this.#pause()
  }

  sawInput(kind: 'nativeKey' | 'nativeClick'): void {
    this.#input[kind] = true
  }

  windowChanged(event: keyof typeof WINDOW_EVENTS): void {
    const { destroyed, enabled, focused } = this.#window
    if (destroyed) return
    this.record(`window-${WINDOW_EVENTS[event]}`, { enabled, focused })
    // Recorded before the pause below, since no tick will look at the state once the timer is
    // stopped.
    if (CHANGING.includes(event)) this.#recordState()
    if (LEAVING.includes(event) || !isInForeground(this.#window)) this.#pause()
    else this.#resume()
  }

  hear(id: unknown, value: unknown): void {
    const pending = this.#pending
    // After a pause or a reset nothing is pending, or a later id is, so answers to dropped probes
    // end here.
    if (!pending || id !== pending.id || !isInForeground(this.#window)) return
    const { success, data: reply } = Reply.safeParse(value)
    // A malformed answer leaves the probe pending, and it can still time out.
    if (!success) return
    const delayMs = Date.now() - pending.sentAt
    // A probe that timed out stays pending for this: its late answer is recorded as a recovery and
    // then handled like any other.
    if (pending.timedOut) this.record('renderer-probe-recovered', { delayMs })
    this.#pending = undefined
    if (reply === 'heartbeat') return
    if (reply && 'center' in reply) this.#heardSample(reply, pending, delayMs)
    else this.#heardNothing(reply, pending, delayMs)
  }

  #heardSample(sample: InteractionSnapshot, { nativeKey, nativeClick }: Probe, delayMs: number): void {
    const { lastPointer, lastPointerDialog, keyDown, ...shape } = sample
    const signature = JSON.stringify(shape)
    const hasInput = keyDown || lastPointer !== 'none' || nativeClick || nativeKey
    // The window saw input that the page didn't: with `nativeClick` true and `lastPointer` 'none'
    // the sample is recorded even if its shape is unchanged.
    const missesInput = (nativeClick && lastPointer === 'none') || (nativeKey && !keyDown)
    const meetsBlocker = hasInput && (isBlocking(sample) || isBlocker(lastPointer))
    if (!this.#isDue(signature) && !missesInput && !meetsBlocker) return
    const input = { lastPointer, lastPointerDialog, keyDown, nativeKey, nativeClick }
    this.#recordSample('renderer-responded', signature, { ...shape, ...input, delayMs })
  }

  #heardNothing(reply: InteractionNoFrame | null, { nativeKey, nativeClick }: Probe, delayMs: number): void {
    const hasInput = nativeKey || nativeClick || (reply && (reply.keyDown || reply.lastPointer !== 'none'))
    if (!this.#isDue('unavailable') && !hasInput) return
    // `reply` may be null, and spreading null adds nothing. The word 'unavailable' can't equal the
    // JSON text of a sample, so a change between the two is always due.
    this.#recordSample('renderer-sample-unavailable', 'unavailable', { delayMs, ...reply, nativeKey, nativeClick })
  }

  /** Whether to record a sample in which nothing is wrong: it differs from the last one, or that is old. */
  #isDue(signature: string): boolean {
    return signature !== this.#signature || Date.now() - this.#lastSample >= RECORD_MS
  }

  #recordSample(event: string, signature: string, details: Record<string, unknown>): void {
    this.#signature = signature
    this.#lastSample = Date.now()
    this.record(event, details)
  }

  #recordState(): void {
    const { enabled, focused, children, views } = this.#window
    const state = {
      enabled,
      focused,
      modalChildren: children.filter(({ visible, modal }) => visible && modal).length,
      embeddedViews: views.filter(({ visible, page }) => visible && page !== this.#page).length,
    }
    const text = JSON.stringify(state)
    // `#reset` leaves `#lastState` alone, so coming back to the foreground in the same state adds
    // no record.
    if (text === this.#lastState) return
    this.#lastState = text
    this.record('window-state', state)
  }

  #resume(): void {
    // A running interval is kept, so repeated events such as `focus` and `show` don't start a
    // second one.
    if (!this.#isLoaded || this.#interval || !isInForeground(this.#window)) return
    this.#lastTick = Date.now()
    this.#interval = setInterval(() => this.#tick(), INTERVAL_MS)
    ;(this.#interval as unknown as NodeJS.Timeout).unref()
    // The first probe goes out at once instead of after 3000 ms. The interval is already set, so a
    // pause within this tick can clear it.
    this.#tick()
  }

  #pause(): void {
    clearInterval(this.#interval)
    this.#interval = undefined
    this.#reset()
  }

  #reset(): void {
    this.#pending = undefined
    this.#input = { nativeKey: false, nativeClick: false }
    this.#signature = ''
    this.#lastTick = Date.now()
  }

  #tick(): void {
    const now = Date.now()
    const gapMs = now - this.#lastTick
    this.#lastTick = now
    if (!this.#isLoaded || this.#page.destroyed || !isInForeground(this.#window)) {
      this.#pause()
      return
    }
    this.#recordState()
    // A gap of 20000 ms, or a clock set back, says nothing about the page. The reset drops the
    // pending probe, which would otherwise be reported as timed out, and a new one is sent below.
    if (gapMs > TIMEOUT_MS || gapMs < 0) {
      // The machine has slept, and the page with it.
      this.record('main-timer-gap', { gapMs })
      this.#reset()
    }
    // While a probe is pending no other is sent, and `timedOut` limits the report to one for each
    // probe.
    if (!this.#pending) this.#send(now)
    else if (!this.#pending.timedOut && now - this.#pending.sentAt >= TIMEOUT_MS) this.#timeOut(this.#pending, now)
  }

  #send(now: number): void {
    this.#lastId += 1
    const probe = { id: this.#lastId, sentAt: now, timedOut: false, ...this.#input }
    this.#pending = probe
    this.#input = { nativeKey: false, nativeClick: false }
    try {
      // The last argument is true after a reset, when the next sample will be recorded whatever it
      // shows.
      this.#page.send(INTERACTION_PROBE, probe.id, probe.nativeClick, probe.nativeKey, this.#signature === '')
    } catch {
      // Stops the timer until the page reports `loadFinished` again, so a failing send isn't
      // repeated every 3000 ms.
      this.unloaded()
      this.record('probe-send-failed')
    }
  }

  #timeOut(probe: Probe, now: number): void {
    probe.timedOut = true
    this.record('renderer-probe-timeout', {
      waitedMs: now - probe.sentAt,
      nativeKey: probe.nativeKey || this.#input.nativeKey,
      nativeClick: probe.nativeClick || this.#input.nativeClick,
    })
  }
}
