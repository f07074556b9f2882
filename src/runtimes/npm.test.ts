/*
 * Runs the npm runtime for site commands against a folder that looks like the shipped one, with
 * the real Node behind a link and a short script as npm. The tests that need real processes use
 * the local subprocess service; those about process trees that refuse to end use a fake whose
 * answers are set in advance. Windows is covered by looking at the environment and the shim texts
 * that are built for it, without starting a Windows shell.
 */
import { symlinkSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { SubprocessExit, SubprocessHandle, SubprocessService } from '@kestrove-ai/kvr-subprocess'
import { LocalSubprocessRuntime } from '@kestrove-ai/kvr-subprocess-local'
import { Context } from '@kestrove-ai/ravlin'
import { PLAIN_SCRIPT_SWITCH } from 'desktop-webview/constants'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { posixTest } from '../../tests/posix-test.ts'
import { packageFile } from '../common/package-paths.ts'
import { testFolder, writeFiles } from '../common/test-folder.ts'
import {
  DesktopNpmRuntime,
  type DesktopNpmRuntimeOptions,
  prepareDesktopNpmRuntime,
  WINDOWS_NODE_ARGV_TRAMPOLINE,
} from './npm.ts'
import { npmShims } from './npm-shims.ts'

afterEach(() => vi.unstubAllEnvs())

/**
 * The runtime accepts exactly this npm version; a case below changes only the last digit and is
 * refused.
 */
const NPM = { version: '11.17.0' }
/**
 * The platform must agree with the one in the options below, and the architecture is that of the
 * Node that runs the tests.
 */
const NODE = { version: '24.21.0', platform: 'linux', arch: process.arch }

/** The shipped runtime, with this Node and a small script in the place of npm. */
function shipped(npmScript = '', files: Record<string, unknown> = {}) {
  // The apostrophe in the folder name makes the shim's quoting matter in each test that starts npm
  // by name. Files given by a test come last and so replace the defaults.
  const folder = testFolder({ "it's/version.json": NODE, 'site-npm/package.json': NPM, ...files })
  writeFiles(folder, { 'site-npm/bin/npm-cli.js': npmScript })
  symlinkSync(process.execPath, path.join(folder, "it's/node"))
  return {
    folder,
    options: {
      platform: 'linux',
      nodeExecutable: path.join(folder, "it's/node"),
      npmCli: path.join(folder, 'site-npm/bin/npm-cli.js'),
      preloadPath: packageFile('src/sites/runtime/node-preload.program.ts'),
      stateDir: path.join(folder, 'state'),
      homeDir: path.join(folder, 'home'),
    } satisfies DesktopNpmRuntimeOptions,
  }
}

async function realSubprocess(): Promise<SubprocessService> {
  const root = new Context()
  // Disposes of the context when the test ends, whether it passed or failed.
  onTestFinished(() => root.fiber.dispose())
  await root.plugin(LocalSubprocessRuntime)
  return root.subprocess
}

/**
 * The signal is never aborted, so a run with this request ends by itself unless a test puts in a
 * signal or deadline of its own.
 */
const request = { cwd: '/', args: ['run'], timeoutMs: 60_000, signal: new AbortController().signal }

posixTest('site commands find the shipped Node and npm first, and nothing of the application', async () => {
  // Prints its arguments, its directory and six variables as one JSON line, in the order that the
  // expectation below follows.
  const { options, folder } = shipped(`
    const names = ['NODE', 'NODE_OPTIONS', 'npm_config_target', 'npm_config_cache', 'VELQUARIN_HOME', '${PLAIN_SCRIPT_SWITCH}']
    console.log(JSON.stringify([process.argv.slice(2), process.cwd(), ...names.map((name) => process.env[name])]))`)
  // Both are set in the parent to show that they do not get through to the site command.
  vi.stubEnv(PLAIN_SCRIPT_SWITCH, '1')
  vi.stubEnv('npm_config_target', '1.2.3')
  const runtime = await prepareDesktopNpmRuntime(options)
  const subprocess = await realSubprocess()
  const output: string[] = []
  // Starts npm by its bare name, so the search path has to lead to the shim, and the shim must
  // keep the apostrophe and the blank in the arguments.
  const script = `require('node:child_process').spawnSync('npm', ["it's", 'a b'], { stdio: 'inherit' })`
  const { stdout, stderr } = await runtime.run('node', subprocess, {
    ...request,
    cwd: folder,
    args: ['-e', script],
    onOutput: (text) => output.push(text),
  })
  // JSON writes an undefined array entry as null, so the two nulls are the variables that were
  // taken away.
  expect(JSON.parse(stdout)).toEqual([
    ["it's", 'a b'],
    folder,
    options.nodeExecutable,
    `--import="${pathToFileURL(options.preloadPath)}"`,
    null,
    path.join(folder, 'state/cache'),
    options.homeDir,
    null,
  ])
  // The pieces that the receiver got add up to exactly the output returned at the end.
  expect([stderr, output.join('')]).toEqual(['', stdout])
})

test.each([
  ['an npm of another version', { 'site-npm/package.json': { version: '11.17.1' } }, 'npm version differs'],
  [
    'a Node of another architecture',
    { "it's/version.json": { ...NODE, arch: 'other' } },
    'Node version or architecture',
  ],
  [
    'a Node of another platform',
    { "it's/version.json": { ...NODE, platform: 'darwin' } },
    'Node version or architecture',
  ],
])('%s is not used', async (_name, files, message) => {
  await expect(prepareDesktopNpmRuntime(shipped('', files).options)).rejects.toThrow(message)
})

posixTest('missing files, relative paths and unbounded runs are refused before anything starts', async () => {
  const { options, folder } = shipped()
  // This path exists but is a directory, which counts as missing.
  const npmCli = path.join(folder, 'site-npm')
  await expect(prepareDesktopNpmRuntime({ ...options, npmCli })).rejects.toThrow(
    `Missing packaged site runtime: ${npmCli}`,
  )
  expect(() => new DesktopNpmRuntime({ ...options, homeDir: 'home' })).toThrow('Site runtime requires absolute paths')
  // Absolute, but with a line break, and refused with the same message.
  expect(() => new DesktopNpmRuntime({ ...options, stateDir: '/a\nb' })).toThrow('Site runtime requires absolute paths')
  const runtime = new DesktopNpmRuntime(options)
  // The empty object has no spawn, so a check that came too late would show up as a different
  // error.
  const run = (changes: object) => runtime.runNpm({} as SubprocessService, { ...request, ...changes })
  await expect(run({ cwd: 'here' })).rejects.toThrow('npm requires an absolute working directory')
  await expect(run({ args: [] })).rejects.toThrow('Invalid npm arguments')
  // NaN is neither below nor above a limit, so it slips through a check that only asks whether the
  // value is out of range.
  for (const timeoutMs of [0, 600_001, Number.NaN])
    await expect(run({ timeoutMs })).rejects.toThrow('Invalid npm timeout')
  await expect(run({ signal: AbortSignal.abort(new Error('too late')) })).rejects.toThrow('too late')
})

posixTest('a failure shows the end of the error output without credentials', async () => {
  // The dots make the output longer than the tail that is shown. After them come colour codes, a
  // quoted value with an escaped quote in it, a value that ends at a semicolon, a JSON entry and a
  // plain assignment.
  const { options } = shipped(`
    console.error('.'.repeat(3000) + '\\n\\u001b[31m//registry.test/:_authToken = "a \\\\" b"\\u001b[0m _password=abc;')
    console.error('{"_auth": "abc"}\\n\\ttoken=abc')
    process.exitCode = 7`)
  const runtime = new DesktopNpmRuntime(options)
  const failure: Error = await runtime.runNpm(await realSubprocess(), request).catch((error) => error)
  // Splits the tail after the dots. Line breaks, the tab and the colour codes must have gone by
  // now, as the rest has to match on one line with single blanks.
  const [, dots, end] = /^npm failed \(7\) \(phase=exit\); stderr tail: (\.+) (.*)$/.exec(failure.message)!
  expect(end).toBe('//registry.test/:_authToken = [redacted] _password=[redacted]; {"_auth": [redacted]} token=****')
  // The line break at the end was part of the cut.
  expect(`${dots} ${end}`).toHaveLength(2047)
})

posixTest('a run ends with its caller, its deadline or whoever takes its output', async () => {
  // The interval keeps the process alive for good, so each run below can end only from outside.
  const { options } = shipped(`console.log('ready'); setInterval(() => {}, 1000)`)
  const runtime = new DesktopNpmRuntime(options)
  const subprocess = await realSubprocess()
  const abort = new AbortController()
  const onOutput = () => abort.abort(new Error('enough'))
  // The caller gets the reason given to the abort, not a general message.
  await expect(runtime.runNpm(subprocess, { ...request, signal: abort.signal, onOutput })).rejects.toThrow('enough')
  await expect(runtime.runNpm(subprocess, { ...request, timeoutMs: 100 })).rejects.toThrow('npm operation timed out')
  // An exception in the receiver must end the run and reach the caller instead of being lost.
  const failing = () => {
    throw new Error('receiver failed')
  }
  await expect(runtime.runNpm(subprocess, { ...request, onOutput: failing })).rejects.toThrow('receiver failed')
})

/** A command that ends as given; its tree is gone when the last of `exits` says so. */
function fakeSubprocess(done: SubprocessExit | Error, exits: (boolean | Error)[]) {
  const terminate = vi.fn()
  // The offset is the length of the text, ten characters, so a reader that goes on from there has
  // seen all of it.
  const read = () => ({ text: 'last words', nextOffset: 10, lossy: false })
  const child: SubprocessHandle = {
    collected: { stdout: { readFrom: read }, stderr: { readFrom: read } },
    done: done instanceof Error ? Promise.reject(done) : Promise.resolve(done),
    // Takes one answer for each call: true for a tree that is gone, false for one that still runs,
    // and an error where nobody can tell.
    waitForExit: async () => {
      const exit = exits.shift()!
      if (exit instanceof Error) throw exit
      return exit
    },
    terminate,
  }
  return { subprocess: { spawn: () => child } as Partial<SubprocessService> as SubprocessService, terminate }
}

const SUCCESS = { exitCode: 0, signal: null }

posixTest('what outlives a successful command is ended, and the command counts', async () => {
  // The first wait finds the tree still running, it is terminated once, and the second wait finds
  // it gone. The command itself ended with 0, so its output is returned.
  const { subprocess, terminate } = fakeSubprocess(SUCCESS, [false, true])
  const output = await new DesktopNpmRuntime(shipped().options).runNpm(subprocess, request)
  expect(output).toEqual({ stdout: 'last words', stderr: 'last words' })
  expect(terminate).toHaveBeenCalledTimes(1)
})

// The message names the phase in which the state of the tree was lost. A "primary" part appears
// only if the command itself failed, so that its own error is not hidden by the one from the
// cleanup.
posixTest.each<[string, SubprocessExit | Error, (boolean | Error)[], string]>([
  ['a success', SUCCESS, [false, false], 'phase=cleanup); cleanup: npm process tree did not stop'],
  ['an unknown state', SUCCESS, [new Error('lost')], 'phase=waitForExit); cleanup: lost'],
  [
    'a failure',
    { exitCode: null, signal: 'SIGKILL' },
    [false, false],
    'phase=cleanup); primary: npm failed (SIGKILL) (phase=exit, signal=SIGKILL); stderr tail: last words; cleanup: npm process tree did not stop',
  ],
  [
    'a lost command',
    new Error('broken'),
    [false],
    'phase=cleanup); primary: broken; cleanup: npm process tree did not stop',
  ],
])('a tree that may still run after %s is told apart', async (_name, done, exits, message) => {
  const { subprocess, terminate } = fakeSubprocess(done, exits)
  const run = new DesktopNpmRuntime(shipped().options).runNpm(subprocess, request)
  // The flag lets a caller tell this from an ordinary failure without reading the message.
  await expect(run).rejects.toMatchObject({
    message: `npm process tree exit is unknown; retry is unsafe (${message}`,
    processTreeExited: false,
  })
  expect(terminate).toHaveBeenCalled()
})

/**
 * No such files exist. The paths hold an apostrophe and a blank to test the quoting and the
 * encoding as a URL.
 */
const WINDOWS: DesktopNpmRuntimeOptions = {
  platform: 'win32',
  nodeExecutable: 'C:\\A\\node.exe',
  npmCli: "C:\\it's\\npm-cli.js",
  preloadPath: 'C:\\A b\\site-node-preload.js',
  stateDir: 'C:\\State',
  homeDir: 'C:\\Home',
}

test('Windows variables are one whatever their spelling', () => {
  // Four names that the runtime sets or clears itself, in other spellings than its own, and one
  // that is none of its business.
  const parent = { Path: 'C:\\Windows', npm_config_Target: '1', node_options: '-x', vlq_site_node: 'x', Other: '1' }
  const overlay = new DesktopNpmRuntime(WINDOWS).environment(parent)
  // The directory of Node comes first, then the one with the shims, then what the parent had under
  // "Path". The parent's node_options are replaced, not extended.
  expect(overlay).toMatchObject({
    PATH: 'C:\\A;C:\\State\\bin;C:\\Windows',
    NODE_OPTIONS: '--import="file:///C:/A%20b/site-node-preload.js"',
    npm_config_cache: 'C:\\State\\cache',
  })
  // The subprocess service applies the changes in their order.
  const names = Object.keys(overlay)
  // The old spelling must be cleared before the new one is set: on Windows "Path" and "PATH" are
  // the same variable, and clearing it afterwards would delete the new value.
  for (const name of Object.keys(parent).filter((name) => name !== 'Other')) {
    expect([name, overlay[name]]).toEqual([name, undefined])
    expect(names).toContain(name)
    expect(names.indexOf(name)).toBeLessThan(names.indexOf('PATH'))
  }
  // A variable that needs no change is not in the overlay at all.
  expect(names).not.toContain('Other')
})

posixTest('Windows has npm for each of its shells', async () => {
  const shims = Object.fromEntries(npmShims(WINDOWS))
  expect(Object.keys(shims)).toEqual(['npm.cmd', 'npm.ps1', 'npm'])
  // A POSIX shell has no escape inside single quotes, so the quoted text is closed, an escaped
  // apostrophe added, and the quotes opened again.
  expect(shims.npm).toBe(`#!/bin/sh\nexec 'C:/A/node.exe' 'C:/it'\\''s/npm-cli.js' "$@"\n`)
  expect(shims['npm.cmd']?.split('\r\n')).toEqual([
    '@echo off',
    'setlocal DisableDelayedExpansion',
    '"%VLQ_SITE_NODE%" "%VLQ_SITE_NPM_CLI%" %*',
    'exit /b %errorlevel%',
    '',
  ])
  const { options } = shipped('console.log(JSON.stringify(process.argv.slice(2))); process.exitCode = 3')
  // Double quotes, a letter outside ASCII and an empty argument are easily lost on a command line;
  // as Base64 they travel in one plain word.
  const encoded = Buffer.from(JSON.stringify([options.npmCli, 'a "b" é', ''])).toString('base64')
  const { argv, env, ...spec } = new DesktopNpmRuntime(options).spec(
    'node',
    ['-e', WINDOWS_NODE_ARGV_TRAMPOLINE, encoded],
    '/',
  )
  const child = (await realSubprocess()).spawn({ argv, env, ...spec })
  // The exit code of the inner Node must come through the outer one.
  expect(await child.done).toEqual({ exitCode: 3, signal: null })
  expect(child.collected.stdout?.readFrom(0).text).toBe('["a \\"b\\" é",""]\n')
  // PowerShell writes an apostrophe inside single quotes as two.
  expect(shims['npm.ps1']).toContain(`-e '${WINDOWS_NODE_ARGV_TRAMPOLINE.replaceAll("'", "''")}' $encoded\n`)
})
