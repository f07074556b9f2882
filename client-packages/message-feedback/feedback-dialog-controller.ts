import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import type { Category, FeedbackEntry, OperationResult, Rating } from './feedback-remotes.ts'

export type FeedbackTarget = { kind: 'message'; messageId: string; rating: Rating } | { kind: 'session' }

export interface FeedbackDialogState {
  /** What the open dialog is about. */
  target: FeedbackTarget | null
  category: Category | null
  text: string
  submitting: boolean
  /** The code of what kept the last attempt from succeeding. */
  failure: string | null
  /** Which thanks are shown; 0 for none. */
  toast: number
}

export type FeedbackDraft = Partial<Pick<FeedbackDialogState, 'category' | 'text'>>

const CLOSED = { target: null, category: null, text: '', submitting: false, failure: null } as const

/** What keeps the user from sending anything now, as a code; nothing when nothing does. */
export type Obstacle = () => string | undefined

type Send = (target: FeedbackTarget, entry: FeedbackEntry) => Promise<OperationResult>

/** One conversation's dialog: what the user is writing, and how sending it went. */
export class FeedbackDialogController {
  readonly #store = createSnapshotStore<FeedbackDialogState>({ ...CLOSED, toast: 0 })
  readonly #send: Send
  readonly #obstacle: Obstacle
  /** What was written and not sent, by what it is about. */
  readonly #drafts = new Map<string, FeedbackDraft>()
  /** Tells whether the dialog is still the one that sent something. */
  #generation = 0
  #thanks = 0

  constructor(send: Send, obstacle: Obstacle = () => undefined) {
    this.#send = send
    this.#obstacle = obstacle
  }

  get state(): ExternalStore<FeedbackDialogState> {
    return this.#store
  }

  /** Says at once what would keep the feedback from being sent, before anybody writes it. */
  open(target: FeedbackTarget): void {
    this.dismiss()
    const failure = this.#obstacle()
    this.#change(failure ? { failure, toast: 0 } : { ...this.#drafts.get(placeOf(target)), target })
  }

  /** What was written is there again when the dialog comes back. */
  dismiss(): void {
    const { target, category, text } = this.#store.getSnapshot()
    if (target) this.#drafts.set(placeOf(target), { category, text })
    this.#close()
  }

  edit(draft: FeedbackDraft): void {
    const { target, submitting } = this.#store.getSnapshot()
    if (target && !submitting) this.#change(draft)
  }

  async submitDraft(): Promise<void> {
    const { target, category, text, submitting } = this.#store.getSnapshot()
    if (!target || submitting) return
    const generation = this.#generation
    this.#change({ submitting: true, failure: null })
    const result = await this.#send(target, { text: text.trim() || undefined, category: category ?? undefined })
    const isOpen = generation === this.#generation
    if (result.ok) {
      if (isOpen) this.#close()
      this.#drafts.delete(placeOf(target))
      this.#thanks += 1
      this.#change({ toast: this.#thanks })
    } else if (isOpen) this.#change({ submitting: false, failure: result.error.code, toast: 0 })
  }

  dismissFailure(): void {
    this.#change({ failure: null })
  }

  dismissToast(seq: number): void {
    if (this.#store.getSnapshot().toast === seq) this.#change({ toast: 0 })
  }

  dispose(): void {
    this.#close()
    this.#drafts.clear()
    this.#change({ toast: 0 })
  }

  #close(): void {
    this.#generation += 1
    this.#change(CLOSED)
  }

  #change(part: Partial<FeedbackDialogState>): void {
    this.#store.set({ ...this.#store.getSnapshot(), ...part })
  }
}

const placeOf = (target: FeedbackTarget) => (target.kind === 'message' ? target.messageId : '')
