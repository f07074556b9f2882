import { readlink, realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import type {} from '@kestrove-ai/kvr-workspace'
import type { Context } from '@kestrove-ai/ravlin'
import type { Permission, ToolCall } from './tool.ts'

type Caller = Pick<ToolCall, 'agent' | 'signal' | 'allowed'>

/** The folder in which a call works: the agent's own, else the user's home. */
export async function folderOf(ctx: Context, { agent, signal }: Caller): Promise<string> {
  return (agent && (await ctx.workingDirectory.ensure(agent, signal))) ?? homedir()
}

/**
 * The file or folder that a call may read. What begins in the call's folder stays there: neither `..` nor
 * a link of a foreign project takes a tool to files that the path does not name. It may begin elsewhere,
 * because users name their files by the whole path.
 */
export async function readablePath(ctx: Context, call: Caller, file = '.'): Promise<string> {
  const folder = await folderOf(ctx, call)
  const { named, target, real } = await locate(folder, file)
  const elsewhere = path.isAbsolute(expandHome(file)) && !isWithin(folder, named) && !isWithin(real, named)
  if (!elsewhere && !isWithin(real, target)) throw new Error(`${file} lies outside the working directory ${folder}.`)
  return target
}

/** The file that a call may change: in the folder of the conversation, or the one that the user has allowed. */
export async function writablePath(ctx: Context, call: Caller, file: string): Promise<string> {
  const { target, permission } = await changeOf(ctx, call, file)
  // It was asked before, unless a link on the way has changed since.
  if (permission && call.allowed !== permission.detail) throw new Error(`The user has not allowed to change ${target}.`)
  return target
}

export async function permissionToChange(ctx: Context, call: Caller, file: string): Promise<Permission | undefined> {
  return (await changeOf(ctx, call, file)).permission
}

async function changeOf(ctx: Context, call: Caller, file: string) {
  // The home directory is a place to start from, but nobody has given it to a conversation that has no folder.
  const own = call.agent && (await ctx.workingDirectory.ensure(call.agent, call.signal))
  const { target, real } = await locate(own ?? homedir(), file)
  const permission: Permission | undefined =
    own !== undefined && isWithin(real, target)
      ? undefined
      : {
          displayReason: {
            en: `Change a file outside the conversation's folder: ${target}`,
            zh: `修改会话文件夹以外的文件：${target}`,
          },
          detail: target,
        }
  return { target, permission }
}

/** Where a path is said to lead, where it leads in the end, and where the folder does. */
async function locate(folder: string, file: string) {
  const named = path.resolve(folder, expandHome(file))
  return { named, target: await follow(named), real: await realpath(folder) }
}

function expandHome(file: string): string {
  return file.replace(/^~(?=$|[\\/])/, homedir())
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
