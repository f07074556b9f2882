import type { Release, Window } from 'desktop-webview'
import { createWindow, primaryDisplay } from 'desktop-webview'
import { messageOf } from '../common/message-of.ts'
import type { DesktopLocale } from '../common/native-texts.ts'
import { readPageAnswer } from '../common/page-answer.ts'
import { ensureNativeUiProtocol, NATIVE_UI_ROOT, nativeUiUrl } from './native-page.ts'

const CARD_WIDTH = 392
const CARD_HEIGHT_WITH_ACTIONS = 192
const CARD_HEIGHT_ALERT = 148
const EDGE_MARGIN = 16
const MAX_WAITING = 4
const ATTENTION_SCHEME = 'kvr-attention:'
const ATTENTION_OPEN_ACTION = 'open'
const ATTENTION_MAX_ACTION_ID_BYTES = 128
const ATTENTION_MAX_REPLY_BYTES = 6000
const DEFAULT_LIFETIME_MS = 15_000
/** How long a card waits for the next key of a reply. */
const WRITING_PAUSE_MS = 120_000

export interface DesktopAttentionRequest {
  /** The decision that is waited for: a newer card takes the place of the one with the same key. */
  key: string
  title: string
  body: string
  /** "open" brings the application forward. */
  actions: readonly { id: string; label: string; primary?: boolean }[]
  reply?: { placeholder: string; submitLabel: string }
  timeoutMs?: number
  /** An agent waits for the user: such a card comes before those that only tell of something. */
  isAwaited?: boolean
  /** Where the same is asked, or can be read. */
  conversation?: string
}

export type DesktopAttentionOutcome =
  { kind: 'dismissed' } | { kind: 'focused' } | { kind: 'action'; id: string } | { kind: 'reply'; text: string }

export interface DesktopAttentionWindowOptions {
  getMainWindow(): Window | undefined
  getLocale(): DesktopLocale
  /** The one that the main window shows. */
  getConversation(): string | undefined
  requestAttention(): void
  playAlert(): void
  /** Brings the main window forward. */
  reveal(): void
  logError(text: string): void
}

interface Card {
  request: DesktopAttentionRequest
  end(outcome: DesktopAttentionOutcome): void
  releases: Release[]
  /** Ends it when the user doesn't decide. */
  timer?: NodeJS.Timeout
  /** The page shows this card and no longer the one before, so what is chosen there is meant for it. */
  answerable: boolean
  /** The user has begun a reply. */
  isWritten?: boolean
}

interface CardWindow {
  window: Window
  loaded: Promise<void>
}

const DISMISSED = { kind: 'dismissed' } as const

/** Asks for decisions in a corner of the screen, one card at a time, while the user is somewhere else. */
export class DesktopAttentionWindow {
  readonly #options: DesktopAttentionWindowOptions
  /** Kept from the first card on, hidden between them. */
  #opened: CardWindow | undefined
  #visible: Card | undefined
  readonly #waiting: Card[] = []
  #disposed = false

  constructor(options: DesktopAttentionWindowOptions) {
    this.#options = options
  }

  /** Never fails: a card that can't be shown is dismissed. */
  present(request: DesktopAttentionRequest, signal?: AbortSignal): Promise<DesktopAttentionOutcome> {
    if (this.#disposed || signal?.aborted) return Promise.resolve(DISMISSED)
    return new Promise((end) => {
      const card: Card = { request, end, releases: [], answerable: false }
      const replaced = [this.#visible, ...this.#waiting].find((other) => other?.request.key === request.key)
      if (replaced) this.#takeOut(replaced)
      this.#waiting.push(card)
      if (request.isAwaited) this.#makeWay()
      const abort = () => this.#finish(card, DISMISSED)
      signal?.addEventListener('abort', abort, { once: true })
      card.releases.push(() => signal?.removeEventListener('abort', abort))
      if (this.#waiting.length > MAX_WAITING)
        this.#finish(this.#waiting.find((other) => !other.request.isAwaited) ?? this.#waiting[0]!, DISMISSED)
      replaced?.end(DISMISSED)
      this.#advance()
    })
  }

  /** Ends the cards of the conversation that the user sees, also those that wait: it has what they ask. */
  endShown(): void {
    const { getMainWindow, getConversation } = this.#options
    if (!getMainWindow()?.focused) return
    const isShown = ({ request }: Card) =>
      request.conversation !== undefined && request.conversation === getConversation()
    for (const card of this.#waiting.filter(isShown)) this.#finish(card, { kind: 'focused' })
    if (this.#visible && isShown(this.#visible)) this.#finish(this.#visible, { kind: 'focused' })
  }

  dispose(): void {
    this.#disposed = true
    for (const card of [this.#visible, ...this.#waiting]) if (card) this.#finish(card, DISMISSED)
    this.#closeWindow()
  }

  /** A card that only tells of something waits once more, unless the user is replying to it. */
  #makeWay(): void {
    const visible = this.#visible
    if (!visible || visible.request.isAwaited || visible.isWritten) return
    clearTimeout(visible.timer)
    visible.answerable = false
    this.#visible = undefined
    this.#waiting.unshift(visible)
  }

  #advance(): void {
    if (this.#disposed || this.#visible) return
    const card = this.#waiting.find(({ request }) => request.isAwaited) ?? this.#waiting[0]
    if (!card) {
      this.#opened?.window.hide()
      return
    }
    this.#waiting.splice(this.#waiting.indexOf(card), 1)
    this.#visible = card
    this.#startLifetime(card)
    const mainWindow = this.#options.getMainWindow()
    if (mainWindow)
      card.releases.push(
        mainWindow.once('focus', () => {
          this.endShown()
          this.#finish(card, { kind: 'focused' })
        }),
        mainWindow.once('closed', () => this.#finish(card, DISMISSED)),
      )
    this.#options.requestAttention()
    this.#options.playAlert()
    void this.#render(card)
  }

  #startLifetime(card: Card, atLeast = 0): void {
    clearTimeout(card.timer)
    const lifetime = Math.max(card.request.timeoutMs ?? DEFAULT_LIFETIME_MS, atLeast)
    card.timer = setTimeout(() => this.#finish(card, DISMISSED), lifetime)
  }

  async #render(card: Card): Promise<void> {
    this.#opened ??= this.#openWindow(card.request)
    const { window, loaded } = this.#opened
    try {
      await Promise.all([loaded, placeWindow(window, card.request)])
      if (this.#visible !== card) return
      await window.page.runScript(showing(card.request), { userGesture: true })
      if (this.#visible !== card) return
      card.answerable = true
      // Whatever the user is typing into keeps the keyboard.
      window.showInactive()
    } catch (error) {
      // A page that failed once would fail every later card too.
      if (this.#opened?.window === window) this.#closeWindow()
      if (this.#visible !== card) return
      this.#options.logError(`kvr-plugin-desktop: attention card failed: ${messageOf(error)}`)
      this.#finish(card, DISMISSED)
    }
  }

  #openWindow(request: DesktopAttentionRequest): CardWindow {
    const window = createWindow({
      title: 'Velquarin',
      width: CARD_WIDTH,
      height: heightOf(request),
      resizable: false,
      frameless: true,
      alwaysOnTop: true,
      skipTaskbar: true,
      background: '#00000000',
    })
    window.page.on('titleChanged', (event) => event.cancel())
    window.page.on('willNavigate', (event) => {
      event.cancel()
      const decision = parseAttentionDecision(event.url)
      if (decision && this.#opened?.window === window) this.#handleDecision(decision)
    })
    // The user must not lose a reply that they are still writing.
    window.page.on('keyDown', () => {
      if (!this.#visible?.request.reply) return
      this.#visible.isWritten = true
      this.#startLifetime(this.#visible, WRITING_PAUSE_MS)
    })
    window.page.on('rendererGone', () => window.destroy())
    window.once('closed', () => {
      if (this.#opened?.window !== window) return
      this.#opened = undefined
      if (this.#visible) this.#finish(this.#visible, DISMISSED)
    })
    return { window, loaded: load(window, this.#options.getLocale()) }
  }

  #closeWindow(): void {
    const opened = this.#opened
    this.#opened = undefined
    opened?.window.destroy()
  }

  #handleDecision(decision: AttentionDecision): void {
    const card = this.#visible
    if (!card?.answerable) return
    const { actions, reply } = card.request
    const has = (id: string) => actions.some((action) => action.id === id)
    if (decision.kind === 'reply') {
      if (reply) this.#finish(card, decision)
    } else if (decision.kind === 'action' && decision.id !== ATTENTION_OPEN_ACTION) {
      if (has(decision.id)) this.#finish(card, decision)
    } else if (decision.kind !== 'action' || has(ATTENTION_OPEN_ACTION)) {
      this.#finish(card, DISMISSED)
      if (decision.kind !== 'dismiss') this.#options.reveal()
    }
  }

  /** Only the first end of a card counts. */
  #finish(card: Card, outcome: DesktopAttentionOutcome): void {
    const wasVisible = card === this.#visible
    if (!this.#takeOut(card)) return
    card.end(outcome)
    if (wasVisible) this.#advance()
  }

  #takeOut(card: Card): boolean {
    const place = this.#waiting.indexOf(card)
    if (card === this.#visible) this.#visible = undefined
    else if (place >= 0) this.#waiting.splice(place, 1)
    else return false
    clearTimeout(card.timer)
    for (const release of card.releases) release()
    return true
  }
}

export type AttentionDecision =
  { kind: 'dismiss' } | { kind: 'open' } | { kind: 'action'; id: string } | { kind: 'reply'; text: string }

/** What the user decided on a card, by the address that its page turns to. */
export function parseAttentionDecision(address: string): AttentionDecision | undefined {
  const answer = readPageAnswer(address, ATTENTION_SCHEME)
  if (!answer) return
  const { name, query } = answer
  if (name === 'dismiss' || name === 'open') return query.length ? undefined : { kind: name }
  const [key, value] = query[0] ?? []
  if (query.length !== 1 || !value) return
  if (name === 'action' && key === 'id')
    return Buffer.byteLength(value) <= ATTENTION_MAX_ACTION_ID_BYTES ? { kind: 'action', id: value } : undefined
  if (name === 'reply' && key === 'text' && Buffer.byteLength(value) <= ATTENTION_MAX_REPLY_BYTES) {
    const text = value.trim()
    return text ? { kind: 'reply', text } : undefined
  }
}

async function load(window: Window, locale: DesktopLocale): Promise<void> {
  ensureNativeUiProtocol(NATIVE_UI_ROOT)
  await window.page.load(`${nativeUiUrl(NATIVE_UI_ROOT, 'notification/index.html')}?locale=${locale}`)
}

/** Where the primary display shows notifications. */
async function placeWindow(window: Window, request: DesktopAttentionRequest): Promise<void> {
  const size = { width: CARD_WIDTH, height: heightOf(request) }
  const area = await primaryDisplay().then(
    ({ workArea }) => workArea,
    () => undefined,
  )
  const place = area && {
    x: area.x + area.width - size.width - EDGE_MARGIN,
    y: area.y + area.height - size.height - EDGE_MARGIN,
  }
  window.setBounds({ ...size, ...place })
}

function heightOf({ actions, reply }: DesktopAttentionRequest): number {
  const asks = reply || actions.some(({ id }) => id !== ATTENTION_OPEN_ACTION)
  return asks ? CARD_HEIGHT_WITH_ACTIONS : CARD_HEIGHT_ALERT
}

function showing({ key, title, body, actions, reply }: DesktopAttentionRequest): string {
  const choices = actions.map(({ id, label, primary }) => ({ id, label, primary: primary === true }))
  const detail = JSON.stringify({ key, title, body, actions: choices, reply })
  return `void dispatchEvent(new CustomEvent('kvr-attention', { detail: ${detail} }))`
}
