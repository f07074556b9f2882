// biome-ignore-all lint/suspicious/noTemplateCurlyInString: these are variables of the shell.
import path from 'node:path'
import { NATIVE_HEADERS_URL, PLAIN_SCRIPT_SWITCH, RUNTIME_NAME } from 'desktop-webview/constants'
import { inUserData } from '../../common/user-data.ts'
import { DESKTOP_INSTALL_RECOVERY_STATE_ENV } from '../../profiles/backups/install-log.ts'
import { quoteSh } from '../script-values.ts'
import type { DesktopTerminalBinding } from './terminal-files.ts'
import { type TerminalScript, WELCOME_COMMANDS, WELCOME_RESTART } from './terminal-welcome.ts'

/** The files of a terminal on macOS. They carry their values, as Terminal doesn't pass our environment on. */
export function macTerminalScripts(binding: DesktopTerminalBinding, shimDir: string): TerminalScript[] {
  return [
    { name: 'bin/kvr', text: macKvrShim(binding), mode: 0o700 },
    { name: 'bin/pnpm', text: macPnpmShim(binding), mode: 0o700 },
    { name: 'bin/node', text: macShim(binding), mode: 0o700 },
    { name: '.zshrc', text: macZshRc(binding, shimDir), mode: 0o600 },
    { name: 'bashrc', text: macBashRc(binding, shimDir), mode: 0o600 },
    { name: 'welcome.command', text: macWelcome(binding, shimDir), mode: 0o700 },
  ]
}

function macKvrShim({ profileName, userData, appExecutable, kvrBootstrapPath }: DesktopTerminalBinding): string {
  const variables = [
    `KVR_DESKTOP_DEFAULT_PROFILE=${quoteSh(profileName)}`,
    // Without it, a plugin that is added here could not be taken back.
    `${DESKTOP_INSTALL_RECOVERY_STATE_ENV}=${quoteSh(inUserData(userData, 'installRecovery'))}`,
    `${PLAIN_SCRIPT_SWITCH}=1`,
  ].join(' ')
  return lines(
    '#!/bin/sh',
    // The host's loader needs the option, and it must stand ahead of the script.
    `${variables} exec ${quoteSh(appExecutable)} --expose-internals ${quoteSh(kvrBootstrapPath)} "$@"`,
  )
}

/** Native modules are built for the runtime, by this process tree only. */
function macPnpmShim({ runtimeVersion, appExecutable, pnpmBinPath }: DesktopTerminalBinding): string {
  const build = [
    `npm_config_runtime=${RUNTIME_NAME}`,
    `npm_config_target=${quoteSh(runtimeVersion)}`,
    `npm_config_disturl=${quoteSh(NATIVE_HEADERS_URL)}`,
  ].join(' ')
  return lines(
    '#!/bin/sh',
    `${PLAIN_SCRIPT_SWITCH}=1 ${build} exec ${quoteSh(appExecutable)} ${quoteSh(pnpmBinPath)} "$@"`,
  )
}

function macShim({ appExecutable }: DesktopTerminalBinding): string {
  return lines('#!/bin/sh', `${PLAIN_SCRIPT_SWITCH}=1 exec ${quoteSh(appExecutable)} "$@"`)
}

/** The user's own start-up file runs first, so that our commands end up first on the path. */
function macZshRc({ homeDir }: DesktopTerminalBinding, shimDir: string): string {
  return lines(
    'if [[ -n "${KVR_DESKTOP_USER_ZDOTDIR:-}" && -r "${KVR_DESKTOP_USER_ZDOTDIR}/.zshrc" ]]; then',
    '  ZDOTDIR="${KVR_DESKTOP_USER_ZDOTDIR}"',
    '  source "${KVR_DESKTOP_USER_ZDOTDIR}/.zshrc"',
    'fi',
    `unset ${PLAIN_SCRIPT_SWITCH}`,
    `export KVR_HOME=${quoteSh(homeDir)}`,
    'typeset -U path',
    `path=(${quoteSh(shimDir)} $path)`,
    'export PATH',
    'unset KVR_DESKTOP_USER_ZDOTDIR',
  )
}

function macBashRc({ homeDir }: DesktopTerminalBinding, shimDir: string): string {
  return lines(
    'if [ -n "${KVR_DESKTOP_USER_BASHRC:-}" ] && [ -r "${KVR_DESKTOP_USER_BASHRC}" ]; then',
    '  . "${KVR_DESKTOP_USER_BASHRC}"',
    'fi',
    `unset ${PLAIN_SCRIPT_SWITCH}`,
    `export KVR_HOME=${quoteSh(homeDir)}`,
    'case ":${PATH:-}:" in',
    `  *:${quoteSh(shimDir)}:*) ;;`,
    `  *) export PATH=${quoteSh(shimDir)}:"\${PATH:-}" ;;`,
    'esac',
    'unset KVR_DESKTOP_USER_BASHRC',
  )
}

/** Greets, then becomes the user's own shell; one that we have no start-up file for is replaced by zsh. */
function macWelcome(binding: DesktopTerminalBinding, shimDir: string): string {
  const { productVersion, profileName, profileDir, homeDir, stateDir } = binding
  const greeting = [
    `Velquarin ${productVersion} terminal`,
    `Profile: ${profileName}`,
    `Profile directory: ${profileDir}`,
    `Vantrel home: ${homeDir}`,
    `Plugin commands without --profile modify the ${profileName} profile.`,
    'Commands:',
  ]
  const zsh = (shell: string) => [
    '    export KVR_DESKTOP_USER_ZDOTDIR="${ZDOTDIR:-${HOME:-}}"',
    `    export ZDOTDIR=${quoteSh(stateDir)}`,
    `    exec ${shell} -i`,
    '    ;;',
  ]
  return lines(
    '#!/bin/sh',
    `unset ${PLAIN_SCRIPT_SWITCH}`,
    `export KVR_HOME=${quoteSh(homeDir)}`,
    `export PATH=${quoteSh(shimDir)}:"\${PATH:-}"`,
    `cd ${quoteSh(profileDir)}`,
    String.raw`printf '\033[2J\033[3J\033[H'`,
    ...greeting.map((text) => String.raw`printf '%s\n' ${quoteSh(text)}`),
    ...WELCOME_COMMANDS.map((command) => String.raw`printf '  %s\n' ${quoteSh(command)}`),
    String.raw`printf '%s\n' ${quoteSh(WELCOME_RESTART)}`,
    'case "${SHELL:-/bin/zsh}" in',
    '  */bash)',
    '    export KVR_DESKTOP_USER_BASHRC="${HOME:-}/.bashrc"',
    `    exec "\${SHELL}" --noprofile --rcfile ${quoteSh(path.join(stateDir, 'bashrc'))} -i`,
    '    ;;',
    '  */zsh)',
    ...zsh('"${SHELL:-/bin/zsh}"'),
    '  *)',
    ...zsh('/bin/zsh'),
    'esac',
  )
}

function lines(...all: string[]): string {
  return `${all.join('\n')}\n`
}
