import { homedir } from 'node:os'
import path from 'node:path'
import type {} from '@kestrove-ai/kvr-workspace'
import type { Context } from '@kestrove-ai/ravlin'
import type { ToolCall } from './tools.ts'

/** The folder in which a call works: the agent's own, else the user's home. */
export async function folderOf(ctx: Context, { agent, signal }: ToolCall): Promise<string> {
  return (agent && (await ctx.workingDirectory.ensure(agent, signal))) ?? homedir()
}

export async function resolvePath(ctx: Context, call: ToolCall, file = '.'): Promise<string> {
  return path.resolve(await folderOf(ctx, call), file)
}
