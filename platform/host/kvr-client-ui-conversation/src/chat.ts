import type { SessionState } from '@kestrove-ai/kvr-api-remotes/client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import type {
  AssistantMessage,
  AttachedPath,
  ContentPart,
  SessionEvent,
  ToolCard,
  ToolResult,
  UserMessage,
  UserRequest,
} from '@kestrove-ai/kvr-session'

/** A conversation as it is shown: turns in order, each a list of nodes. What did not change keeps its identity. */
export interface Chat {
  readonly order: readonly string[]
  readonly turns: Readonly<Record<string, ChatTurn>>
  /** What the last turn waits for the user to decide. */
  readonly requests: readonly UserRequest[]
  /** Why its model is asked once more. */
  readonly delay?: string
  /** Why the last messages are not on disk yet. */
  readonly unsaved?: string
}

export interface ChatTurn {
  readonly id: string
  readonly nodes: readonly ChatNode[]
  /** Absent while the turn runs. */
  readonly end?: 'completed' | 'aborted' | 'max-tokens' | 'error'
  /** While it runs: when it was last heard of, in epoch milliseconds. */
  readonly heardAt?: number
}

export type ChatNode =
  /** `report` is the title's key of a message that the user never wrote. */
  | {
      kind: 'user-message'
      id: string
      content: readonly ContentPart[]
      attached?: readonly AttachedPath[]
      report?: string
    }
  | { kind: 'text'; id: string; messageId: string; text: string }
  | { kind: 'reasoning'; id: string; text: string; open: boolean }
  | ToolNode
  /** From here on the model gets the conversation without parts of it. */
  | { kind: 'shortened'; id: string }
  /** The model didn't take the images, and was asked without them. */
  | { kind: 'unseen'; id: string }
  /** The model uses no tools, and was asked without them. */
  | { kind: 'toolless'; id: string }
  /** `isOfModel` is false where no other model, nor its settings, would help. */
  | { kind: 'turn-error'; id: string; message: string; isOfModel?: boolean }

export interface ToolNode {
  kind: 'tool-call'
  id: string
  name: string
  input: unknown
  card?: ToolCard
  result?: ToolResult
  /** When it began, in epoch milliseconds; absent while the model is still writing it. */
  startedAt?: number
  /** What it waits for: the calls before it, or the user's decision. */
  waitsFor?: 'turn' | 'user'
}

/** What a turn consists of. Other events speak of the whole session. */
type TurnEvent = Extract<SessionEvent, { data: { turn: string } }>

/** Subagents and background jobs tell their agent of their end with messages too, which the user never wrote. */
const REPORTS = new Map([
  ['subagent-settled', 'subagent.report'],
  ['job-settled', 'job.report'],
])

export function isReport({ source }: UserMessage): boolean {
  return REPORTS.has(source.kind)
}

/** Whether it is a message of the user. */
export function isWritten(node: ChatNode): node is Extract<ChatNode, { kind: 'user-message' }> {
  return node.kind === 'user-message' && !node.report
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
  let chat: Chat = { order: [], turns: {}, requests: [] }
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
    const { requests, delay, unsaved } = state
    if (current && (last?.partial !== state.partial || requests !== chat.requests)) changed.add(current)
    last = state
    if (continued && !changed.size && delay === chat.delay && unsaved === chat.unsaved) return chat

    const turns = continued ? { ...chat.turns } : {}
    for (const id of changed) {
      const turn = turnOf(id, byTurn.get(id)!, id === current ? state : undefined)
      turns[id] = { ...turn, nodes: keepSame(chat.turns[id]?.nodes, turn.nodes) }
    }
    chat = {
      order: order.length === chat.order.length && continued ? chat.order : order,
      turns,
      requests,
      delay,
      unsaved,
    }
    return chat
  }
}

function isTurnEvent(event: SessionEvent): event is TurnEvent {
  return 'turn' in event.data
}

/** `state` is given for the last turn: the answer under way and what waits for the user belong to it. */
function turnOf(id: string, events: readonly TurnEvent[], state?: SessionState): ChatTurn {
  const nodes: ChatNode[] = []
  const written = new Set<string>()
  /** Where the calls stand that have no result yet. */
  const open = new Map<string, number>()
  let end: ChatTurn['end']

  function answer({ id: messageId, content }: AssistantMessage, writtenAt?: number): void {
    written.add(messageId)
    for (const [index, part] of content.entries()) {
      const id = `${messageId}:${index}`
      if (part.type === 'tool-call') {
        const { id: callId, name, input, card } = part
        open.set(callId, nodes.push({ kind: 'tool-call', id, name, input, card, startedAt: writtenAt }) - 1)
      } else if (part.text.trim()) {
        const isLast = index === content.length - 1
        nodes.push(
          part.type === 'text'
            ? { kind: 'text', id, messageId, text: part.text }
            : { kind: 'reasoning', id, text: part.text, open: writtenAt === undefined && isLast },
        )
      }
    }
  }
  const callAt = (index = -1) => nodes[index] as ToolNode | undefined

  for (const { type, time, data } of events) {
    if (type === 'user/message') {
      // What tools tell the model beside their results is not said by the user, nor to him.
      const { id, content, attached, source } = data
      if (source.kind !== 'tool-context')
        nodes.push({ kind: 'user-message', id, content, attached, report: REPORTS.get(source.kind) })
    } else if (type === 'assistant/message') {
      answer(data.message, Date.parse(time))
    } else if (type === 'tool/result') {
      const { result } = data
      const call = callAt(open.get(result.callId))
      if (call) Object.assign(call, { result, card: result.card ?? call.card })
      open.delete(result.callId)
      // One call runs after the other.
      const next = callAt(open.values().next().value)
      if (next) next.startedAt = Date.parse(time)
    } else if (type === 'turn/shortened') {
      nodes.push({ kind: 'shortened', id: `${id}:shortened` })
    } else if (type === 'turn/unseen') {
      nodes.push({ kind: 'unseen', id: `${id}:unseen` })
    } else if (type === 'turn/toolless') {
      nodes.push({ kind: 'toolless', id: `${id}:toolless` })
    } else if (type === 'turn/start') {
      // It goes on where the application ended in the middle of it.
      end = undefined
    } else if (type === 'turn/end') {
      const { reason } = data
      end = reason.kind
      if (reason.kind === 'error') {
        const { message, isOfModel } = reason.error
        nodes.push({ kind: 'turn-error', id: `${id}:error`, message, isOfModel })
      }
    }
  }
  if (state?.partial && !end && !written.has(state.partial.id)) answer(state.partial)
  for (const index of [...open.values()].slice(1)) callAt(index)!.waitsFor = 'turn'
  for (const { callId } of state?.requests ?? []) {
    const call = callAt(open.get(callId!))
    if (call) call.waitsFor = 'user'
  }
  return { id, nodes, end, ...(!end && { heardAt: Date.parse(events.at(-1)!.time) }) }
}

function keepSame(before: readonly ChatNode[] = [], after: readonly ChatNode[]): readonly ChatNode[] {
  return after.map((node, index) => {
    const old = before[index] as Record<string, unknown> | undefined
    const entries = Object.entries(node)
    const isSame =
      old && entries.length === Object.keys(old).length && entries.every(([key, value]) => old[key] === value)
    return isSame ? (before[index] as ChatNode) : node
  })
}
