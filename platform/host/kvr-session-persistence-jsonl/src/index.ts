/*
 * Puts the JSONL storage of sessions into a context as `sessionPersistence`, under the configured
 * `root` or else the `sessions` folder of the home, and closes it when the context is disposed of.
 */
import path from 'node:path'
import { resolveKvrHome } from '@kestrove-ai/kvr-home-paths'
import type { ConfigOf, Context } from '@kestrove-ai/ravlin'
import { defineConfig } from '@kestrove-ai/ravlin'
import { z } from 'zod'
import { JsonlPersistence } from './jsonl-persistence.ts'

export const name = 'session-persistence-jsonl'
export const Config = defineConfig({ root: z.string().optional() })

export function apply(ctx: Context, { root }: ConfigOf<typeof Config>): void {
  const persistence = new JsonlPersistence(root ?? path.join(resolveKvrHome(), 'sessions'), ctx.logger)
  ctx.effect(() => () => persistence.close(), 'session logs')
  ctx.provide('sessionPersistence', persistence)
}
