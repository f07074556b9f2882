import { homedir } from 'node:os'
import { isWithin, locate, readablePath as readableFrom } from '@kestrove-ai/kvr-fs'
import type {} from '@kestrove-ai/kvr-workspace'
import type { Context } from '@kestrove-ai/ravlin'
import type { Permission, ToolCall } from './tool.ts'

type Caller = Pick<ToolCall, 'agent' | 'signal' | 'allowed'>

/** The folder in which a call works: the agent's own, else the user's home. */
export async function folderOf(ctx: Context, { agent, signal }: Caller): Promise<string> {
  return (agent && (await ctx.workingDirectory.ensure(agent, signal))) ?? homedir()
}

/** The file or folder that a call may read. */
export async function readablePath(ctx: Context, call: Caller, file = '.'): Promise<string> {
  return (await readableFrom(await folderOf(ctx, call), file)).target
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
  const { target, realFolder } = await locate(own ?? homedir(), file)
  const permission: Permission | undefined =
    own !== undefined && isWithin(realFolder, target)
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
