import type { Session, SessionEvent, UserMessage } from '@kestrove-ai/kvr-session'

/** Messages that wait for an agent. The session's log keeps them too, so a stopped host forgets none. */
export class Inbox {
  private readonly session: Session
  private readonly waiting: UserMessage[]
  private readonly changed: () => void

  constructor(session: Session, changed: () => void) {
    this.session = session
    this.waiting = waitingMessages(session.events)
    this.changed = changed
  }

  /** One turn each, oldest first. */
  get nextTurn(): readonly UserMessage[] {
    return this.waiting
  }

  insert(message: UserMessage): void {
    this.session.append({ type: 'inbox/inserted', data: { message } })
    this.waiting.push(message)
    this.changed()
  }

  /** For a turn, which either writes the message down or gives it up. */
  take(): UserMessage | undefined {
    const message = this.waiting.shift()
    if (message) this.changed()
    return message
  }

  /** A message that was taken will not be part of its turn. It may wait for another one by now. */
  giveUp({ id }: UserMessage): void {
    if (!this.waiting.some((message) => message.id === id)) this.forget(id)
  }

  remove(messageId: string): boolean {
    const index = this.waiting.findIndex(({ id }) => id === messageId)
    if (index < 0) return false
    this.waiting.splice(index, 1)
    this.forget(messageId)
    this.changed()
    return true
  }

  private forget(messageId: string): void {
    this.session.append({ type: 'inbox/removed', data: { messageId } })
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
