import { readlink, realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import type {} from '@kestrove-ai/kvr-workspace'
import type { Context } from '@kestrove-ai/ravlin'
import type { ToolCall } from './tool.ts'

/** The folder in which a call works: the agent's own, else the user's home. */
export async function folderOf(ctx: Context, { agent, signal }: ToolCall): Promise<string> {
  return (agent && (await ctx.workingDirectory.ensure(agent, signal))) ?? homedir()
}

/**
 * Where a path of a call leads in the end. What begins in the call's folder stays there: neither `..` nor
 * a link of a foreign project takes a tool to files that the path does not name. Reading may begin
 * elsewhere, because users name their files by the whole path; writing may not.
 */
export async function pathOf(ctx: Context, call: ToolCall, use: 'read' | 'write', file = '.'): Promise<string> {
  const folder = await folderOf(ctx, call)
  const real = await realpath(folder)
  const given = file.replace(/^~(?=$|[\\/])/, homedir())
  const named = path.resolve(folder, given)
  const target = await follow(named)
  const elsewhere = use === 'read' && path.isAbsolute(given) && !isWithin(folder, named) && !isWithin(real, named)
  if (!elsewhere && !isWithin(real, target)) throw new Error(`${file} lies outside the working directory ${folder}.`)
  return target
}

export function isWithin(folder: string, target: string): boolean {
  const way = path.relative(folder, target)
  return way !== '..' && !way.startsWith(`..${path.sep}`) && !path.isAbsolute(way)
}

/** Follows every link on the way, also to what does not exist yet. */
async function follow(file: string): Promise<string> {
  try {
    return await realpath(file)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    const parent = await follow(path.dirname(file))
    const link = await readlink(path.join(parent, path.basename(file))).catch(() => undefined)
    return link === undefined ? path.join(parent, path.basename(file)) : follow(path.resolve(parent, link))
  }
}
