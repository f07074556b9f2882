import { statSync } from 'node:fs'
import path from 'node:path'
import type { App } from 'desktop-webview'
import { isTextList } from '../common/records.ts'

export interface FolderLaunch {
  /** Absolute, in the order of the command line. */
  paths: string[]
  /** What the next start is called with, without the folders: they would open again. */
  relaunchArgs: string[]
}

/** Options that stand alone. Any other may be followed by its value. */
const SWITCHES = new Set(['--no-sandbox', '--disable-gpu', '--export-diagnostics'])

/** Tells folders and options of a command line apart. `defaultApp` runs an entry script that it names first. */
export function folderLaunchFromArgv(
  argv: readonly string[],
  cwd: string,
  defaultApp: boolean,
  platform: string,
): FolderLaunch {
  const start = defaultApp ? 2 : 1
  const relaunchArgs = argv.slice(1, start)
  const paths: string[] = []
  const rest = argv.slice(start)
  let onlyPaths = false
  while (rest.length) {
    const argument = rest.shift()!
    if (onlyPaths || !argument.startsWith('-')) {
      if (argument) paths.push(pathsOf(platform).resolve(cwd, argument))
      continue
    }
    relaunchArgs.push(argument)
    onlyPaths = argument === '--'
    const [next] = rest
    const takesValue = !onlyPaths && !argument.includes('=') && !SWITCHES.has(argument)
    if (takesValue && next !== undefined && !next.startsWith('-')) relaunchArgs.push(rest.shift()!)
  }
  return { paths, relaunchArgs }
}

/** What this start was called with. Only Windows names folders there. */
export function initialFolderLaunch(
  { arguments: argv, isDefaultApp }: Pick<App, 'arguments' | 'isDefaultApp'>,
  platform: string = process.platform,
): FolderLaunch {
  if (platform !== 'win32') return { paths: [], relaunchArgs: argv.slice(1) }
  return folderLaunchFromArgv(argv, process.cwd(), isDefaultApp, platform)
}

export interface FolderLaunchSource {
  argv: readonly string[]
  cwd: string
  defaultApp: boolean
  platform: string
  /** What the other instance has found already, in place of its command line. */
  declared?: unknown
  /** The application's own files, which stand among the arguments of a relaunch. */
  entryPaths?: readonly string[]
  exists?: (folder: string) => boolean
}

/** The folders among the candidates that are there. */
export function folderLaunchPaths({
  argv,
  cwd,
  defaultApp,
  platform,
  declared,
  entryPaths = [],
  exists = isDirectory,
}: FolderLaunchSource): string[] {
  const candidates = isTextList(declared) ? declared : folderLaunchFromArgv(argv, cwd, defaultApp, platform).paths
  const keyOf = (file: string) => folderKey(pathsOf(platform).resolve(cwd, file), platform)
  const own = new Set(entryPaths.filter(Boolean).map(keyOf))
  return candidates.filter((candidate) => !own.has(keyOf(candidate)) && exists(candidate))
}

/** The same for two ways to write one path. */
export function folderKey(folder: string, platform: string): string {
  const normal = pathsOf(platform).normalize(folder)
  return platform === 'win32' ? normal.toLowerCase() : normal
}

function pathsOf(platform: string): path.PlatformPath {
  return platform === 'win32' ? path.win32 : path.posix
}

function isDirectory(file: string): boolean {
  try {
    return statSync(file).isDirectory()
  } catch {
    return false
  }
}
