import type { Session, SessionEvent, UserMessage } from '@kestrove-ai/kvr-session'

/** Messages that wait for an agent. The session's log keeps them too, so a stopped host forgets none. */
export class Inbox {
  readonly #session: Session
  readonly #changed: () => void
  #turns: UserMessage[]
  #steps: UserMessage[] = []
  /** What waited when the user stopped the agent, by id: it goes on waiting until he sends something. */
  readonly #held: Set<string>

  constructor(session: Session, changed: () => void) {
    this.#session = session
    const { waiting, held } = readWaiting(session.events)
    this.#turns = waiting
    this.#held = held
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
  insert(message: UserMessage, { place, alone }: { place: 'turn' | 'step'; alone: boolean }): void {
    this.#take(message.id)
    this.#session.append({ type: 'inbox/inserted', data: { message, ...(alone && { alone }) } })
    if (place === 'turn') this.#turns.push(message)
    else this.#steps.push(message)
    this.#changed()
  }

  /** Holds all that waits now. What comes later by itself, such as a task, has its turn all the same. */
  hold(): void {
    for (const { id } of [...this.#turns, ...this.#steps]) this.#held.add(id)
  }

  release(): void {
    this.#held.clear()
  }

  get isHolding(): boolean {
    return this.#held.size > 0
  }

  /** Whether a turn could begin. */
  get isReady(): boolean {
    return this.#turns.some(({ id }) => !this.#held.has(id))
  }

  has(messageId: string): boolean {
    return [...this.#turns, ...this.#steps].some(({ id }) => id === messageId)
  }

  /** For a turn, which either writes the message down or gives it up. */
  takeTurn(): UserMessage | undefined {
    const index = this.#turns.findIndex(({ id }) => !this.#held.has(id))
    if (index < 0) return undefined
    const [message] = this.#turns.splice(index, 1)
    this.#changed()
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
    this.#held.delete(messageId)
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

/** What waited when the host stopped, and which of it the user has held back. */
function readWaiting(events: readonly SessionEvent[]): { waiting: UserMessage[]; held: Set<string> } {
  const removed = new Set(events.flatMap(({ type, data }) => (type === 'inbox/removed' ? data.messageId : [])))
  const waiting = new Map<string, UserMessage>()
  const held = new Set<string>()
  for (const { type, data } of events) {
    if (type === 'user/message') {
      waiting.delete(data.id)
      // Held messages have their turn only once all are released.
      if (held.has(data.id)) held.clear()
    }
    if (type === 'inbox/removed') waiting.delete(data.messageId)
    if (type === 'turn/end' && data.reason.kind === 'aborted' && data.reason.keepInbox) {
      for (const id of waiting.keys()) held.add(id)
    }
    if (type !== 'inbox/inserted') continue
    const { message } = data
    // One that came again stands at the end.
    waiting.delete(message.id)
    waiting.set(message.id, message)
    held.delete(message.id)
    if (isOfUser(message) && !data.alone && !removed.has(message.id)) held.clear()
  }
  return { waiting: [...waiting.values()], held }
}

export function isOfUser({ source }: UserMessage): boolean {
  return source.kind === 'user'
}
