/*
 * Speaks for the host on one page's WebSocket: incoming frames start or cancel calls and open or
 * close watches, and all that goes out passes through one send that also drops a page too far
 * behind. On creation it introduces the host and then starts the first streams itself, before it
 * takes a frame from the page. A watch outlives the remote it names: it stops when the remote goes
 * and starts again when one of that name comes. The map of remotes is shared with the owner, who
 * must change it before telling the link.
 */
import { homedir } from 'node:os'
import type { HostFrame, PageFrame, RemoteAnswer, RemoteFailure } from '@kestrove-ai/kvr-api-remotes'
import { FIRST_STREAMS } from '@kestrove-ai/kvr-api-remotes'
import type { Logger } from '@kestrove-ai/ravlin'
import type { WebSocket } from 'ws'
import type { Remote } from './remote-hub.ts'

/**
 * Counted on top of the longest frame so far: after a frame of 10 MiB, a page is dropped once more
 * than 74 MiB wait for it.
 */
const MAX_UNREAD_BYTES = 64 * 1024 * 1024

type Call = Extract<PageFrame, { type: 'call' }>
/**
 * `stop` is there only while the stream runs; a watch without it waits for its remote.
 */
type Watch = Extract<PageFrame, { type: 'watch' }> & { stop?: () => void }

/** One page's end of the conversation: its calls under way and the streams it watches. */
export class PageLink {
  readonly #socket: WebSocket
  readonly #remotes: ReadonlyMap<string, Remote>
  readonly #logger: Logger
  readonly #calls = new Map<number, AbortController>()
  readonly #watches = new Map<number, Watch>()
  /** In bytes. */
  #longestFrame = 0

  constructor(socket: WebSocket, remotes: ReadonlyMap<string, Remote>, logger: Logger) {
    this.#socket = socket
    this.#remotes = remotes
    this.#logger = logger
    socket.on('error', (error) => logger.warn('page connection:', error))
    socket.on('message', (data) => {
      try {
        this.#take(JSON.parse(String(data)) as PageFrame)
      } catch (error) {
        logger.warn('page connection:', error)
        socket.terminate()
      }
    })
    this.#introduce()
    // These watches count down from -1, so they stay apart from ids that count up from zero.
    for (const [index, first] of FIRST_STREAMS.entries())
      this.#take({ type: 'watch', id: -1 - index, ...first, args: [] })
  }

  /** Streams that the page asked for before, or that ended with an earlier owner of the name, begin now. */
  remoteCame(name: string): void {
    this.#introduce()
    for (const watch of this.#watches.values()) if (watch.remote === name) this.#start(watch)
  }

  remoteWent(name: string): void {
    for (const watch of this.#watches.values()) if (watch.remote === name) this.#stop(watch)
    // Comes after the stops, so no event of the remote follows the list that lacks it.
    this.#introduce()
  }

  end(): void {
    for (const call of this.#calls.values()) call.abort()
    for (const watch of this.#watches.values()) this.#stop(watch)
    // An ended link may still be told of remotes until its socket closes; with no watches left,
    // nothing starts again.
    this.#watches.clear()
    this.#socket.terminate()
  }

  #introduce(): void {
    const host = { home: homedir(), platform: process.platform }
    this.#send({ type: 'host', host, remotes: [...this.#remotes.keys()] })
  }

  #take(frame: PageFrame): void {
    switch (frame.type) {
      case 'call':
        void this.#call(frame)
        break
      case 'cancel':
        // Only signals the method. The call stays in the map until the method settles, and its
        // result is then dropped.
        this.#calls.get(frame.id)?.abort()
        break
      case 'watch':
        this.#watches.set(frame.id, frame)
        this.#start(frame)
        break
      case 'unwatch': {
        const watch = this.#watches.get(frame.id)
        if (watch) this.#stop(watch)
        this.#watches.delete(frame.id)
      }
    }
  }

  async #call(frame: Call): Promise<void> {
    const cancel = new AbortController()
    this.#calls.set(frame.id, cancel)
    const answer = await this.#run(frame, cancel.signal)
    this.#calls.delete(frame.id)
    if (!cancel.signal.aborted) this.#send({ type: 'result', id: frame.id, answer })
  }

  async #run({ remote, method, args }: Call, signal: AbortSignal): Promise<RemoteAnswer> {
    const run = member(this.#remotes.get(remote)?.methods, method)
    if (!run) return { ok: false, error: { code: 'remote/unknown', message: `unknown operation ${remote}.${method}` } }
    try {
      return { ok: true, value: await run({ signal }, ...args) }
    } catch (error) {
      const failure = failureOf(error)
      // Failures with a code of their own are answers for the page and stay out of the log, as do
      // those after a cancel.
      if (failure.code === 'remote/failed' && !signal.aborted) this.#logger.error(`${remote}.${method}:`, error)
      return { ok: false, error: failure }
    }
  }

  #start(watch: Watch): void {
    const stream = member(this.#remotes.get(watch.remote)?.streams, watch.stream)
    if (!stream) return
    // Silences a stream that still sends after its release.
    let watched = true
    const send = (data: unknown) => {
      if (watched) this.#send({ type: 'event', id: watch.id, data })
    }
    try {
      const release = stream(send, ...watch.args)
      watch.stop = () => {
        watched = false
        release()
      }
    } catch (error) {
      this.#logger.error(`${watch.remote}.${watch.stream}:`, error)
    }
  }

  #stop(watch: Watch): void {
    // Taken away before it runs, so a second stop does not release twice.
    const stop = watch.stop
    watch.stop = undefined
    try {
      stop?.()
    } catch (error) {
      this.#logger.error(`${watch.remote}.${watch.stream}:`, error)
    }
  }

  #send(frame: HostFrame): void {
    // A page that no longer reads is let go. When it comes back, every stream begins with its whole state, which may
    // be longer than that: a page that only takes its time over a conversation would come back for ever.
    if (this.#socket.bufferedAmount > MAX_UNREAD_BYTES + this.#longestFrame) {
      this.#socket.terminate()
      return
    }
    // Encoded first because the limit counts bytes: "é" is one character but two bytes. `binary:
    // false` still makes it a text frame.
    const text = Buffer.from(JSON.stringify(frame))
    this.#longestFrame = Math.max(this.#longestFrame, text.length)
    this.#socket.send(text, { binary: false }, () => undefined)
  }
}

/**
 * The name comes from the page, so inherited members such as `constructor` must not be found.
 */
function member<T>(members: Record<string, T> | undefined, name: string): T | undefined {
  return members && Object.hasOwn(members, name) ? members[name] : undefined
}

/** What a page may know of a failure: never the stack. */
function failureOf(error: unknown): RemoteFailure {
  if (!(error instanceof Error)) return { code: 'remote/failed', message: String(error) }
  const { code, details } = error as { code?: unknown; details?: unknown }
  return { code: typeof code === 'string' ? code : 'remote/failed', message: error.message, details }
}
