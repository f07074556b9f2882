import type { UserMessage } from '@kestrove-ai/kvr-session'

/** Messages that wait for an agent. */
export class Inbox {
  private readonly waiting: UserMessage[] = []
  private readonly changed: () => void

  constructor(changed: () => void) {
    this.changed = changed
  }

  /** One turn each, oldest first. */
  get nextTurn(): readonly UserMessage[] {
    return this.waiting
  }

  insert(message: UserMessage): void {
    this.waiting.push(message)
    this.changed()
  }

  take(): UserMessage | undefined {
    const message = this.waiting.shift()
    if (message) this.changed()
    return message
  }

  remove(messageId: string): boolean {
    const index = this.waiting.findIndex(({ id }) => id === messageId)
    if (index < 0) return false
    this.waiting.splice(index, 1)
    this.changed()
    return true
  }
}
