import path from 'node:path'

/** The one that is a part of Windows. By its name alone Windows would look in the working directory first. */
export function windowsPowerShell(environment: NodeJS.ProcessEnv = process.env): string {
  const system = environment.SystemRoot || 'C:\\Windows'
  return path.win32.join(system, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe')
}

/** The modules of a newer PowerShell can hide those of this one. */
export function windowsPowerShellEnvironment(environment: NodeJS.ProcessEnv = process.env): NodeJS.ProcessEnv {
  return Object.fromEntries(Object.entries(environment).filter(([name]) => name.toLowerCase() !== 'psmodulepath'))
}
