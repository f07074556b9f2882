/*
 * Checks both halves of Git's setup. The first test runs the machine's real Git against a provider
 * made up here, so the script, the helper and the web route all take part. The second gives
 * `installedGit` a made-up file system, and so runs on every platform.
 */
import { execFile } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { LocalSubprocessRuntime } from '@kestrove-ai/kvr-subprocess-local'
import { WebServer } from '@kestrove-ai/kvr-webserver'
import { Context } from '@kestrove-ai/ravlin'
import { expect, onTestFinished, test } from 'vitest'
import { installedGit, offerGit } from './git.ts'

test('Git gets the credentials of the signed-in user from the provider, and none for a foreign host', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'site-git-'))
  const ctx = new Context()
  onTestFinished(async () => {
    await ctx.fiber.dispose()
    rmSync(folder, { recursive: true, force: true })
  })
  await ctx.plugin(LocalSubprocessRuntime)
  await ctx.plugin(WebServer)
  // Knows one host alone. The password holds "=" and a blank, which must survive both the line
  // format and the script.
  const gitCredential = async ({ protocol, host }: { protocol: string; host: string }) =>
    protocol === 'https' && host === 'code.example' ? { username: 'mei', password: 'a=b c' } : undefined
  ctx.provide('velquarinProvider', { gitCredential } as never)
  // A folder's name may hold what a shell would read.
  await offerGit(ctx, path.join(folder, "it's $HOME"))
  const { gitExecutable, pathDirs } = ctx.get('desktopGitBootstrap')!
  const fill = (host: string) =>
    new Promise<string>((resolve) => {
      // The empty value clears the helpers that the machine's own configuration names, so that
      // only `manager` is asked.
      const args = ['-c', 'credential.helper=', '-c', 'credential.helper=manager', 'credential', 'fill']
      // The folder of the script comes first, since Git looks for `git-credential-manager` along
      // this path. Without a prompt, Git fails at once where no credential is found.
      const env = { PATH: [...pathDirs, process.env.PATH].join(':'), GIT_TERMINAL_PROMPT: '0' }
      const git = execFile(gitExecutable, args, { env }, (error, stdout, stderr) => resolve(error ? stderr : stdout))
      git.stdin!.end(`protocol=https\nhost=${host}\n\n`)
    })

  expect(await fill('code.example')).toContain('username=mei\npassword=a=b c\n')
  expect(await fill('foreign.example')).toContain('terminal prompts disabled')
})

test('an installed Git for Windows is started without what would put its own credential manager first', () => {
  const installed = 'C:\\Program Files\\Git'
  const found = `${installed}\\cmd\\git.exe`
  // Every file below the installation counts as present, so the program in `mingw64` is preferred
  // to the one found.
  expect(installedGit(found, 'win32', (file) => file.startsWith(installed))).toEqual({
    gitExecutable: `${installed}\\mingw64\\bin\\git.exe`,
    pathDirs: [`${installed}\\mingw64\\bin`, `${installed}\\usr\\bin`],
  })
  // Without that program, what was found stays, on Windows too.
  for (const platform of ['win32', 'linux'] as const)
    expect(installedGit(found, platform, () => false)).toEqual({ gitExecutable: found, pathDirs: [] })
})
