/*
 * Answers the calls that need no window: changes to plugins, help and the version. An exit code
 * means that the call is done, and undefined that the application should start.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { app } from 'desktop-webview/app'
import { PLAIN_SCRIPT_SWITCH } from 'desktop-webview/constants'
import { builtModule } from '../common/package-paths.ts'
import { inUserData } from '../common/user-data.ts'

const HELP = `Usage: velquarin [options]

Opens Velquarin, or shows its window when it is open.

  plugin add <package>…      adds plugins: packages of a registry, archives or folders
  plugin remove <package>…   removes them, also those that keep Velquarin from starting
  --export-diagnostics       packs logs and traces of crashes for whoever helps
  --help, --version

Plugins are those of the profile "desktop", or of another one that --profile names.
They count from the next start on.
`

/** Does what the command was called for in place of a start; answers its exit code, or nothing when it is to start. */
export async function answerCommandLine(userData: string): Promise<number | undefined> {
  // For a default app two leading entries are dropped, otherwise one, so that `command` is the
  // first word after them.
  const [command, ...others] = app.arguments.slice(app.isDefaultApp ? 2 : 1)
  if (command === 'plugin') return await changePlugins(userData, others)
  // Only `plugin` takes further words; `--help` followed by another argument leads to a normal
  // start.
  if (others.length) return undefined
  if (command === '--help' || command === '-h') return await say(HELP)
  if (command === '--version' || command === '-V') {
    const { PRODUCT_VERSION } = await import('../common/product-version.ts')
    return await say(`${PRODUCT_VERSION}\n`)
  }
  return undefined
}

function say(text: string): Promise<number> {
  // Resolves once the write has been handled, so an exit after it doesn't cut the text off.
  return new Promise((resolve) => process.stdout.write(text, () => resolve(0)))
}

/** As in the terminal that the application opens. */
async function changePlugins(userData: string, args: string[]): Promise<number> {
  const program = ['--expose-internals', builtModule('desktop-cli'), 'plugin', ...args]
  const env = {
    ...process.env,
    [PLAIN_SCRIPT_SWITCH]: '1',
    KVR_DESKTOP_DEFAULT_PROFILE: 'desktop',
    KVR_DESKTOP_INSTALL_RECOVERY_STATE_PATH: inUserData(userData, 'installRecovery'),
  }
  // `once` rejects if the child emits 'error', as when it can't be started. A child ended by a
  // signal has a null code, which becomes 1.
  const [code] = await once(spawn(app.executable, program, { stdio: 'inherit', env }), 'exit')
  return code ?? 1
}
