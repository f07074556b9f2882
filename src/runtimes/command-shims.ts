/*
 * Builds the text of launcher scripts for sh and for cmd that start the app executable with the
 * plain-script switch set and hand on their arguments. Each exported function collects environment
 * settings and one start line, which posixScript or batchFile wraps into a whole script. The text
 * is returned; nothing is written or run here. Paths go through the quoting helper of the shell
 * that will read them.
 */
import { NATIVE_HEADERS_URL, PLAIN_SCRIPT_SWITCH, RUNTIME_NAME } from 'desktop-webview/constants'
import { inUserData } from '../common/user-data.ts'
import { DESKTOP_INSTALL_RECOVERY_STATE_ENV } from '../profiles/backups/install-log.ts'
import type { DesktopKvrRuntimeOptions, DesktopPnpmRuntimeOptions } from './command-runtime.ts'
import { escapeBatchSetValue, quoteBatchWord, quoteSh } from './script-values.ts'

type PnpmCommand = Pick<DesktopPnpmRuntimeOptions, 'appExecutable' | 'pnpmBinPath' | 'runtimeVersion'>

export function posixPnpmShim(
  { appExecutable, pnpmBinPath, runtimeVersion }: PnpmCommand,
  nodeBinDir: string,
  nodeShimPath: string,
  clearEnvironmentUrl: string,
): string {
  // The words join into one command, so the assignments in front of exec hold for the program it
  // starts. nodeBinDir leads PATH and so wins over any later folder.
  return posixScript(
    `PATH=${quoteSh(nodeBinDir)}:"\${PATH:-}"`,
    `NODE=${quoteSh(nodeShimPath)}`,
    `${PLAIN_SCRIPT_SWITCH}=1`,
    `npm_config_runtime=${RUNTIME_NAME}`,
    `npm_config_target=${quoteSh(runtimeVersion)}`,
    `npm_config_disturl=${quoteSh(NATIVE_HEADERS_URL)}`,
    `exec ${quoteSh(appExecutable)} --import ${quoteSh(clearEnvironmentUrl)} ${quoteSh(pnpmBinPath)} "$@"`,
  )
}

export function windowsPnpmShim(
  { appExecutable, pnpmBinPath, runtimeVersion }: PnpmCommand,
  nodeBinDir: string,
  nodeShimPath: string,
  clearEnvironmentUrl: string,
): string {
  return batchFile(
    `set "PATH=${escapeBatchSetValue(nodeBinDir)};%PATH%"`,
    batchSet('NODE', nodeShimPath),
    batchSet(PLAIN_SCRIPT_SWITCH, '1'),
    batchSet('npm_config_runtime', RUNTIME_NAME),
    batchSet('npm_config_target', runtimeVersion),
    `set "npm_config_disturl=${NATIVE_HEADERS_URL}"`,
    `${quoteBatchWord(appExecutable)} --import ${quoteBatchWord(clearEnvironmentUrl)} ${quoteBatchWord(pnpmBinPath)} %*`,
  )
}

export function posixNodeShim(appExecutable: string, clearEnvironmentUrl: string): string {
  return posixScript(
    `${PLAIN_SCRIPT_SWITCH}=1 exec ${quoteSh(appExecutable)} --import ${quoteSh(clearEnvironmentUrl)} "$@"`,
  )
}

export function windowsNodeShim(appExecutable: string, clearEnvironmentUrl: string): string {
  return batchFile(
    batchSet(PLAIN_SCRIPT_SWITCH, '1'),
    `${quoteBatchWord(appExecutable)} --import ${quoteBatchWord(clearEnvironmentUrl)} %*`,
  )
}

export function windowsKvrShim(options: DesktopKvrRuntimeOptions): string {
  return batchFile(
    batchSet(PLAIN_SCRIPT_SWITCH, '1'),
    batchSet('KVR_DESKTOP_DEFAULT_PROFILE', options.profileName),
    batchSet('KVR_HOME', options.homeDir),
    batchSet(DESKTOP_INSTALL_RECOVERY_STATE_ENV, inUserData(options.userData, 'installRecovery')),
    `${quoteBatchWord(options.appExecutable)} --expose-internals ${quoteBatchWord(options.kvrBootstrapPath)} %*`,
  )
}

function posixScript(...words: string[]): string {
  return `#!/bin/sh\n${words.join(' ')}\n`
}

function batchSet(name: string, value: string): string {
  return `set "${name}=${escapeBatchSetValue(value)}"`
}

/**
 * setlocal keeps the variables out of the caller's console, and with delayed expansion off a "!"
 * in a path stays literal. The started program must be the last line given, because exit /b hands
 * on the errorlevel that it left.
 */
function batchFile(...lines: string[]): string {
  return ['@echo off', 'setlocal DisableDelayedExpansion', ...lines, 'exit /b %errorlevel%', ''].join('\r\n')
}
