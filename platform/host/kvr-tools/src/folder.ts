import { stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import { isWithin, locate, placeOf, readablePath as readableFrom } from '@kestrove-ai/kvr-fs'
import type { Allowance } from '@kestrove-ai/kvr-session'
import type {} from '@kestrove-ai/kvr-workspace'
import type { Context } from '@kestrove-ai/ravlin'
import { becomesCommand, installScripts } from './command-files.ts'
import type { Permission, ToolCall } from './tool.ts'

type Caller = Pick<ToolCall, 'agent' | 'signal' | 'allowed'>

/** What a file has now, and what it is to have; it may fail. */
export type Rewrite = (target: string) => Promise<{ before: string; after: string }>

/** The folder in which a call works: the agent's own, else the user's home. */
export async function folderOf(ctx: Context, call: Caller): Promise<string> {
  return (await ownFolder(ctx, call)) ?? homedir()
}

/** The file or folder that a call may read: in the folder of the conversation, or what the user has allowed. */
export async function readablePath(ctx: Context, call: Caller, file = '.'): Promise<string> {
  const { target, permission } = await readingOf(ctx, call, file)
  return allowedTarget(call, target, permission, 'read')
}

export async function permissionToRead(ctx: Context, call: Caller, file = '.'): Promise<Permission | undefined> {
  return (await readingOf(ctx, call, file)).permission
}

/** The same for a file that a call may change. */
export async function writablePath(ctx: Context, call: Caller, file: string, rewrite: Rewrite): Promise<string> {
  const { target, permission } = await changeOf(ctx, call, file, rewrite)
  return allowedTarget(call, target, permission, 'change')
}

export async function permissionToChange(
  ctx: Context,
  call: Caller,
  file: string,
  rewrite: Rewrite,
): Promise<Permission | undefined> {
  return (await changeOf(ctx, call, file, rewrite)).permission
}

/** It was asked before, unless a link on the way or the file has changed since. */
function allowedTarget(call: Caller, target: string, permission: Permission | undefined, what: string): string {
  if (permission && call.allowed !== permission.detail)
    throw new Error(`The user has not allowed to ${what} ${target}.`)
  return target
}

async function readingOf(ctx: Context, call: Caller, file: string) {
  const own = await ownFolder(ctx, call)
  const { target, realFolder } = await readableFrom(own ?? homedir(), file)
  const place = own === undefined ? 'outside' : placeOf(target, realFolder)
  if (place === 'inside') return { target }
  const displayReason = {
    outside: {
      en: `Read outside the conversation's folder: ${target}`,
      zh: `读取会话文件夹以外的内容：${target}`,
    },
    hidden: { en: `Read hidden files of the home folder: ${target}`, zh: `读取个人文件夹中的隐藏文件：${target}` },
  }[place]
  const needs = { kind: 'read', name: target } as const
  return { target, permission: { displayReason, detail: target, needs, covers: await around('read', target) } }
}

async function changeOf(ctx: Context, call: Caller, file: string, rewrite: Rewrite) {
  const own = await ownFolder(ctx, call)
  const { target, realFolder } = await locate(own ?? homedir(), file)
  if (becomesCommand(target) || (await changesInstallation(target, rewrite))) {
    const displayReason = {
      en: `Change a file from which other programs take commands: ${target}`,
      zh: `修改其他程序会从中执行命令的文件：${target}`,
    }
    return { target, permission: { displayReason, detail: target } }
  }
  const place = own === undefined ? 'outside' : placeOf(target, realFolder)
  if (place === 'inside') return { target }
  const displayReason = {
    outside: {
      en: `Change a file outside the conversation's folder: ${target}`,
      zh: `修改会话文件夹以外的文件：${target}`,
    },
    hidden: {
      en: `Change a hidden file of the home folder: ${target}`,
      zh: `修改个人文件夹中的隐藏文件：${target}`,
    },
  }[place]
  return { target, permission: { displayReason, detail: target, covers: await around('change', target) } }
}

/** The home directory is a place to start from, but nobody has given it to a conversation that has no folder. */
async function ownFolder(ctx: Context, { agent, signal }: Caller): Promise<string | undefined> {
  return agent && (await ctx.workingDirectory.ensure(agent, signal))
}

async function changesInstallation(target: string, rewrite: Rewrite): Promise<boolean> {
  if (path.basename(target).toLowerCase() !== 'package.json') return false
  // What fails here fails again when the file is written, and says so then.
  const { before, after } = await rewrite(target).catch(() => ({ before: '', after: '' }))
  return installScripts(before) !== installScripts(after)
}

/** The folder where it lies. All of the user's home is too much to give away with one file of it. */
async function around(kind: 'read' | 'change', target: string): Promise<Allowance | undefined> {
  const isFolder = await stat(target).then(
    (info) => info.isDirectory(),
    () => false,
  )
  const name = [isFolder ? target : path.dirname(target), target].find((place) => !isWithin(place, homedir()))
  return name === undefined ? undefined : { kind, name }
}
