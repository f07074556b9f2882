import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { withFileLock, writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import { setAside } from 'durable-files'
import { z } from 'zod'
import { PRIVATE_FILE } from '../common/private-file.ts'
import { readTextIfPresent } from '../common/regular-file.ts'

export const SESSION_ID = /^[A-Za-z0-9_-]{1,128}$/

const Journal = z.array(
  z.looseObject({
    sessionId: z.string().regex(SESSION_ID),
    operationId: z.string().regex(/^[0-9a-f-]{36}$/),
    /** "pending" from before the first irreversible step until the session is gone. */
    state: z.enum(['pending', 'done']),
    /** Who has heard of it, in names of their own. */
    acknowledged: z.array(z.string()),
  }),
)

export type SessionDeletionRecord = z.infer<typeof Journal>[number]
export type CompletedSessionDeletion = Pick<SessionDeletionRecord, 'sessionId' | 'operationId'>

/**
 * Deletes a session and everything that hangs on it. Waits for `recordIntent` before the first step that
 * can't be taken back, and may be asked again for a session that is gone in part.
 */
export type RemoveSession = (sessionId: string, recordIntent: () => Promise<void>) => Promise<void>

/**
 * Sessions that are deleted for good: what a crash or a failure has interrupted is finished at the next
 * start, and a plugin that keeps something of a session learns of its end, however late it asks.
 */
export class SessionDeletionJournal {
  readonly #file: string
  readonly #remove: RemoveSession
  readonly #listeners = new Set<{ call(): void }>()

  constructor(file: string, remove: RemoveSession) {
    this.#file = file
    this.#remove = remove
  }

  /** Begins anew in place of a damaged file, which would refuse every deletion for good. A copy of it is kept. */
  async replaceDamaged(): Promise<void> {
    await withFileLock(this.#file, async () => {
      const isDamaged = await this.read().then(
        () => false,
        () => true,
      )
      if (!isDamaged) return
      setAside(this.#file)
      await rm(this.#file)
    })
  }

  /** Finishes what is pending. A deletion that fails again is reported, and the others follow. */
  async recover(report: (cause: unknown) => void): Promise<void> {
    const records = await withFileLock(this.#file, () => this.read())
    for (const { sessionId } of records.filter(({ state }) => state === 'pending')) {
      await this.delete(sessionId).catch(report)
    }
  }

  async delete(sessionId: string): Promise<void> {
    if (!SESSION_ID.test(sessionId)) throw new Error('invalid session id')
    await withFileLock(this.#file, async () => {
      const records = await this.read()
      let record = records.find((other) => other.sessionId === sessionId && other.state === 'pending')
      await this.#remove(sessionId, async () => {
        if (record) return
        record = { sessionId, operationId: randomUUID(), state: 'pending', acknowledged: [] }
        records.push(record)
        await this.write(records)
      })
      if (!record) throw new Error('Host did not confirm session deletion')
      record.state = 'done'
      await this.write(records)
    })
    for (const listener of [...this.#listeners]) {
      try {
        listener.call()
      } catch {
        // The session is gone all the same.
      }
    }
  }

  /** The deletions that this consumer has not acknowledged yet, oldest first. */
  async listCompleted(binding: string): Promise<CompletedSessionDeletion[]> {
    const records = await withFileLock(this.#file, () => this.read())
    return records
      .filter(({ state, acknowledged }) => state === 'done' && !acknowledged.includes(binding))
      .map(({ sessionId, operationId }) => ({ sessionId, operationId }))
  }

  async acknowledge(binding: string, operationId: string): Promise<void> {
    await withFileLock(this.#file, async () => {
      const records = await this.read()
      const record = records.find((other) => other.operationId === operationId && other.state === 'done')
      if (!record) throw new Error('Unknown completed session deletion')
      if (record.acknowledged.includes(binding)) return
      record.acknowledged.push(binding)
      await this.write(records)
    })
  }

  /** Called after every deletion. */
  subscribe(call: () => void): () => void {
    const listener = { call }
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  /** Without the lock, as `write`. With one record that can't be understood the others count for nothing. */
  async read(): Promise<SessionDeletionRecord[]> {
    const text = await readTextIfPresent(this.#file)
    const { data, success } = Journal.safeParse(text === undefined ? [] : JSON.parse(text))
    if (!success) throw new Error('Invalid session deletion journal')
    return data
  }

  async write(records: readonly SessionDeletionRecord[]): Promise<void> {
    await writeFileAtomic(this.#file, `${JSON.stringify(records)}\n`, { mode: PRIVATE_FILE })
  }
}
