import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { findPackageJSON } from 'node:module'
import path from 'node:path'
import { changePackages } from '@kestrove-ai/kvr-plugin-manager'

const COMMANDS = ['add', 'install', 'i', 'remove', 'rm', 'uninstall', 'update', 'up']

/** Changes the packages of a profile with the package manager, which talks to the terminal itself. */
export async function runPluginCommand(dir: string, [command = '', ...args]: string[]): Promise<number> {
  if (!COMMANDS.includes(command)) throw new Error(`plugin needs one of ${COMMANDS.join(', ')}`)
  return changePackages(dir, [command, ...args.map(absoluteTarget)], (given) => runPackageManager(dir, given))
}

/** Paths are meant from where the user is; the package manager runs in the profile. */
function absoluteTarget(argument: string): string {
  const [, protocol = '', file] = /^(file:|link:)?(\.{1,2}(?:[/\\].*)?)$/s.exec(argument) ?? []
  return file ? `${protocol}${path.resolve(file)}` : argument
}

async function runPackageManager(dir: string, given: readonly string[]): Promise<number> {
  const { command, args, env } = packageManager()
  // An interrupt reaches the package manager too; the profile stays locked until it has ended.
  const wait = () => undefined
  process.on('SIGINT', wait)
  try {
    const child = spawn(command, [...args, ...given], { cwd: dir, stdio: 'inherit', env: { ...process.env, ...env } })
    const [exitCode] = await once(child, 'exit')
    return exitCode ?? 1
  } finally {
    process.off('SIGINT', wait)
  }
}

/** The package manager that is installed beside the host. */
export function packageManager(): { command: string; args: string[]; env: Record<string, string> } {
  const manifest = findPackageJSON('pnpm', import.meta.url)
  if (!manifest) throw new Error('pnpm is not installed beside the host')
  const env = {
    // It would advise to update another one, which the host doesn't use.
    pnpm_config_update_notifier: 'false',
    // Else no plugin could be added that has an install script, or needs a package with one. They are not run.
    pnpm_config_strict_dep_builds: 'false',
    // Node would keep compiled code in a common folder, which another user of the machine can fill.
    ...(process.env.NODE_COMPILE_CACHE ? {} : { NODE_DISABLE_COMPILE_CACHE: '1' }),
  }
  return { command: process.execPath, args: [path.join(manifest, '../bin/pnpm.mjs')], env }
}
