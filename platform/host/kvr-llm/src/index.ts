import type {} from '@kestrove-ai/kvr-credentials'
import type {} from '@kestrove-ai/kvr-launch-environment'
import type { ConfigOf, Context } from '@kestrove-ai/ravlin'
import { defineConfig, live } from '@kestrove-ai/ravlin'
import { z } from 'zod'
import { Endpoints } from './endpoints.ts'
import { EndpointLlm } from './llm.ts'
import { offerModels } from './models-remote.ts'

export { Answer } from './answer.ts'
export type { AgentDefaultModel, Llm, LlmChunk, LlmMessage, LlmProvider, LlmRequest, LlmTool } from './llm.ts'
export { createUserMessage } from './user-message.ts'

export const name = 'llm'
export const inject = ['credentials']
export const Config = defineConfig({
  providers: live(
    z
      .array(
        z.object({
          id: z.string().min(1),
          name: z.string().min(1),
          baseUrl: z.url({ protocol: /^https?$/ }),
          models: z.array(z.object({ id: z.string().min(1), name: z.string().optional() })).default([]),
          keyReference: z.string().optional(),
        }),
      )
      .default([]),
  ),
  current: live(z.object({ provider: z.string(), model: z.string() }).nullish()),
})

export function apply(ctx: Context, config: ConfigOf<typeof Config>): void {
  const launch = ctx.get('launchEnvironment')
  const endpoints = new Endpoints(config, (name) => (launch ? launch.get(name)?.value : process.env[name])?.trim())
  ctx.provide('llm', new EndpointLlm(ctx, endpoints))
  ctx.provide('agentDefaultModel', endpoints)
  ctx.inject(['remotes', 'settings'], (scope) => offerModels(scope, endpoints))
}
