import { quoteForPosixShell, quoteForPowerShell } from '../common/shell-quote.ts'
import type { DesktopNpmRuntimeOptions } from './npm.ts'

/**
 * The end of a program for `node -e`, which has set `args`: starts Node again with them. It holds no double quotes, as
 * Windows PowerShell would take them away.
 */
export const RUN_NODE_AGAIN = [
  "const child=require('node:child_process').spawnSync(process.execPath,args,{stdio:'inherit',windowsHide:true})",
  "if(child.error)process.stderr.write(child.error.message+'\\n')",
  'process.exit(child.status??1)',
].join(';')

/**
 * Run by Node with `-e`: starts Node again with the arguments that the one Base64 text lists, which
 * Windows PowerShell would otherwise take apart.
 */
export const WINDOWS_NODE_ARGV_TRAMPOLINE = [
  "const args=JSON.parse(Buffer.from(process.argv[1],'base64').toString('utf8'))",
  RUN_NODE_AGAIN,
].join(';')

/** The files of the `npm` command by name, in the order in which they are written. */
export function npmShims(options: DesktopNpmRuntimeOptions): [name: string, text: string][] {
  const npm: [string, string] = ['npm', posixShim(options)]
  return options.platform === 'win32' ? [['npm.cmd', BATCH_SHIM], ['npm.ps1', POWERSHELL_SHIM], npm] : [npm]
}

const BATCH_SHIM = [
  '@echo off',
  'setlocal DisableDelayedExpansion',
  '"%VLQ_SITE_NODE%" "%VLQ_SITE_NPM_CLI%" %*',
  'exit /b %errorlevel%',
  '',
].join('\r\n')

const POWERSHELL_SHIM = `$ErrorActionPreference = 'Stop'
try {
  $nativeArgs = [string[]]@($env:VLQ_SITE_NPM_CLI) + [string[]]@($args)
  $encoded = [Convert]::ToBase64String([Text.Encoding]::UTF8.GetBytes((ConvertTo-Json -InputObject $nativeArgs -Compress)))
  & $env:VLQ_SITE_NODE -e ${quoteForPowerShell(WINDOWS_NODE_ARGV_TRAMPOLINE)} $encoded
  if ($null -eq $LASTEXITCODE) { exit 1 }
  exit $LASTEXITCODE
} catch {
  Write-Error $_
  exit 1
}
`

/** For the shells that come with Git on Windows too, which want forward slashes. */
function posixShim({ platform, nodeExecutable, npmCli }: DesktopNpmRuntimeOptions): string {
  const quote = (file: string) => quoteForPosixShell(platform === 'win32' ? file.replaceAll('\\', '/') : file)
  return `#!/bin/sh\nexec ${quote(nodeExecutable)} ${quote(npmCli)} "$@"\n`
}
