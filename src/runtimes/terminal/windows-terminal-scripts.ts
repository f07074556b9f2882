import { NATIVE_HEADERS_URL, PLAIN_SCRIPT_SWITCH, RUNTIME_NAME } from 'desktop-webview/constants'
import { type TerminalScript, WELCOME_COMMANDS, WELCOME_RESTART } from './terminal-welcome.ts'
import type { WindowsShellChoice } from './windows-shell.ts'

/**
 * The files of a terminal on Windows. They hold no path, name or version: no quoting is safe for all of
 * them in a batch file, so every value comes from the terminal's environment when it is needed.
 */
export function windowsTerminalScripts(): TerminalScript[] {
  return [
    { name: 'bin/kvr.cmd', text: windowsKvrShim(), mode: 0o600 },
    { name: 'bin/pnpm.cmd', text: windowsPnpmShim(), mode: 0o600 },
    { name: 'bin/node.cmd', text: windowsShim(), mode: 0o600 },
    { name: 'welcome.ps1', text: windowsWelcome(), mode: 0o600 },
    { name: 'welcome.cmd', text: windowsCmdWelcome(), mode: 0o600 },
  ]
}

/** Opens the visible console: a process without a console of its own can only do that through `start`. */
export function windowsLaunchBroker({ kind }: WindowsShellChoice): string {
  const args =
    kind === 'cmd'
      ? '/D /K call "!KVR_DESKTOP_CMD_WELCOME!"'
      : '-NoLogo -NoExit -ExecutionPolicy Bypass -File "!KVR_DESKTOP_POWERSHELL_WELCOME!"'
  return lines(
    '@echo off',
    'setlocal EnableDelayedExpansion',
    `start "Velquarin" /D "!KVR_DESKTOP_PROFILE_DIRECTORY!" "!KVR_DESKTOP_SHELL_EXECUTABLE!" ${args}`,
    'exit /b %errorlevel%',
  )
}

function windowsKvrShim(): string {
  return plainScript('--expose-internals "%KVR_DESKTOP_KVR_BOOTSTRAP%" %*')
}

function windowsPnpmShim(): string {
  return plainScript(
    '"%KVR_DESKTOP_PNPM_ENTRY%" %*',
    `set "npm_config_runtime=${RUNTIME_NAME}"`,
    'set "npm_config_target=%KVR_DESKTOP_RUNTIME_VERSION%"',
    `set "npm_config_disturl=${NATIVE_HEADERS_URL}"`,
  )
}

function windowsShim(): string {
  return plainScript('%*')
}

function plainScript(command: string, ...settings: string[]): string {
  return lines(
    '@echo off',
    // What is set here stays in this process tree.
    'setlocal DisableDelayedExpansion',
    `set "${PLAIN_SCRIPT_SWITCH}=1"`,
    ...settings,
    `"%KVR_DESKTOP_APP_EXECUTABLE%" ${command}`,
    'exit /b %errorlevel%',
  )
}

function windowsWelcome(): string {
  return lines(
    `Remove-Item Env:${PLAIN_SCRIPT_SWITCH} -ErrorAction SilentlyContinue`,
    '$kvrDesktopShimDir = $env:KVR_DESKTOP_SHIM_DIRECTORY',
    "$kvrDesktopPath = @($env:PATH -split ';' | Where-Object { -not [string]::Equals($_, $kvrDesktopShimDir, [StringComparison]::OrdinalIgnoreCase) })",
    "$env:PATH = (@($kvrDesktopShimDir) + $kvrDesktopPath) -join ';'",
    'Set-Location -LiteralPath $env:KVR_DESKTOP_PROFILE_DIRECTORY',
    'Write-Host ("Velquarin {0} terminal" -f $env:KVR_DESKTOP_PRODUCT_VERSION)',
    'Write-Host ("Profile: {0}" -f $env:KVR_DESKTOP_DEFAULT_PROFILE)',
    'Write-Host ("Profile directory: {0}" -f $env:KVR_DESKTOP_PROFILE_DIRECTORY)',
    'Write-Host ("Vantrel home: {0}" -f $env:KVR_HOME)',
    'Write-Host ("Plugin commands without --profile modify the {0} profile." -f $env:KVR_DESKTOP_DEFAULT_PROFILE)',
    "Write-Host 'Commands:'",
    ...WELCOME_COMMANDS.map((command) => `Write-Host '  ${command}'`),
    `Write-Host '${WELCOME_RESTART}'`,
  )
}

function windowsCmdWelcome(): string {
  return lines(
    '@echo off',
    'setlocal EnableDelayedExpansion',
    `set "${PLAIN_SCRIPT_SWITCH}="`,
    'cd /d "!KVR_DESKTOP_PROFILE_DIRECTORY!"',
    'echo(Velquarin !KVR_DESKTOP_PRODUCT_VERSION! terminal',
    'echo(Profile: !KVR_DESKTOP_DEFAULT_PROFILE!',
    'echo(Profile directory: !KVR_DESKTOP_PROFILE_DIRECTORY!',
    'echo(Vantrel home: !KVR_HOME!',
    'echo(Plugin commands without --profile modify the !KVR_DESKTOP_DEFAULT_PROFILE! profile.',
    'echo(Commands:',
    ...WELCOME_COMMANDS.map((command) => `echo(  ${escapeBatchText(command)}`),
    `echo(${escapeBatchText(WELCOME_RESTART)}`,
    // The end of the local scope brings the variable back.
    `endlocal & set "${PLAIN_SCRIPT_SWITCH}="`,
  )
}

function escapeBatchText(text: string): string {
  if (/[\r\n]/.test(text)) {
    throw new Error('kvr-plugin-desktop: terminal Windows welcome text must not contain newlines')
  }
  return text
    .replaceAll('^', '^^')
    .replaceAll('%', '%%')
    .replace(/[&|<>()]/g, '^$&')
}

function lines(...all: string[]): string {
  return all.map((line) => `${line}\r\n`).join('')
}
