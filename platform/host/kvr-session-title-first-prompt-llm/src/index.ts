import type { SessionTitleLlmConfig } from '@kestrove-ai/kvr-llm'
import { executeSessionTitleLlm, sessionTitleLlmFields } from '@kestrove-ai/kvr-llm'
import type {} from '@kestrove-ai/kvr-session'
import type { Context } from '@kestrove-ai/ravlin'
import { defineConfig } from '@kestrove-ai/ravlin'
import { z } from 'zod'

export const name = 'session-title-first-prompt-llm'
export const inject = ['sessionTitle', 'llm', 'agentDefaultModel']
export const Config = defineConfig({
  targetWords: z.int().min(1).default(6),
  targetCjkCharacters: z.int().min(1).default(12),
  ...sessionTitleLlmFields,
})

interface TitleConfig extends SessionTitleLlmConfig {
  targetWords: number
  targetCjkCharacters: number
}

/** A model names each session after its first message. */
export function apply(ctx: Context, { targetWords, targetCjkCharacters, ...config }: TitleConfig): void {
  const system = `Name the conversation that begins with the user's message: one line of about ${targetWords} words, or ${targetCjkCharacters} characters of Chinese, Japanese or Korean, in the language of the message. Answer with the name alone.`
  const release = ctx.sessionTitle.register({
    id: name,
    automatic: 'first-prompt',
    async generate(request) {
      const input = request.messages.map(({ text }) => text).join('\n')
      const messageSeqs = request.messages.map(({ seq }) => seq)
      const task = { system, input, messageSeqs, selectReasoningEffort: lowestEffort }
      const { blocks, model } = await executeSessionTitleLlm(ctx, config, request, name, task)
      const text = blocks.map((block) => (block.type === 'text' ? block.text : '')).join(' ')
      return { title: text.trim().split('\n')[0]!, messageSeqs, model }
    },
  })
  ctx.effect(() => release, 'session titles')
}

const lowestEffort = ({ reasoningEfforts: [first] }: { reasoningEfforts: string[] }) => first
