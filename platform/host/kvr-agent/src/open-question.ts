import type { AssistantPart, Session, UserMessage } from '@kestrove-ai/kvr-session'
import type { Tools } from '@kestrove-ai/kvr-tools'

export type ToolCallPart = Extract<AssistantPart, { type: 'tool-call' }>

export interface OpenQuestion {
  turn: string
  /** The question, and the calls that the same answer of the model has made behind it. */
  calls: ToolCallPart[]
}

/** The question to the user at which the host ended. What tasks and other agents have started is never taken up. */
export function openQuestion({ events, header }: Session, tools: Tools): OpenQuestion | undefined {
  const last = events.findLast(({ type }) => type === 'turn/start' || type === 'turn/end')
  // A conversation that goes on from another one leaves its questions there.
  if (last?.type !== 'turn/end' || last.seq < (header.firstOwnSeq ?? 0)) return undefined
  if (last.data.reason.kind !== 'aborted' || !last.data.reason.interrupted) return undefined
  const { turn } = last.data
  const answered = new Set<string>()
  let calls: ToolCallPart[] = []
  for (const event of events) {
    if (!('turn' in event.data) || event.data.turn !== turn) continue
    if (event.type === 'user/message' && !isOwn(event.data)) return undefined
    if (event.type === 'tool/result') answered.add(event.data.result.callId)
    if (event.type !== 'assistant/message') continue
    answered.clear()
    calls = event.data.message.content.filter((part) => part.type === 'tool-call')
  }
  const left = calls.filter(({ id }) => !answered.has(id))
  return left[0] && tools.get(left[0].name)?.onlyAsks ? { turn, calls: left } : undefined
}

function isOwn({ source }: UserMessage): boolean {
  return source.kind === 'user' || source.kind === 'tool-context'
}
