// `npm run pack [folder]` lays out a release of what is built. It is there only when it has passed its own checks.
import { execFile } from 'node:child_process'
import { existsSync, renameSync, rmSync } from 'node:fs'
import path from 'node:path'
import { promisify } from 'node:util'
import { layOutRelease } from './packaged-layout.ts'

const target = path.resolve(process.argv[2] ?? 'release')
const unchecked = `${target}.unchecked`
const former = path.join(unchecked, 'former')
if (existsSync(target) && !existsSync(path.join(target, 'resources', 'app-update.yml'))) {
  console.error(`${target} is no release, and stays as it is.`)
  process.exit(1)
}

const interruption = new AbortController()
for (const signal of ['SIGINT', 'SIGTERM']) process.once(signal, () => interruption.abort())

rmSync(unchecked, { recursive: true, force: true })
try {
  const { archive, executable, command } = await layOutRelease(unchecked)
  const isWindows = process.platform === 'win32'
  const { PLAIN_SCRIPT_SWITCH } = await import('desktop-webview/constants')
  const checks = await Promise.allSettled([
    check(executable, [path.join(archive, 'lib', 'packaged-runtime-smoke.js')], {
      env: { ...process.env, [PLAIN_SCRIPT_SWITCH]: '1' },
    }),
    check(isWindows ? `"${command}"` : command, ['--verify-recovery-ui'], { shell: isWindows }),
  ])
  const failed = checks.find(({ status }) => status === 'rejected')
  if (failed) throw failed.reason
  // Only now: somebody may use the release that is there. Windows would delete half of one that runs, but doesn't move it.
  if (existsSync(target)) renameSync(target, former)
  renameSync(unchecked, target)
  console.log(`${path.join(target, path.basename(command))} starts the release.`)
} catch (error) {
  console.error(`No release was made: ${error.stderr || error.message}`)
  process.exitCode = 1
} finally {
  if (existsSync(former)) renameSync(former, target)
  for (const folder of [unchecked, path.join(target, 'former')]) rmSync(folder, { recursive: true, force: true })
}

/** Passes on what the check says of itself. */
async function check(program, args, options) {
  const { stdout } = await promisify(execFile)(program, args, { ...options, signal: interruption.signal })
  console.log(stdout.trim())
}
