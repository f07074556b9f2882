import path from 'node:path'
import { NATIVE_HEADERS_URL, PLAIN_SCRIPT_SWITCH, RUNTIME_NAME } from 'desktop-webview/constants'

export interface PnpmEnvironmentOptions {
  nodeBinDir: string
  nodeShimPath: string
  homeDir: string
  runtimeVersion: string
}

/** What a direct run of the shipped pnpm needs, to be laid over this process's environment. */
export function pnpmEnvironment(
  options: PnpmEnvironmentOptions,
  environment: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
): Record<string, string> {
  const { delimiter } = platform === 'win32' ? path.win32 : path.posix
  const inherited = inheritedPath(environment, platform)
  return {
    PATH: inherited ? `${options.nodeBinDir}${delimiter}${inherited}` : options.nodeBinDir,
    NODE: options.nodeShimPath,
    [PLAIN_SCRIPT_SWITCH]: '1',
    KVR_HOME: options.homeDir,
    CI: 'true',
    npm_config_runtime: RUNTIME_NAME,
    npm_config_target: options.runtimeVersion,
    npm_config_disturl: NATIVE_HEADERS_URL,
    // Else an install fails when nobody has decided yet whether a package may be built.
    pnpm_config_strict_dep_builds: 'false',
  }
}

function inheritedPath(environment: NodeJS.ProcessEnv, platform: NodeJS.Platform): string {
  if (environment.PATH !== undefined || platform !== 'win32') return environment.PATH ?? ''
  return Object.entries(environment).find(([name]) => name.toUpperCase() === 'PATH')?.[1] ?? ''
}
