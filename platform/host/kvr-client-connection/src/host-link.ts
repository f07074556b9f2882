import type { HostFrame, HostInformation, PageFrame, RemoteAnswer } from '@kestrove-ai/kvr-api-remotes'
import { FIRST_STREAMS, HOST_AWAY } from '@kestrove-ai/kvr-api-remotes'

export type LinkState = 'connecting' | 'connected' | 'disconnected'

interface LinkEvents {
  state(state: LinkState): void
  /** The host says which remotes it has, at first and after every change. */
  host(host: HostInformation, remotes: readonly string[]): void
}

interface Watch {
  frame: Extract<PageFrame, { type: 'watch' }>
  listener: (data: any) => void
}

const FIRST_DELAY_MS = 250
const LONGEST_DELAY_MS = 10_000

/** The page's end of the one WebSocket: calls, watched streams, and a new connection after each interruption. */
export class HostLink {
  readonly #open: () => WebSocket
  readonly #events: LinkEvents
  readonly #calls = new Map<number, (answer: RemoteAnswer) => void>()
  readonly #watches = new Map<number, Watch>()
  #socket: WebSocket | undefined
  #retry: ReturnType<typeof setTimeout> | undefined
  #delay = FIRST_DELAY_MS
  #introduced = false
  #lastId = 0
  /** What the first streams have brought before anybody watches them, by id. */
  readonly #ahead = new Map<number, unknown[]>()

  constructor(open: () => WebSocket, events: LinkEvents) {
    this.#open = open
    this.#events = events
    for (const [index, first] of FIRST_STREAMS.entries()) {
      const id = -1 - index
      const brought: unknown[] = []
      this.#ahead.set(id, brought)
      this.#watches.set(id, {
        frame: { type: 'watch', id, ...first, args: [] },
        listener: (data) => brought.push(data),
      })
    }
    this.#connect()
  }

  /** Tries at once when the next attempt is still waiting. */
  wake(): void {
    if (this.#retry === undefined) return
    this.#delay = FIRST_DELAY_MS
    this.#connect()
  }

  close(): void {
    clearTimeout(this.#retry)
    this.#retry = undefined
    const socket = this.#socket
    this.#interrupted()
    socket?.close()
  }

  /** An abort signal as last argument cancels the call. */
  call(remote: string, method: string, args: unknown[]): Promise<RemoteAnswer> {
    const signal = args.at(-1) instanceof AbortSignal ? (args.pop() as AbortSignal) : undefined
    // On the way a missing argument would become null, which no default value replaces.
    while (args.length && args.at(-1) === undefined) args.pop()
    if (signal?.aborted) return Promise.resolve(CANCELLED)
    if (!this.#introduced) return Promise.resolve(HOST_AWAY)
    const id = ++this.#lastId
    return new Promise((resolve) => {
      const cancel = () => {
        this.#send({ type: 'cancel', id })
        settle(CANCELLED)
      }
      const settle = (answer: RemoteAnswer) => {
        this.#calls.delete(id)
        signal?.removeEventListener('abort', cancel)
        resolve(answer)
      }
      this.#calls.set(id, settle)
      signal?.addEventListener('abort', cancel)
      this.#send({ type: 'call', id, remote, method, args })
    })
  }

  /** Watches until the answer is called, through every interruption. */
  watch(remote: string, stream: string, args: unknown[], listener: (data: any) => void): () => void {
    const id = (!args.length && this.#adopt(remote, stream, listener)) || ++this.#lastId
    if (id > 0) {
      const frame = { type: 'watch', id, remote, stream, args } as const
      this.#watches.set(id, { frame, listener })
      this.#send(frame)
    }
    return () => {
      if (this.#watches.delete(id)) this.#send({ type: 'unwatch', id })
    }
  }

  /** Answers the id of a stream that the host has begun by itself, and that nobody watches yet. */
  #adopt(remote: string, stream: string, listener: Watch['listener']): number | undefined {
    const id = -1 - FIRST_STREAMS.findIndex((first) => first.remote === remote && first.stream === stream)
    const brought = this.#ahead.get(id)
    if (!brought) return undefined
    this.#ahead.delete(id)
    this.#watches.get(id)!.listener = listener
    queueMicrotask(() => {
      for (const data of brought) this.#watches.get(id)?.listener(data)
    })
    return id
  }

  #connect(): void {
    clearTimeout(this.#retry)
    this.#retry = undefined
    const socket = this.#open()
    this.#socket = socket
    socket.onmessage = ({ data }) => {
      // What was on its way when the link closed must not bring it back.
      if (this.#socket === socket) this.#take(JSON.parse(data) as HostFrame)
    }
    socket.onclose = () => {
      if (this.#socket !== socket) return
      this.#retry = setTimeout(() => this.#connect(), this.#delay)
      this.#delay = Math.min(this.#delay * 2, LONGEST_DELAY_MS)
      this.#interrupted()
      this.#events.state('disconnected')
    }
  }

  #take(frame: HostFrame): void {
    switch (frame.type) {
      case 'host':
        this.#introduce(frame)
        break
      case 'result':
        this.#calls.get(frame.id)?.(frame.answer)
        break
      case 'event':
        this.#watches.get(frame.id)?.listener(frame.data)
    }
  }

  #introduce({ host, remotes }: Extract<HostFrame, { type: 'host' }>): void {
    const first = !this.#introduced
    this.#introduced = true
    if (first) {
      this.#delay = FIRST_DELAY_MS
      for (const { frame } of this.#watches.values()) if (frame.id > 0) this.#send(frame)
    }
    this.#events.host(host, remotes)
    if (first) this.#events.state('connected')
  }

  #interrupted(): void {
    this.#socket = undefined
    this.#introduced = false
    for (const settle of [...this.#calls.values()]) settle(HOST_AWAY)
  }

  /** Nothing is sent before the host has introduced itself; watched streams follow then. */
  #send(frame: PageFrame): void {
    if (this.#introduced) this.#socket?.send(JSON.stringify(frame))
  }
}

const CANCELLED: RemoteAnswer = { ok: false, error: { code: 'remote/cancelled', message: 'The call was cancelled.' } }
