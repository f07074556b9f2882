/*
 * Starts real bash processes on a start-up file written for each test, and checks what the
 * resolver takes from them or why it keeps the process's environment. The helper returns the
 * answer still pending, so a test can watch the shell's children meanwhile.
 */
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import path from 'node:path'
import { expect, onTestFinished } from 'vitest'
import { posixTest } from '../../tests/posix-test.ts'
import { testFolder } from '../common/test-folder.ts'
import { resolveDesktopShellEnvironment } from './shell-environment.ts'

/** A packaged start by a user whose bash reads this file first. */
function startWith(profile: string, options: Partial<Parameters<typeof resolveDesktopShellEnvironment>[0]> = {}) {
  const home = testFolder({ '.bash_profile': profile })
  const scrubParent = () => ({ PATH: '/usr/bin:/bin' })
  // An empty `LANG` still counts as set by the launch, so the shell's `de` must not replace it.
  const environment = { PATH: '/usr/bin:/bin', LANG: '' }
  const packaged = { environment, home, isPackaged: true, platform: 'linux', shell: '/bin/bash', scrubParent } as const
  return { home, resolved: resolveDesktopShellEnvironment({ timeoutMs: 20_000, ...packaged, ...options }) }
}

posixTest('takes the tools of the login shell, and nothing else of it', async () => {
  // The fake `PATH` is printed before the start marker and is skipped. Records end with a NUL, so
  // the line break inside `NVM_DIR` survives.
  const { home, resolved } = startWith(`
    echo "Welcome"; printf 'PATH=/fake\\0'
    sleep 600 & echo $! > ~/daemon
    export PATH="$HOME/tools:/bin" NVM_DIR="two
lines=ok" LC_TIME=de LANG=de EDITOR=vi KVR_HOME=/else GOPATH_TOKEN=x
    trap 'echo bye' EXIT`)
  const found = await resolved
  // What a start-up file leaves running neither delays the answer nor ends with it.
  process.kill(Number(readFileSync(path.join(home, 'daemon'), 'utf8')), 'SIGKILL')
  expect(found).toEqual({
    source: 'login-shell',
    updates: { PATH: `${home}/tools:/bin`, NVM_DIR: 'two\nlines=ok', LC_TIME: 'de' },
  })
})

// The empty shell is not replaced by the account's own, since only undefined is. `exit 1` ends
// bash before any marker is printed, the endless loop exceeds the size limit, and `/nowhere/bash`
// passes the name check but can not be started.
posixTest.each([
  ['not-packaged', '', { isPackaged: false }],
  ['windows', '', { platform: 'win32' }],
  ['unsupported-platform', '', { platform: 'freebsd' }],
  ['missing-shell', '', { shell: '' }],
  ['unsupported-shell', '', { shell: 'bash' }],
  ['unsupported-shell', '', { shell: '/bin/tcsh' }],
  ['missing-path', 'unset PATH', {}],
  ['capture-failed', 'exit 1', {}],
  ['capture-failed', 'while :; do echo "$PATH$PATH$PATH$PATH$PATH$PATH$PATH$PATH"; done', {}],
  ['capture-failed', '', { shell: '/nowhere/bash' }],
] as const)('keeps the environment: %s, %j, %j', async (fallbackReason, profile, options) => {
  expect(await startWith(profile, options).resolved).toEqual({ source: 'process', updates: {}, fallbackReason })
})

posixTest('a shell that hangs ends with all that it started', async () => {
  const server = createServer().listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  // Listened for before the shell starts, so that the connection can not be missed.
  const connected = once(server, 'connection') as Promise<[Socket]>
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  // The background child holds the connection while `wait` keeps bash inside its start-up file
  // until the 2000 ms run out.
  const { resolved } = startWith(`(exec 3<>/dev/tcp/127.0.0.1/${port}; sleep 600) & wait`, { timeoutMs: 2000 })
  const [connection] = await connected
  // It stays open for as long as any of them runs.
  await once(connection.resume(), 'close')
  expect((await resolved).fallbackReason).toBe('capture-failed')
})
