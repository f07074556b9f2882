import { appendFile, readFile, rm, writeFile } from 'node:fs/promises'
import { grownPart } from '@kestrove-ai/kvr-api-remotes'
import type { AnswerUnderWay } from '@kestrove-ai/kvr-session'
import { AnswerGrowth, readSessionEvent } from '@kestrove-ai/kvr-session'
import type { Logger } from '@kestrove-ai/ravlin'
import { WriteQueue } from 'durable-files'
import { parseLine } from './stored-log.ts'

/** What a crash may cost. */
const PAUSE_MS = 500

/**
 * Keeps the answer under way beside its log, which takes it only when it has ended: one line that says whose it is,
 * then one for whatever it gained.
 */
export class AnswerFile {
  readonly #file: string
  readonly #logger: Logger
  #growth: AnswerGrowth | undefined
  #answer: AnswerUnderWay | undefined
  #timer: NodeJS.Timeout | undefined
  readonly #writes = new WriteQueue()

  constructor(file: string, logger: Logger) {
    this.#file = file
    this.#logger = logger
  }

  /** What a crash has left; whether the log took it after all is up to whoever reads that. */
  async read(): Promise<AnswerUnderWay | undefined> {
    const text = await readFile(this.#file, 'utf8').catch(() => '')
    const [first, ...lines] = text.split('\n').map(parseLine)
    const { turn, message } = (first ?? {}) as Partial<AnswerUnderWay>
    const content: AnswerUnderWay['message']['content'] = []
    for (const line of lines) {
      const { index, part } = (line ?? {}) as Partial<ReturnType<AnswerGrowth['take']>[number]>
      if (index !== undefined && part) content[index] = grownPart(content[index], part)
    }
    // A call counts only when its answer came to its end.
    const said = content.filter((part) => part.type !== 'tool-call')
    const data = { turn, message: { ...message, content: said } }
    const event = readSessionEvent({ seq: 0, time: new Date().toISOString(), type: 'assistant/message', data })
    if (event?.type !== 'assistant/message' || !said.length) return undefined
    this.#answer = event.data
    return event.data
  }

  keep(answer: AnswerUnderWay): void {
    if (answer.message.id !== this.#answer?.message.id) this.#growth = undefined
    this.#answer = answer
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined
      this.#inTurn(() => this.#write())
    }, PAUSE_MS)
  }

  /** The log has it now. */
  forget(messageId: string): void {
    if (this.#answer?.message.id !== messageId) return
    this.#answer = undefined
    this.#inTurn(async () => {
      // The next one may have begun.
      if (!this.#answer) await rm(this.#file, { force: true })
    })
  }

  async close(): Promise<void> {
    clearTimeout(this.#timer)
    await this.#writes.idle()
  }

  #inTurn(work: () => Promise<void>): void {
    this.#writes.run(work).catch((error) => {
      // The next attempt begins with the first word.
      this.#growth = undefined
      this.#logger.warn(`${this.#file} could not be written:`, error)
    })
  }

  async #write(): Promise<void> {
    if (!this.#answer) return
    const { turn, message } = this.#answer
    const isNew = !this.#growth
    this.#growth ??= new AnswerGrowth()
    const lines: object[] = this.#growth.take(message)
    if (isNew) lines.unshift({ turn, message: { ...message, content: [] } })
    const text = lines.map((line) => `${JSON.stringify(line)}\n`).join('')
    const options = { mode: 0o600, flush: true }
    if (isNew) await writeFile(this.#file, text, options)
    else if (text) await appendFile(this.#file, text, options)
  }
}
