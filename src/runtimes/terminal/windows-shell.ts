import { win32 } from 'node:path'

export interface WindowsShellChoice {
  kind: 'powershell' | 'cmd'
  executable: string
}

/** Finds a program for an environment, or nothing. */
export type WindowsExecutableResolver = (
  command: string,
  environment: NodeJS.ProcessEnv,
  exists: (file: string) => boolean,
) => string | undefined

/** The system's own copies first, then the search path. */
export const defaultWindowsExecutableResolver: WindowsExecutableResolver = (command, environment, exists) => {
  const variable = (name: string) => Object.entries(environment).find(([key]) => key.toUpperCase() === name)?.[1]
  const systemRoot = variable('SYSTEMROOT')
  const system = systemRoot && win32.join(systemRoot, 'System32')
  const fixed: Record<string, (string | undefined)[]> = {
    'powershell.exe': [system && win32.join(system, 'WindowsPowerShell', 'v1.0', command)],
    'cmd.exe': [variable('COMSPEC'), system && win32.join(system, command)],
  }
  const searched = (variable('PATH') ?? '')
    .split(';')
    .map((entry) => entry.replace(/^"(.*)"$/, '$1'))
    .map((directory) => directory && win32.join(directory, command))
  return [...(fixed[command] ?? []), ...searched].find((file) => file && exists(file))
}

/** The best shell there is; `find` answers where a program lies. */
export function resolveWindowsShell(find: (command: string) => string | undefined): WindowsShellChoice {
  for (const command of ['pwsh.exe', 'powershell.exe', 'cmd.exe']) {
    const executable = find(command)
    if (executable !== undefined) return { kind: command === 'cmd.exe' ? 'cmd' : 'powershell', executable }
  }
  throw new Error('kvr-plugin-desktop: terminal requires pwsh.exe, powershell.exe, or cmd.exe on Windows')
}

export function resolveWindowsCommandProcessor(
  shell: WindowsShellChoice,
  find: (command: string) => string | undefined,
): string {
  const executable = shell.kind === 'cmd' ? shell.executable : find('cmd.exe')
  if (executable !== undefined) return executable
  throw new Error('kvr-plugin-desktop: terminal requires cmd.exe to create a visible Windows console')
}
