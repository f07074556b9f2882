import { randomUUID } from 'node:crypto'
import type { UserMessage } from '@kestrove-ai/kvr-session'

export function createUserMessage({ content, source }: Pick<UserMessage, 'content' | 'source'>): UserMessage {
  return { id: randomUUID(), role: 'user', content, source }
}
