import path from 'node:path'

/** A program that is a part of Windows. By its name alone Windows would look in the working directory first. */
export function windowsProgram(name: string): string {
  return path.join(process.env.SystemRoot || 'C:\\Windows', ...name.split('/'))
}

export const WINDOWS_POWERSHELL = 'System32/WindowsPowerShell/v1.0/powershell.exe'
