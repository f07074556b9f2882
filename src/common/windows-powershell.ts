import { windowsProgram } from './windows-program.ts'

export function windowsPowerShell(environment: NodeJS.ProcessEnv = process.env): string {
  return windowsProgram('WindowsPowerShell\\v1.0\\powershell.exe', environment)
}

/** The modules of a newer PowerShell can hide those of this one. */
export function windowsPowerShellEnvironment(environment: NodeJS.ProcessEnv = process.env): NodeJS.ProcessEnv {
  return Object.fromEntries(Object.entries(environment).filter(([name]) => name.toLowerCase() !== 'psmodulepath'))
}
