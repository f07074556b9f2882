import type { Agent } from '@kestrove-ai/kvr-agent'
import type { SubprocessExit, SubprocessHandle } from '@kestrove-ai/kvr-subprocess'

/** "ended" when it was killed, or when nobody can say how it went. */
export type JobStatus = 'running' | 'stopping' | 'completed' | 'failed' | 'ended'

export interface Job {
  readonly id: string
  /** The session whose agent has started it. */
  readonly owner: string
  /** The session that has started the owner. */
  readonly parent?: string
  /** The command. */
  readonly title: string
  readonly status: JobStatus
  /** How the command itself ended. */
  readonly exit?: SubprocessExit
  /** Why it was killed, if whoever did it gave a reason. */
  readonly reason?: string
  /** Goes with the message that tells the agent of its end. */
  readonly deliveryContext: Record<string, object>
}

export interface NewJob {
  agent: Agent
  title: string
  /** Its last output is kept, so it has to be collected. */
  handle: SubprocessHandle
  /** The command has ended, and what it started goes on: its exit code says nothing of that. */
  leftBehind?: boolean
}

/** Where to go on reading; it begins at nothing. */
export type JobOffset = readonly [stdout: number, stderr: number]

export interface JobOutput {
  text: string
  next: JobOffset
  /** Some of it had been dropped already. */
  lossy: boolean
}

/** One job with its process. */
export class RunningJob implements Job {
  readonly id: string
  readonly owner: string
  readonly title: string
  /** The session that has started the owner. */
  readonly parent: string | undefined
  readonly deliveryContext: Record<string, object>
  /** Settles when nothing of it runs any more. */
  readonly gone: Promise<void>
  status: JobStatus = 'running'
  exit?: SubprocessExit
  reason?: string
  /** How many wait for its end. */
  waiting = 0
  readonly #handle: SubprocessHandle

  constructor(
    id: string,
    { agent, title, handle, leftBehind = false }: NewJob,
    deliveryContext: Record<string, object>,
  ) {
    this.id = id
    this.deliveryContext = deliveryContext
    this.owner = agent.id
    this.title = title
    this.parent = agent.session.header.parentSession
    this.#handle = handle
    this.gone = this.#watch(leftBehind)
  }

  kill(reason?: string): void {
    if (this.status !== 'running') return
    this.status = 'stopping'
    this.reason = reason
    this.#handle.terminate()
  }

  /** Whether it has ended before the signal aborts. */
  async waitForEnd(signal: AbortSignal): Promise<boolean> {
    this.waiting += 1
    const aborted = Promise.withResolvers<boolean>()
    const leave = () => aborted.resolve(false)
    signal.addEventListener('abort', leave)
    if (signal.aborted) leave()
    try {
      return await Promise.race([this.gone.then(() => true), aborted.promise])
    } finally {
      signal.removeEventListener('abort', leave)
      this.waiting -= 1
    }
  }

  output([stdout, stderr]: JobOffset): JobOutput {
    const { collected } = this.#handle
    const parts = [collected.stdout?.readFrom(stdout), collected.stderr?.readFrom(stderr)] as const
    return {
      text: parts
        .map((part) => part?.text ?? '')
        .filter(Boolean)
        .join('\n'),
      next: [parts[0]?.nextOffset ?? 0, parts[1]?.nextOffset ?? 0],
      lossy: parts.some((part) => part?.lossy),
    }
  }

  async #watch(leftBehind: boolean): Promise<void> {
    const exit = await this.#handle.done.catch(() => undefined)
    if (!leftBehind) this.exit = exit
    await this.#handle.waitForExit().catch(() => undefined)
    if (this.status === 'stopping' || !this.exit) this.status = 'ended'
    else this.status = this.exit.exitCode === 0 ? 'completed' : 'failed'
  }
}
