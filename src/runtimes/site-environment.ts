import path from 'node:path'
import { PLAIN_SCRIPT_SWITCH } from 'desktop-webview/constants'
import type { DesktopNpmRuntimeOptions } from './npm.ts'
import { nodeOptionsWith } from './site-preload.ts'

const BUILD_SETTINGS = ['runtime', 'target', 'disturl', 'arch', 'target_arch', 'build_from_source'].map(
  (name) => `npm_config_${name}`,
)

/** What the application sets for itself: a site command would run or build for the wrong program. */
const APPLICATION_ONLY = [
  PLAIN_SCRIPT_SWITCH,
  'NODE_OPTIONS',
  'NODE',
  ...BUILD_SETTINGS.map((name) => name.toUpperCase()),
]

const OWN = ['VELQUARIN_HOME', 'VLQ_SITE_NODE', 'VLQ_SITE_NPM_CLI']

/** The changes that make `parent` the environment of a site command. */
export function siteEnvironment(
  options: DesktopNpmRuntimeOptions,
  commandsDir: string,
  parent: NodeJS.ProcessEnv,
): Record<string, string | undefined> {
  const { nodeExecutable, npmCli, preloadPath, stateDir, homeDir } = options
  const windows = options.platform === 'win32'
  const { delimiter, dirname, join } = windows ? path.win32 : path.posix
  const comparable = (name: string) => (windows ? name.toUpperCase() : name)
  const replaced = ['PATH', ...APPLICATION_ONLY, ...OWN, comparable('npm_config_cache')]
  const isReplaced = (name: string) =>
    replaced.includes(comparable(name)) || BUILD_SETTINGS.includes(name.toLowerCase())
  const inheritedPath = Object.entries(parent).findLast(([name]) => comparable(name) === 'PATH')?.[1]

  const set = {
    PATH: [dirname(nodeExecutable), commandsDir, inheritedPath].filter(Boolean).join(delimiter),
    NODE: nodeExecutable,
    VLQ_SITE_NODE: nodeExecutable,
    VLQ_SITE_NPM_CLI: npmCli,
    NODE_OPTIONS: nodeOptionsWith(preloadPath, options.platform),
    npm_config_cache: join(stateDir, 'cache'),
    VELQUARIN_HOME: homeDir,
  }
  const removed = [...Object.keys(parent).filter(isReplaced), ...APPLICATION_ONLY, ...BUILD_SETTINGS]
  // Windows takes one variable in any spelling, so what is set must come after what is removed.
  const gone = removed.filter((name) => !Object.hasOwn(set, name)).map((name) => [name, undefined])
  return { ...Object.fromEntries(gone), ...set }
}
