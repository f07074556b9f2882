import { symlinkSync } from 'node:fs'
import path from 'node:path'
import { ARCHIVE_SEGMENT } from 'desktop-webview/constants'
import { expect, test } from 'vitest'
import { type Desktop, machine } from './desktop.ts'

const siteCommands = (desktop: Desktop) =>
  desktop.run(async ({ ctx }) => {
    const npm = ctx.get('desktopNpm')
    const git = ctx.get('desktopGitBootstrap')
    if (!npm || !git) return { npm, git }
    const request = { cwd: process.cwd(), timeoutMs: 60_000, signal: new AbortController().signal }
    const version = async (command: 'node' | 'npm') => {
      const { stdout } = await npm.run(command, ctx.subprocess, { ...request, args: ['--version'] })
      return stdout.trim()
    }
    return { node: await version('node'), npm: await version('npm'), git: git.gitExecutable }
  })

test.runIf(process.platform === 'linux')('only a development start brings along what sites need', async () => {
  const { start, home, hostHome } = machine()
  const development = await start()
  await development.healthy()
  expect(await siteCommands(development)).toEqual({
    node: process.version,
    npm: '11.17.0',
    git: expect.stringMatching(/\/git$/),
  })

  symlinkSync(path.resolve('.'), path.join(home, ARCHIVE_SEGMENT))
  const release = await start({ KVR_HOME: hostHome }, path.join(home, ARCHIVE_SEGMENT, 'lib', 'main.js'))
  await release.healthy()
  expect(await siteCommands(release)).toEqual({})
})
