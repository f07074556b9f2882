/*
 * Finds the file to run for a command name. One function lists the candidates without touching the
 * disk, and the other returns the first that is an executable file. The platform is a parameter of
 * the listing, so Windows rules can be applied on any host.
 */
import { constants } from 'node:fs'
import { access, stat } from 'node:fs/promises'
import path from 'node:path'

type Environment = Readonly<Record<string, string | undefined>>

export async function findExecutable(name: string, environment: Environment): Promise<string> {
  for (const file of executableCandidates(name, environment, process.platform)) {
    if (await isExecutable(file)) return file
  }
  throw Object.assign(new Error(`${name} was not found`), { code: 'ENOENT' })
}

/** Where a command may lie, best first. Folders of the search path that are not absolute are never searched. */
export function executableCandidates(name: string, environment: Environment, platform: NodeJS.Platform): string[] {
  const { delimiter, isAbsolute, join, basename, extname } = platform === 'win32' ? path.win32 : path.posix
  const read = (wanted: string) =>
    Object.entries(environment).find(([key]) => (platform === 'win32' ? key.toUpperCase() : key) === wanted)?.[1]
  // A relative name with a folder in it, such as `bin/tool`, has no candidates.
  const files = isAbsolute(name)
    ? [name]
    : name && name === basename(name)
      ? (read('PATH') ?? '')
          .split(delimiter)
          .filter((folder) => isAbsolute(folder))
          .map((folder) => join(folder, name))
      : []
  if (platform !== 'win32') return files
  const extensions = (read('PATHEXT') ?? '.COM;.EXE;.BAT;.CMD').split(';').filter(Boolean)
  const complete = extensions.some((extension) => extension.toLowerCase() === extname(name).toLowerCase())
  // With the default extensions, `tool.exe` is looked for as it is, while `tool` becomes
  // `tool.COM`, `tool.EXE` and so on within one folder before the next folder's turn.
  return complete ? files : files.flatMap((file) => extensions.map((extension) => file + extension))
}

async function isExecutable(file: string): Promise<boolean> {
  try {
    await access(file, constants.X_OK)
    // Folders can pass the check for execution, too.
    return (await stat(file)).isFile()
  } catch {
    return false
  }
}
