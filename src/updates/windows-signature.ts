/*
 * Asks Windows PowerShell for an installer's Authenticode signature and compares the answer with
 * the release's publisher. The query runs with limits on time and output, and what it prints goes
 * through a check that throws on a mismatch. Each such throw ends as false, so the caller learns
 * no reason.
 */
import path from 'node:path'
import { isRecord } from '../common/records.ts'
import { quoteForPowerShell } from '../common/shell-quote.ts'
import { runToEnd } from '../common/watched-process.ts'
import { windowsPowerShell, windowsPowerShellEnvironment } from '../common/windows-powershell.ts'

/** Who signs releases, exactly as Windows writes the certificate's subject. A setting of the release. */
export const WINDOWS_UPDATE_PUBLISHER_SUBJECT = 'CN=velquarin.invalid, O=Velquarin, L=Nowhere, S=Nowhere, C=XX'

const QUERY_TIMEOUT_MS = 30_000
const MAX_ANSWER_BYTES = 64 * 1024

/** Whether Windows says that the release's publisher has signed the installer. No clear answer is a no. */
export async function verifyWindowsUpdateSignature(
  installer: string,
  signal?: AbortSignal,
  platform: NodeJS.Platform = process.platform,
  run = runToEnd,
): Promise<boolean> {
  try {
    // Stays inside the try, because a platform other than win32 throws here and has to end as
    // false too.
    const { command, args } = windowsPowerShellCommand(signatureScript(installer), platform)
    const { exitCode, stopped, stdout, stderr } = await run(command, args, {
      env: windowsPowerShellEnvironment(),
      timeoutMs: QUERY_TIMEOUT_MS,
      maxOutputBytes: MAX_ANSWER_BYTES,
      signal,
    })
    // Text on stderr refuses the installer even with exit code 0.
    if (exitCode !== 0 || stopped || stderr.trim()) throw new Error('Authenticode query failed')
    assertWindowsSignature(stdout, installer)
    return true
  } catch {
    return false
  }
}

export function signatureScript(installer: string): string {
  // LiteralPath keeps brackets in a folder's name from acting as wildcards. Status goes out as the
  // enum's number, where 0 is Valid. Without a certificate, Subject and Thumbprint become null,
  // which the check refuses.
  return `$signature = Get-AuthenticodeSignature -LiteralPath ${quoteForPowerShell(installer)}
[pscustomobject]@{
  Status = [int]$signature.Status
  Path = $signature.Path
  Subject = $signature.SignerCertificate.Subject
  Thumbprint = $signature.SignerCertificate.Thumbprint
  Timestamp = $signature.TimeStamperCertificate.Thumbprint
} | ConvertTo-Json -Compress`
}

export function assertWindowsSignature(output: string, installer: string): void {
  // JSON.parse would fail on a leading byte order mark.
  const answer: unknown = JSON.parse(output.replace(/^\ufeff/, ''))
  if (!isRecord(answer)) throw new Error('Invalid Authenticode response')
  const { Status, Subject, Path, Thumbprint, Timestamp } = answer
  const isAccepted =
    Status === 0 &&
    Subject === WINDOWS_UPDATE_PUBLISHER_SUBJECT &&
    isSamePath(Path, installer) &&
    isThumbprint(Thumbprint) &&
    // Without it the signature ends with the certificate.
    isThumbprint(Timestamp)
  if (!isAccepted)
    throw new Error('Authenticode signature, publisher, certificate or timestamp does not match release policy')
}

function isSamePath(value: unknown, installer: string): boolean {
  // Windows ignores case in paths, so "C:/a/../Setup.exe" and "c:\setup.exe" both become
  // "c:\setup.exe" and match.
  const comparable = (text: string) => path.win32.normalize(text).toLowerCase()
  return typeof value === 'string' && path.win32.isAbsolute(value) && comparable(value) === comparable(installer)
}

function isThumbprint(value: unknown): boolean {
  return typeof value === 'string' && /^[\dA-F]{40}$/i.test(value)
}

/** The script travels encoded, so nothing on the way reads it. */
function windowsPowerShellCommand(script: string, platform: NodeJS.Platform): { command: string; args: string[] } {
  if (platform !== 'win32') throw new Error('Windows certificate verification requires a native Windows host')
  // "Stop" sends errors that PowerShell would otherwise only report into the catch, and so to exit
  // code 1. Progress is silenced because the caller takes any text on stderr as a failure.
  const whole = `$ErrorActionPreference = 'Stop'
$ProgressPreference = 'SilentlyContinue'
[Console]::OutputEncoding = [Text.Encoding]::UTF8
try {
${script}
} catch {
  [Console]::Error.WriteLine($_.Exception.Message)
  exit 1
}`
  // EncodedCommand takes Base64 over UTF-16LE; from UTF-8 bytes PowerShell would read another
  // script.
  return {
    command: windowsPowerShell(),
    args: ['-NoProfile', '-NonInteractive', '-EncodedCommand', Buffer.from(whole, 'utf16le').toString('base64')],
  }
}
