import { randomUUID } from 'node:crypto'
import type { Agent } from '@kestrove-ai/kvr-agent'
import type { Context } from '@kestrove-ai/ravlin'
import type { Job, JobOffset, JobOutput, NewJob } from './running-job.ts'
import { RunningJob } from './running-job.ts'

/** Ended jobs of one session whose output can still be read. */
const MOST_ENDED = 20

/** The service `jobs`: what agents have left running in the background. */
export interface Jobs {
  /** Takes care of a process from now on. It ends with the application and with its conversation. */
  adopt(job: NewJob): Job
  /** The jobs of one session, or all, oldest first. */
  list(owner?: string): Job[]
  /** What the job has said since `from`; only the last part of a long output is kept. */
  output(id: string, owner: string, from?: JobOffset): JobOutput
  /** Whether the job has ended before the signal aborts. */
  waitForEnd(id: string, owner: string, signal: AbortSignal): Promise<boolean>
  /** Asks for the end of the job with everything that it has started. Fails when the session has no such job. */
  kill(id: string, owner: string, reason?: string): void
  readonly events: {
    /** Hears of the jobs of one session, or of all. */
    subscribe(filter: { owner?: string }, listener: (event: JobEvent) => void): () => void
  }
  /**
   * What `provide` answers when a job begins stands under `key` in the `deliveryContext` of the message
   * that tells the agent of its end.
   */
  deliverWith(key: string, provide: DeliveryContextProvider): () => void
}

type DeliveryContextProvider = (agent: Agent) => object | undefined

export interface JobEvent {
  type: 'registered' | 'settled' | 'removed'
  job: Job
  /** Somebody waited for the end, so nobody has to be told of it. */
  awaited: boolean
}

declare module '@kestrove-ai/ravlin' {
  interface Services {
    jobs: Jobs
  }
}

interface Subscription {
  owner?: string
  listener: (event: JobEvent) => void
}

export class JobRegistry implements Jobs {
  readonly events = {
    subscribe: ({ owner }: { owner?: string }, listener: Subscription['listener']) => {
      const subscription = { owner, listener }
      this.#subscriptions.add(subscription)
      return () => void this.#subscriptions.delete(subscription)
    },
  }
  readonly #ctx: Context
  readonly #jobs = new Map<string, RunningJob>()
  readonly #subscriptions = new Set<Subscription>()
  readonly #providers = new Map<string, DeliveryContextProvider>()

  constructor(ctx: Context) {
    this.#ctx = ctx
  }

  adopt(newJob: NewJob): Job {
    let deliveryContext: Record<string, object>
    try {
      deliveryContext = this.#deliveryContextOf(newJob.agent)
    } catch (error) {
      // Nobody would take care of the process any more.
      newJob.handle.terminate()
      throw error
    }
    // An id never comes again: a conversation may speak of jobs of an earlier start.
    const job = new RunningJob(`job-${randomUUID().slice(0, 8)}`, newJob, deliveryContext)
    this.#jobs.set(job.id, job)
    this.#tell('registered', job)
    void job.gone.then(() => {
      if (this.#jobs.get(job.id) !== job) return
      this.#tell('settled', job, job.waiting > 0)
      const ended = this.list(job.owner).filter(({ status }) => !isActive(status))
      for (const { id } of ended.slice(0, -MOST_ENDED)) this.#remove(id)
    })
    return job
  }

  list(owner?: string): Job[] {
    return [...this.#jobs.values()].filter((job) => owner === undefined || job.owner === owner)
  }

  output(id: string, owner: string, from: JobOffset = [0, 0]): JobOutput {
    return this.#find(id, owner).output(from)
  }

  waitForEnd(id: string, owner: string, signal: AbortSignal): Promise<boolean> {
    return this.#find(id, owner).waitForEnd(signal)
  }

  kill(id: string, owner: string, reason?: string): void {
    this.#find(id, owner).kill(reason)
  }

  deliverWith(key: string, provide: DeliveryContextProvider): () => void {
    this.#providers.set(key, provide)
    return () => {
      if (this.#providers.get(key) === provide) this.#providers.delete(key)
    }
  }

  /** Ends what a deleted session and its subagents have started. */
  removeAllOf(sessionId: string): void {
    for (const { id, owner, parent } of this.#jobs.values()) {
      if (owner === sessionId || parent === sessionId) this.#remove(id)
    }
  }

  removeAll(): void {
    for (const id of this.#jobs.keys()) this.#remove(id)
  }

  #deliveryContextOf(agent: Agent): Record<string, object> {
    const entries = [...this.#providers].map(([key, provide]) => [key, provide(agent)] as const)
    return Object.fromEntries(entries.filter((entry): entry is [string, object] => entry[1] !== undefined))
  }

  #remove(id: string): void {
    const job = this.#jobs.get(id)!
    this.#jobs.delete(id)
    job.kill()
    this.#tell('removed', job)
  }

  #find(id: string, owner: string): RunningJob {
    const job = this.#jobs.get(id)
    if (job?.owner === owner) return job
    const others = this.list(owner).map((other) => `${other.id} (${other.title.slice(0, 60)})`)
    throw new Error(`There is no job ${id}. ${others.length ? `There are: ${others.join(', ')}.` : 'Nothing runs.'}`)
  }

  #tell(type: JobEvent['type'], job: Job, awaited = false): void {
    for (const { owner, listener } of [...this.#subscriptions]) {
      if (owner !== undefined && owner !== job.owner) continue
      try {
        listener({ type, job, awaited })
      } catch (error) {
        this.#ctx.logger.error(`job ${type}:`, error)
      }
    }
  }
}

export function isActive(status: Job['status']): boolean {
  return status === 'running' || status === 'stopping'
}
