import type { Agent } from '@kestrove-ai/kvr-agent'
import { legibleProse } from '@kestrove-ai/kvr-api-remotes'
import type { UserQuestion } from '@kestrove-ai/kvr-session'
import type { Context } from '@kestrove-ai/ravlin'
import type { RequestDesk } from './request-desk.ts'

/** The texts chosen or typed for each question, by its id; nothing when the user skipped them all. */
export type QuestionAnswers = Record<string, string[]> | null

declare module '@kestrove-ai/ravlin' {
  interface Events {
    /** A handler answers, or leaves that to `next()`; the last one asks in the conversation. */
    'user-questions/request': (
      request: QuestionRequest,
      next: () => Promise<QuestionAnswers>,
    ) => Promise<QuestionAnswers>
  }
}

export interface QuestionRequest {
  agent: Agent | undefined
  /** The model's call that asks. */
  callId: string
  questions: UserQuestion[]
  signal: AbortSignal
}

export class Questions {
  readonly #ctx: Context
  readonly #desk: RequestDesk

  constructor(ctx: Context, desk: RequestDesk) {
    this.#ctx = ctx
    this.#desk = desk
  }

  /** Fails when nobody can be asked, and with the signal's reason when that aborts. */
  async ask(request: QuestionRequest): Promise<QuestionAnswers> {
    const { agent, callId, signal } = request
    const questions = request.questions.map(legibly)
    return this.#ctx.waterfall('user-questions/request', { ...request, questions }, async () => {
      const answer = await this.#desk.ask(agent, signal, { kind: 'question', callId, questions })
      return answer.kind === 'question' ? answer.answers : null
    })
  }
}

function legibly({ text, options, ...rest }: UserQuestion): UserQuestion {
  return {
    ...rest,
    text: legibleProse(text),
    options: options.map(({ label, description }) => ({
      label: legibleProse(label),
      description: description && legibleProse(description),
    })),
  }
}
