/*
 * Checks which PowerShell is chosen and how a command gets from there into the sandbox. The path
 * lookup and the rewriting of arguments are tested as plain functions with made-up Windows values,
 * so they run on any platform. The last two tests start real processes: a shell script in place of
 * PowerShell, and the trampoline with a small runner of the test's own.
 */
import { spawnSync } from 'node:child_process'
import { chmodSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { LocalSubprocessRuntime } from '@kestrove-ai/kvr-subprocess-local'
import { Context } from '@kestrove-ai/ravlin'
import { PLAIN_SCRIPT_SWITCH } from 'desktop-webview/constants'
import { expect, onTestFinished, test } from 'vitest'
import { posixTest } from '../../tests/posix-test.ts'
import { packageFile } from '../common/package-paths.ts'
import { testFolder } from '../common/test-folder.ts'
import {
  adaptWindowsAclExecution,
  DesktopWindowsPwshSandbox,
  desktopWindowsPwshConfig,
  desktopWindowsPwshPath,
} from './windows-pwsh-sandbox.ts'

const SPEC = {
  cwd: '/',
  stdio: { stdin: 'ignore', stdout: { maxBytes: 99 }, stderr: { maxBytes: 99 } },
  graceMs: 1,
} as const

test('PowerShell is the one that the user has named, else one that the system keeps', () => {
  const own = 'D:\\Programs\\PowerShell\\7\\pwsh.exe'
  const usual = 'C:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe'
  const find = (...existing: string[]) =>
    desktopWindowsPwshPath({ ProgramFiles: 'D:\\Programs' }, 'win32', (file) => existing.includes(file))
  // With both files there, PowerShell 7 wins over the one in the system folder. With neither there
  // is no path, not a guess.
  expect([find(own, usual), find(usual), find()]).toEqual([own, usual, undefined])
  expect(desktopWindowsPwshPath({}, 'linux', () => true)).toBeUndefined()

  // The setting is read at each `get`, so a path named later replaces the found one without a new
  // config. Once the user has named one, the config comes back as the same object.
  let chosen = ''
  const config = { pwshPath: { get: () => chosen } }
  const { pwshPath } = desktopWindowsPwshConfig(config, {}, 'win32', (file) => file === usual)
  expect(pwshPath.get()).toBe(usual)
  chosen = 'mine.exe'
  expect(pwshPath.get()).toBe('mine.exe')
  expect(desktopWindowsPwshConfig(config, {}, 'win32', () => true)).toBe(config)
})

test("only the start of the host's sandbox takes the way round", () => {
  const identities = { platform: 'win32', appExecutable: 'app.exe', runner: 'runner.js', trampoline: 'way.js' } as const
  // Windows ignores case in variable names, so the switch in lower case must be replaced. Beside
  // the new one, its `0` could contradict the `1`.
  const spec = { ...SPEC, env: { [PLAIN_SCRIPT_SWITCH.toLowerCase()]: '0', A: '1' } }
  // The runner's path stays in the arguments behind the trampoline, which compares it with the
  // runner that it resolves itself.
  expect(adaptWindowsAclExecution(spec, ['app.exe', 'runner.js', 'a'], identities)).toEqual({
    spec: { ...spec, env: { [PLAIN_SCRIPT_SWITCH]: '1', A: '1' } },
    argv: ['app.exe', 'way.js', 'runner.js', 'a'],
  })
  // Each row breaks one condition, and then both the spec and the arguments must come back
  // unchanged.
  for (const [argv, change] of [
    [['app.exe', 'other.js'], {}],
    [['node.exe', 'runner.js'], {}],
    [['app.exe', 'runner.js'], { platform: 'linux' }],
    [['app.exe', 'runner.js'], { appExecutable: undefined }],
    [['app.exe'], { runner: undefined }],
  ] as const) {
    expect(adaptWindowsAclExecution(spec, argv, { ...identities, ...change })).toEqual({ spec, argv })
  }
})

posixTest('a command runs in PowerShell, and in the sandbox that there is', async () => {
  // Without its first statement, Chinese output would be garbage on Windows.
  const script = `#!/bin/sh\ncase "$5" in *"[Console]::OutputEncoding = "*) echo "$4 \${5##*; }";; esac`
  const pwsh = path.join(testFolder({ pwsh: script }), 'pwsh')
  chmodSync(pwsh, 0o755)
  const root = new Context()
  onTestFinished(() => root.fiber.dispose())
  await root.plugin(LocalSubprocessRuntime)
  await root.plugin(DesktopWindowsPwshSandbox, { pwshPath: pwsh } as never)
  const run = async () => {
    const handle = await root.pwsh.start('Get-Date', SPEC)
    await handle.done
    return handle.collected.stdout?.readFrom(0).text
  }
  expect(await run()).toBe('-Command Get-Date\n')
  // The sandbox arrives after the first run, so the same executor has to notice it at its next
  // start. In the `sh -c` call the extra `sh` becomes `$0`, which keeps `$@` equal to the original
  // command.
  root.provide('commandSandbox', {
    confine: async (argv) => ['/bin/sh', '-c', 'echo confined; exec "$@"', 'sh', ...argv],
  })
  expect(await run()).toBe('confined\n-Command Get-Date\n')
})

test("the way round leads to the host's own runner alone, without plain-script mode", () => {
  // JSON writes an undefined array element as null, so null in the output shows that the switch
  // was gone before the runner loaded.
  const folder = testFolder({
    'runner.mjs': `console.log(JSON.stringify([process.argv.slice(1), process.env.${PLAIN_SCRIPT_SWITCH}]))`,
  })
  const runner = path.join(folder, 'runner.mjs')
  // Points the package's runner at the test's file. It is passed through `--import` because the
  // hook must be in place before the trampoline resolves that name.
  const hooks = `import { registerHooks } from 'node:module'
    registerHooks({ resolve: (name, context, next) => name.endsWith('windows-acl/runner')
      ? { url: ${JSON.stringify(pathToFileURL(runner).href)}, shortCircuit: true } : next(name, context) })`
  const run = (requested: string) => {
    const start = ['--import', `data:text/javascript,${encodeURIComponent(hooks)}`]
    // The argument with a space shows that it reaches the runner in one piece.
    const args = [...start, packageFile('src/system/windows-acl.program.ts'), requested, 'a b']
    const env = { ...process.env, [PLAIN_SCRIPT_SWITCH]: '1' }
    const { status, stdout, stderr } = spawnSync(process.execPath, args, { env, encoding: 'utf8' })
    return [status, stdout || stderr]
  }
  expect(run(runner)).toEqual([0, `${JSON.stringify([[runner, 'a b'], null])}\n`])
  // A runner other than the resolved one ends with status 127 and a message, and the runner's own
  // output is missing.
  expect(run('/other.js')).toEqual([
    127,
    'windows-acl-run: desktop trampoline: desktop trampoline received an unexpected ACL runner\n',
  ])
})
