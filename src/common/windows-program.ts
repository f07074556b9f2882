import path from 'node:path'

/** A program that is a part of Windows. By its name alone Windows would look in the working directory first. */
export function windowsProgram(name: string, environment: NodeJS.ProcessEnv = process.env): string {
  return path.win32.join(environment.SystemRoot || 'C:\\Windows', 'System32', name)
}
