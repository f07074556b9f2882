import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import path from 'node:path'
import { text } from 'node:stream/consumers'
import type { RouteHandler } from '@kestrove-ai/kvr-webserver'
import type { Context } from '@kestrove-ai/ravlin'
import type { GitCredentialQuestion, GitCredentialSource } from 'kvr-plugin-velquarin-provider'

const helper = createRequire(import.meta.url).resolve('kvr-plugin-site-runtime/credential-helper')

const PATH = '/site-runtime/git-credential'

/** Offers the machine's Git, with a credential manager that asks the provider. */
export async function offerGit(ctx: Context, folder: string): Promise<void> {
  const { gitExecutable, pathDirs } = installedGit(await ctx.subprocess.resolveExecutable('git'))
  const key = randomBytes(32).toString('hex')
  answerGit(ctx, key, async (question) => ctx.get('velquarinProvider')?.gitCredential(question))
  await mkdir(folder, { recursive: true, mode: 0o700 })
  // Git finds its credential manager by this name. The key may stand in no argument: everybody sees those.
  const script = [
    '#!/bin/sh',
    `export GIT_CREDENTIAL_ADDRESS='${ctx.webServer.origin}${PATH}' GIT_CREDENTIAL_KEY=${key}`,
    'export NODE_OPTIONS= NODE_USE_ENV_PROXY=',
    `exec ${quoted(process.execPath)} ${quoted(helper)} "$@"\n`,
  ]
  await writeFile(path.join(folder, 'git-credential-manager'), script.join('\n'), { mode: 0o700 })
  ctx.provide('desktopGitBootstrap', { gitExecutable, pathDirs: [folder, ...pathDirs] })
}

/**
 * On Windows the search path leads to a program that puts the folder of Git's own credential manager first, and then
 * starts Git itself. Started directly, Git needs that folder and the one of its shell.
 */
export function installedGit(
  found: string,
  platform = process.platform,
  exists: (file: string) => boolean = existsSync,
): { gitExecutable: string; pathDirs: string[] } {
  const root = path.win32.dirname(path.win32.dirname(found))
  const programs = path.win32.join(root, 'mingw64', 'bin')
  const gitExecutable = path.win32.join(programs, 'git.exe')
  if (platform !== 'win32' || !exists(gitExecutable)) return { gitExecutable: found, pathDirs: [] }
  return { gitExecutable, pathDirs: [programs, path.win32.join(root, 'usr', 'bin')] }
}

/** On the host's web server, for whoever has the key. */
function answerGit(ctx: Context, key: string, find: GitCredentialSource['gitCredential']): void {
  const handler: RouteHandler = async (request, response) => {
    if (request.headers.authorization !== key) return void response.writeHead(403).end()
    const lines = (await text(request)).matchAll(/^(\w+)=(.*)$/gm)
    const question: Record<string, string> = Object.fromEntries(lines.map(([, name, value]) => [name, value]))
    const found = await find(question as unknown as GitCredentialQuestion).catch((cause) => {
      ctx.logger.warn('no credential for Git:', cause)
    })
    response.end(found && `username=${found.username}\npassword=${found.password}\n`)
  }
  ctx.effect(() => ctx.webServer.register({ kind: 'exact', path: PATH, handler }), 'site-runtime: credentials for Git')
}

function quoted(file: string): string {
  return `'${file.replaceAll("'", String.raw`'\''`)}'`
}
