import type { Channels, MessageSender, Release } from './contract.ts'

type Answer = (sender: MessageSender, ...values: any[]) => unknown

const handlers = new Map<string, Answer>()
const listeners = new Map<string, Set<Answer>>()

export const channels: Channels = {
  handle: (channel, answer) => {
    if (handlers.has(channel)) throw new Error(`The channel "${channel}" already has a handler`)
    handlers.set(channel, answer)
    return () => {
      if (handlers.get(channel) === answer) handlers.delete(channel)
    }
  },
  on: (channel, listener): Release => {
    const all = listeners.get(channel) ?? new Set()
    listeners.set(channel, all)
    const call: Answer = (sender, ...values) => listener(sender, ...values)
    all.add(call)
    return () => void all.delete(call)
  },
}

export async function answerCall(sender: MessageSender, channel: string, values: unknown[]): Promise<unknown> {
  const handler = handlers.get(channel)
  if (!handler) throw new Error(`No handler answers "${channel}"`)
  return await handler(sender, ...values)
}

export function deliver(sender: MessageSender, channel: string, values: unknown[]) {
  for (const listener of [...(listeners.get(channel) ?? [])]) listener(sender, ...values)
}
