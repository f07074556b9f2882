import { copyFile, mkdir, rm, stat, symlink, writeFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import path from 'node:path'
import { resolveKvrHome } from '@kestrove-ai/kvr-home-paths'
import type {} from '@kestrove-ai/kvr-subprocess'
import type { Context } from '@kestrove-ai/ravlin'
import { moveOver } from 'durable-files'
import { lendFolderDialog } from './folder-dialog.ts'
import { offerGit } from './git.ts'

export const name = 'site-runtime'

export const inject = ['subprocess', 'webServer']

/**
 * Sites need Git, Node, npm and a dialog for folders, which come with a release alone, and with none on Linux. A
 * development start gets them from the machine and from this package. Only such a start has `desktopNpmSetup`: a release
 * is never changed by this.
 */
export function apply(ctx: Context): void {
  if (!ctx.get('desktopNpmSetup')) return
  // Elsewhere the desktop has a dialog for folders.
  const runtime = process.platform === 'linux' ? ctx.get('desktopRuntime') : undefined
  if (runtime) ctx.effect(() => lendFolderDialog(runtime), 'site-runtime: folder dialog')
  // On its own: the start waits for every plugin, and its window needs none of this.
  ctx.inject(['desktopNpmSetup'], offerPrograms)
}

async function offerPrograms(ctx: Context): Promise<void> {
  const folder = path.join(resolveKvrHome(), 'site-tools')
  const offers = [
    !ctx.get('desktopNpm') &&
      nodeFolder(path.join(folder, 'node'))
        .then((nodeExecutable) => ctx.desktopNpmSetup({ nodeExecutable, npmCli }))
        .then((npm) => ctx.provide('desktopNpm', npm)),
    !ctx.get('desktopGitBootstrap') && offerGit(ctx, path.join(folder, 'git')),
  ]
  for (const { reason } of (await Promise.allSettled(offers)).filter((offer) => offer.status === 'rejected'))
    ctx.logger.warn('sites lack a part of their runtime:', reason)
}

const npmCli = path.join(path.dirname(createRequire(import.meta.url).resolve('npm/package.json')), 'bin', 'npm-cli.js')

/** A folder for the search path of sites, with nothing in it but the Node that runs this, and what a release says of its own. */
async function nodeFolder(folder: string): Promise<string> {
  const { platform, arch, versions, execPath } = process
  const executable = path.join(folder, platform === 'win32' ? 'node.exe' : 'node')
  await mkdir(folder, { recursive: true })
  process.env.KVR_APPLICATION_PROGRAMS = [process.env.KVR_APPLICATION_PROGRAMS, folder].join(path.delimiter)
  if (platform === 'win32') await copyProgram(execPath, executable)
  else {
    await rm(executable, { force: true })
    await symlink(execPath, executable)
  }
  await writeFile(path.join(folder, 'version.json'), JSON.stringify({ version: versions.node, platform, arch }))
  return executable
}

/** Only administrators link files on Windows. A copy that is there may be running, and then can't be replaced. */
async function copyProgram(from: string, to: string): Promise<void> {
  const [wanted, found] = await Promise.all([stat(from), stat(to).catch(() => undefined)])
  if (found?.size === wanted.size) return
  // Windows gives a copy its whole size before its content, and this process may die in between.
  await copyFile(from, `${to}.new`)
  await moveOver(`${to}.new`, to)
}
