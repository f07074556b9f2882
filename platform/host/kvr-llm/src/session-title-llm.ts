import type { Sentence } from '@kestrove-ai/kvr-api-remotes'
import type { ModelChoice } from '@kestrove-ai/kvr-session'
import type { Context } from '@kestrove-ai/ravlin'
import { z } from 'zod'
import { Answer } from './answer.ts'
import { AnswerError } from './answer-error.ts'
import type { LlmModel } from './llm.ts'
import { createUserMessage } from './user-message.ts'

/** The configuration fields of a plugin that lets a model name sessions. */
export const sessionTitleLlmFields = {
  /** Bounds the input, in UTF-8. */
  maxInputBytes: z
    .int()
    .min(1)
    .default(16 * 1024),
  /** Models that think first need more than the title. */
  maxOutputTokens: z.int().min(1).default(2048),
  timeoutMs: z.int().min(1).default(30_000),
  /** Without both, the model of new conversations. */
  provider: z.string().min(1).optional(),
  model: z.string().min(1).optional(),
}

const Fields = z.object(sessionTitleLlmFields)

export type SessionTitleLlmConfig = z.output<typeof Fields>

export function resolveSessionTitleLlmConfig(fields: z.input<typeof Fields>): SessionTitleLlmConfig {
  return Fields.parse(fields)
}

export interface SessionTitleLlmTask {
  system: string
  input: string
  /** The messages that the input was made of. */
  messageSeqs: readonly number[]
  selectReasoningEffort?(model: LlmModel): string | undefined
}

/** One answer for a session's title, in time and without tools. `provider` names who asks. */
export async function executeSessionTitleLlm(
  { llm, agentDefaultModel, logger }: Context,
  config: SessionTitleLlmConfig,
  { signal }: { signal: AbortSignal },
  provider: string,
  { system, input, messageSeqs, selectReasoningEffort }: SessionTitleLlmTask,
): Promise<{ finish: { kind: Answer['finish'] }; blocks: ReturnType<Answer['content']>; model: ModelChoice }> {
  const model =
    config.provider && config.model ? { provider: config.provider, model: config.model } : agentDefaultModel.require()
  const known = await llm.resolveModel(model)
  // Nobody hears of it later.
  signal.throwIfAborted()
  // Signals that are made of others are kept for good once somebody has listened to them.
  const stop = new AbortController()
  const follow = () => stop.abort(signal.reason)
  const limit = setTimeout(() => stop.abort(), config.timeoutMs)
  logger.debug(`${provider} asks ${model.model} for a title of the messages ${messageSeqs.join(', ')}`)
  // The end of a long message says little more of what it is about.
  const beginning = new TextDecoder().decode(Buffer.from(input).subarray(0, config.maxInputBytes), { stream: true })
  const answer = new Answer()
  const chunks = llm.stream({
    model,
    system,
    messages: [createUserMessage({ content: [{ type: 'text', text: beginning }], source: { kind: provider } })],
    tools: [],
    signal: stop.signal,
    purpose: 'session-title',
    maxOutputTokens: config.maxOutputTokens,
    reasoningEffort: known && selectReasoningEffort?.(known),
  })
  signal.addEventListener('abort', follow)
  try {
    for await (const chunk of chunks) answer.take(chunk)
  } catch (error) {
    signal.throwIfAborted()
    // Only the log says so.
    const tooLong = `${model.model} took too long to name the session.`
    throw stop.signal.aborted ? new AnswerError(tooLong as Sentence) : error
  } finally {
    clearTimeout(limit)
    signal.removeEventListener('abort', follow)
  }
  return { finish: { kind: answer.finish }, blocks: answer.content(), model }
}
