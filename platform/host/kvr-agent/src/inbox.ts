import type { Session, SessionEvent, UserMessage } from '@kestrove-ai/kvr-session'

/** Messages that wait for an agent. The session's log keeps them too, so a stopped host forgets none. */
export class Inbox {
  /** What waits goes on waiting until another message comes. */
  held: boolean
  readonly #session: Session
  readonly #changed: () => void
  #turns: UserMessage[]
  #steps: UserMessage[] = []

  constructor(session: Session, changed: () => void) {
    this.#session = session
    this.#turns = waitingMessages(session.events)
    this.held = waitsAfterStop(session.events)
    this.#changed = changed
  }

  /** One turn each, oldest first. */
  get nextTurn(): readonly UserMessage[] {
    return this.#turns
  }

  /** These join the turn under way at its next step. */
  get nextStep(): readonly UserMessage[] {
    return this.#steps
  }

  /** A message that waits already goes to the end. */
  insert(message: UserMessage, place: 'turn' | 'step' = 'turn'): void {
    this.#take(message.id)
    this.#session.append({ type: 'inbox/inserted', data: { message } })
    if (place === 'turn') this.#turns.push(message)
    else this.#steps.push(message)
    this.#changed()
  }

  has(messageId: string): boolean {
    return [...this.#turns, ...this.#steps].some(({ id }) => id === messageId)
  }

  /** For a turn, which either writes the message down or gives it up. */
  takeTurn(): UserMessage | undefined {
    const message = this.held ? undefined : this.#turns.shift()
    if (message) this.#changed()
    return message
  }

  /** The same for its next step. */
  takeStep(): UserMessage[] {
    const messages = this.#steps
    this.#steps = []
    if (messages.length) this.#changed()
    return messages
  }

  /** What came too late for a turn has turns of its own, before everything else. */
  endTurn(): void {
    this.#turns = [...this.#steps, ...this.#turns]
    this.#steps = []
  }

  /** A message that was taken will not be part of its turn. It may wait for another one by now. */
  giveUp({ id }: UserMessage): void {
    if (!this.has(id)) this.#forget(id)
  }

  remove(messageId: string): boolean {
    if (!this.#take(messageId)) return false
    this.#forget(messageId)
    this.#changed()
    return true
  }

  #take(messageId: string): boolean {
    for (const messages of [this.#turns, this.#steps]) {
      const index = messages.findIndex(({ id }) => id === messageId)
      if (index >= 0) return messages.splice(index, 1).length > 0
    }
    return false
  }

  #forget(messageId: string): void {
    this.#session.append({ type: 'inbox/removed', data: { messageId } })
  }
}

function waitingMessages(events: readonly SessionEvent[]): UserMessage[] {
  const waiting = new Map<string, UserMessage>()
  for (const { type, data } of events) {
    if (type === 'user/message') waiting.delete(data.id)
    if (type === 'inbox/removed') waiting.delete(data.messageId)
    if (type !== 'inbox/inserted') continue
    // One that came again stands at the end.
    waiting.delete(data.message.id)
    waiting.set(data.message.id, data.message)
  }
  return [...waiting.values()]
}

function waitsAfterStop(events: readonly SessionEvent[]): boolean {
  const removed = new Set(events.flatMap(({ type, data }) => (type === 'inbox/removed' ? data.messageId : [])))
  const last = events.findLast(
    ({ type, data }) => type === 'turn/end' || (type === 'inbox/inserted' && !removed.has(data.message.id)),
  )
  return last?.type === 'turn/end' && last.data.reason.kind === 'aborted' && last.data.reason.keepInbox === true
}
