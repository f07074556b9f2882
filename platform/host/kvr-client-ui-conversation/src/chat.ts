import type { SessionState } from '@kestrove-ai/kvr-api-remotes/client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import type { AssistantMessage, ContentPart, SessionEvent, ToolResult, UserMessage } from '@kestrove-ai/kvr-session'

/** A conversation as it is shown: turns in order, each a list of nodes. What did not change keeps its identity. */
export interface Chat {
  readonly order: readonly string[]
  readonly turns: Readonly<Record<string, ChatTurn>>
}

export interface ChatTurn {
  readonly id: string
  readonly nodes: readonly ChatNode[]
  /** Absent while the turn runs. */
  readonly end?: 'completed' | 'aborted' | 'max-tokens' | 'error'
}

export type ChatNode =
  | { kind: 'user-message'; id: string; content: readonly ContentPart[]; report: boolean }
  | { kind: 'text'; id: string; messageId: string; text: string }
  | { kind: 'reasoning'; id: string; text: string; open: boolean }
  | { kind: 'tool-call'; id: string; name: string; input: unknown; result?: ToolResult }
  | { kind: 'turn-error'; id: string; message: string }

/** What a turn consists of. Other events speak of the whole session. */
type TurnEvent = Extract<SessionEvent, { data: { turn: string } }>

/** Subagents answer their agent with messages too, which the user never wrote. */
export function isReport({ source }: UserMessage): boolean {
  return source.kind === 'subagent-settled'
}

/** Follows a session. Changes are told once a frame, however fast an answer streams. */
export function chatOf(session: ExternalStore<SessionState>): ExternalStore<Chat> {
  const listeners = new Set<() => void>()
  const read = chatReader()
  let chat = read(session.getSnapshot())
  let frame = 0
  let off = () => {}

  const update = () => {
    frame = 0
    const next = read(session.getSnapshot())
    if (next === chat) return
    chat = next
    for (const listener of [...listeners]) listener()
  }
  return {
    getSnapshot() {
      // Without listeners nobody tells us of changes.
      if (!listeners.size) chat = read(session.getSnapshot())
      return chat
    },
    subscribe(listener) {
      if (!listeners.size) {
        chat = read(session.getSnapshot())
        off = session.subscribe(() => {
          frame ||= requestAnimationFrame(update)
        })
      }
      listeners.add(listener)
      return () => {
        if (!listeners.delete(listener) || listeners.size) return
        off()
        cancelAnimationFrame(frame)
        frame = 0
      }
    },
  }
}

/** Turns session states into chats, working only on the turns that changed since the last one. */
export function chatReader(): (state: SessionState) => Chat {
  let last: SessionState | undefined
  let chat: Chat = { order: [], turns: {} }
  let byTurn = new Map<string, TurnEvent[]>()
  let read = 0

  return (state) => {
    if (state === last) return chat
    const continued = last && read <= state.events.length && last.events[0] === state.events[0]
    if (!continued) {
      byTurn = new Map()
      read = 0
    }
    const changed = new Set<string>()
    for (const event of state.events.slice(read)) {
      if (!isTurnEvent(event)) continue
      const turn = event.data.turn
      const known = byTurn.get(turn)
      if (known) known.push(event)
      else byTurn.set(turn, [event])
      changed.add(turn)
    }
    read = state.events.length

    const order = [...byTurn.keys()]
    const current = order.at(-1)
    if (current && last?.partial !== state.partial) changed.add(current)
    last = state
    if (continued && !changed.size) return chat

    const turns = continued ? { ...chat.turns } : {}
    for (const id of changed) {
      const turn = turnOf(id, byTurn.get(id)!, id === current ? state.partial : undefined)
      turns[id] = { ...turn, nodes: keepSame(chat.turns[id]?.nodes, turn.nodes) }
    }
    chat = { order: order.length === chat.order.length && continued ? chat.order : order, turns }
    return chat
  }
}

function isTurnEvent(event: SessionEvent): event is TurnEvent {
  return 'turn' in event.data
}

function turnOf(id: string, events: readonly TurnEvent[], partial?: AssistantMessage): ChatTurn {
  const results = new Map<string, ToolResult>()
  for (const event of events) if (event.type === 'tool/result') results.set(event.data.result.callId, event.data.result)

  const nodes: ChatNode[] = []
  const written = new Set<string>()
  let end: ChatTurn['end']
  for (const event of events) {
    if (event.type === 'user/message') {
      const { id, content } = event.data
      nodes.push({ kind: 'user-message', id, content, report: isReport(event.data) })
    } else if (event.type === 'assistant/message') {
      written.add(event.data.message.id)
      nodes.push(...answerNodes(event.data.message, results, false))
    } else if (event.type === 'turn/end') {
      const { reason } = event.data
      end = reason.kind
      if (reason.kind === 'error') nodes.push({ kind: 'turn-error', id: `${id}:error`, message: reason.error.message })
    }
  }
  if (partial && !end && !written.has(partial.id)) nodes.push(...answerNodes(partial, results, true))
  return { id, nodes, end }
}

function answerNodes(
  { id: messageId, content }: AssistantMessage,
  results: ReadonlyMap<string, ToolResult>,
  streaming: boolean,
): ChatNode[] {
  return content.flatMap((part, index): ChatNode[] => {
    const id = `${messageId}:${index}`
    if (part.type === 'tool-call')
      return [{ kind: 'tool-call', id, name: part.name, input: part.input, result: results.get(part.id) }]
    if (!part.text.trim()) return []
    if (part.type === 'text') return [{ kind: 'text', id, messageId, text: part.text }]
    return [{ kind: 'reasoning', id, text: part.text, open: streaming && index === content.length - 1 }]
  })
}

function keepSame(before: readonly ChatNode[] = [], after: readonly ChatNode[]): readonly ChatNode[] {
  return after.map((node, index) => {
    const old = before[index] as Record<string, unknown> | undefined
    return old && Object.entries(node).every(([key, value]) => old[key] === value) ? (before[index] as ChatNode) : node
  })
}
