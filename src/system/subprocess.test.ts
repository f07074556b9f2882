/*
 * Checks how child processes are started, from choosing a command line to passing streams and exit
 * codes. The first and third tests call the two deciding functions directly with made-up paths, so
 * no process runs. The other two start real programs through the runtime and through the runner
 * script, which is why they are POSIX tests.
 */
import { spawnSync } from 'node:child_process'
import path from 'node:path'
import { Context } from '@kestrove-ai/ravlin'
import { PLAIN_SCRIPT_SWITCH } from 'desktop-webview/constants'
import { expect, test } from 'vitest'
import { posixTest } from '../../tests/posix-test.ts'
import { packageFile } from '../common/package-paths.ts'
import { testFolder } from '../common/test-folder.ts'
import { adaptWorkflowWorker, DesktopSubprocessRuntime, siteNodeRunner } from './subprocess.ts'

const STDIO = { stdin: 'ignore', stdout: { maxBytes: 100 }, stderr: { maxBytes: 100 } } as const
const APP = '/opt/app'
const WORKER = '/host/process.js'
const MEMORY = '--max-old-space-size=64'

test.each([
  ['runs the worker', [APP, MEMORY, WORKER, 'x'], true],
  ['runs the worker with modules', [APP, MEMORY, '--experimental-vm-modules', WORKER], true],
  ['is itself run by another program', ['/bin/nice', APP, MEMORY, WORKER], true],
  ['is not what runs the worker', ['/usr/bin/node', MEMORY, WORKER], false],
  ['runs the worker without a memory limit', [APP, '--inspect', WORKER], false],
  ['is missing', [WORKER], false],
  ['runs another script', [APP, MEMORY, '/other.js'], false],
])("plain-script mode is for the worker only: the desktop's program %s", (_name, argv, isSwitched) => {
  // The switch stands here in lower case with '0', and the expected result holds it once, in its
  // own spelling with '1'. Adding the new key without dropping the old spelling would fail.
  const env = { [PLAIN_SCRIPT_SWITCH.toLowerCase()]: '0', OTHER: '1' }
  const spec = { argv, cwd: '/', stdio: STDIO, graceMs: 1, env }
  const adapted = adaptWorkflowWorker(spec, APP, WORKER)
  expect(adapted).toEqual(isSwitched ? { ...spec, env: { OTHER: '1', [PLAIN_SCRIPT_SWITCH]: '1' } } : spec)
  // Without a known executable or worker the very same object comes back, not a copy, hence toBe.
  expect(adaptWorkflowWorker(spec, undefined, WORKER)).toBe(spec)
  expect(adaptWorkflowWorker(spec, APP, undefined)).toBe(spec)
})

posixTest("other children are the host's own", async () => {
  const root = new Context()
  await root.plugin(DesktopSubprocessRuntime)
  const child = root.subprocess.spawn({ argv: ['/bin/echo', 'hello'], cwd: '/', stdio: STDIO, graceMs: 100 })
  expect(await child.done).toEqual({ exitCode: 0, signal: null })
  expect(child.collected.stdout?.readFrom(0).text).toBe('hello\n')
  await root.fiber.dispose()
})

test('the runner lies beside the start-up script of sites, or the host chooses', () => {
  const folder = testFolder({ 'subprocess-runner.js': '' })
  const preloadPath = path.join(folder, 'site-node-preload.js')
  expect(siteNodeRunner({ nodeExecutable: '/node', preloadPath })).toEqual([
    '/node',
    path.join(folder, 'subprocess-runner.js'),
  ])
  expect(siteNodeRunner({ nodeExecutable: '', preloadPath })).toBe(undefined)
  // The runner is looked for in the directory of the given path. Passing the folder itself
  // therefore searches its parent, which has no runner.
  expect(siteNodeRunner({ nodeExecutable: '/node', preloadPath: folder })).toBe(undefined)
  expect(siteNodeRunner(undefined)).toBe(undefined)
})

posixTest('the runner passes everything through', () => {
  const runner = packageFile('src/system/subprocess.program.ts')
  const run = (...argv: string[]) => {
    const { status, stdout } = spawnSync(process.execPath, [runner, ...argv], { input: 'in', encoding: 'utf8' })
    return [status, stdout]
  }
  // `cat` copies the input without a line break, so 'in' and 'a b' join up. The space in 'a b'
  // shows that arguments are not split again.
  expect(run('/bin/sh', '-c', 'cat; echo "$1"; exit 5', 'sh', 'a b')).toEqual([5, 'ina b\n'])
  // A program that can't be started gives 127, and its message goes to the error stream, so the
  // output stays empty.
  expect(run('/no/such/program')).toEqual([127, ''])
})
