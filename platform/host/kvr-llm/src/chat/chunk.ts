/** A piece of an answer, or a whole one, as far as endpoints agree on it. */
export interface ChatChunk {
  choices?: Choice[]
}

export interface Choice {
  delta?: ChatAnswer
  /** The whole answer, where the endpoint doesn't send it piece by piece. */
  message?: ChatAnswer
  finish_reason?: string | null
}

export interface ChatAnswer {
  content?: string | ContentPiece[] | null
  refusal?: string | null
  reasoning_content?: string | null
  reasoning?: string | null
  reasoning_details?: Record<string, unknown>[] | null
  tool_calls?: ToolCallPiece[] | object | null
}

export interface ContentPiece {
  type?: string
  text?: string
  thinking?: string | ContentPiece[]
}

export interface ToolCallPiece {
  index?: number | null
  id?: string | number | null
  type?: string | null
  function?: { name?: string | null; arguments?: unknown } | null
  [field: string]: unknown
}

/** Whether a piece says something, and is no mere beginning. */
export function speaks({ delta, message = delta, finish_reason }: Choice = {}): boolean {
  return Boolean(
    finish_reason ||
      message?.content?.length ||
      message?.reasoning_content ||
      message?.reasoning ||
      Object.keys(message?.tool_calls ?? {}).length,
  )
}
