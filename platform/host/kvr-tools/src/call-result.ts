import type {} from '@kestrove-ai/kvr-attachments'
import type { ContentPart, ToolCard, ToolResult } from '@kestrove-ai/kvr-session'
import type { Context } from '@kestrove-ai/ravlin'
import type { Tool, ToolPart } from './tool.ts'
import type { CompletedCall, ToolOutcome, ToolRequest } from './tools-service.ts'

/** What one result can have of a conversation; tools with much to say answer in pieces. */
const MAX_CHARACTERS = 200_000

/** What the conversation's log gets of a call: bounded texts, and images by name. */
export async function resultOf(
  ctx: Context,
  { tool, request, outcome }: { tool?: Tool; request: ToolRequest; outcome: ToolOutcome },
): Promise<CompletedCall> {
  const { callId, name, input } = request
  const { content: parts, value, failed, contexts = [], concludesTurn = false } = outcome
  const content: ContentPart[] = []
  let room = MAX_CHARACTERS
  for (const part of parts) {
    if (part.type === 'image') {
      content.push('data' in part ? await keepImage(ctx, part) : part)
      continue
    }
    const text = part.text.length > room ? `${part.text.slice(0, room)}\n[The rest is left out.]` : part.text
    room -= Math.min(room, part.text.length)
    content.push({ type: 'text', text })
  }
  const result: ToolResult = { callId, name, content, value, failed }
  const card = cardOf(ctx, () => tool?.presentResult?.(input as never, result))
  return { result: card ? { ...result, card } : result, contexts, concludesTurn }
}

/** A card is only a way to show something: without it the call goes on. */
export function cardOf(ctx: Context, present: () => ToolCard | undefined): ToolCard | undefined {
  try {
    return present()
  } catch (error) {
    ctx.logger.warn('a tool could not present its call:', error)
    return undefined
  }
}

async function keepImage(ctx: Context, image: Extract<ToolPart, { data: Uint8Array }>): Promise<ContentPart> {
  try {
    const attachments = ctx.get('attachments')
    if (!attachments) throw new Error('This host keeps no images.')
    return { type: 'image', attachment: await attachments.saveImage(image) }
  } catch (error) {
    return { type: 'text', text: `[An image is missing here: ${(error as Error).message}]` }
  }
}
