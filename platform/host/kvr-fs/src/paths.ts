import { existsSync, realpathSync } from 'node:fs'
import { readlink, realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import { resolveKvrHome } from '@kestrove-ai/kvr-home-paths'

/** What people work in, beside the application's own files. */
const WORK = ['workspaces', 'sites']

/** Linux has the environment and the memory of running programs there, and the keys with them. */
const PROCESS = /^\/proc\/\d+(\/|$)/

interface Place {
  named: string
  target: string
  realFolder: string
  /** It lies on a foreign server, and nobody has looked at it. */
  isForeign: boolean
}

/**
 * Where a path is said to lead, where it leads in the end, and where the folder does. Fails for the application's own
 * files.
 */
export async function locate(folder: string, file: string): Promise<Place & { elsewhere: boolean }> {
  const expanded = withHome(file)
  const named = path.resolve(folder, expanded)
  const realFolder = await realpath(folder)
  const elsewhere = path.isAbsolute(expanded) && !isWithin(folder, named) && !isWithin(realFolder, named)
  const isForeign = isOnForeignServer(named, realFolder)
  const target = isForeign ? named : await follow(named)
  const isOwn = await ownFiles()
  if (isOwn(target)) throw new Error(`${file} belongs to the application itself, and no tool may use it.`)
  return { named, target, realFolder, isForeign, elsewhere }
}

/**
 * Whether the path leads to a machine at which nobody works here. Windows tells each one that it looks at who its user
 * is, with what can be tried as his password, so only he may allow the first look.
 */
export function isOnForeignServer(file: string, folder: string): boolean {
  const server = serverOf(file)
  return server !== undefined && ![folder, homedir()].map(serverOf).includes(server)
}

/**
 * As in `\\server\share\file` and `\\?\UNC\server\share\file`. The other names of devices count as servers, because they
 * lead there too: `\\?\GLOBALROOT\Device\Mup\server`. On other systems no absolute path begins so.
 */
function serverOf(file: string): string | undefined {
  return /^\\\\(?:[?.]\\(?!\w:|volume\{)(?:unc\\)?)?([^\\?.][^\\]*)/i.exec(file)?.[1]?.toLowerCase()
}

/**
 * Tells the application's own keys, settings, profiles, plugins and logs from all other files, by paths without links.
 * An application that keeps more than the host's home names that folder in `KVR_APPLICATION_DATA`.
 */
export async function ownFiles(): Promise<(target: string) => boolean> {
  const home = await follow(resolveKvrHome())
  const data = process.env.KVR_APPLICATION_DATA
  const closed = data ? [home, await follow(path.resolve(data))] : [home]
  const open = await Promise.all(WORK.map((name) => follow(path.join(home, name))))
  return (target) =>
    PROCESS.test(target) ||
    (closed.some((folder) => isWithin(folder, target)) && !open.some((folder) => isWithin(folder, target)))
}

/**
 * Whether a command names the application's own files, as far as can be told without running it. Folders of nothing but
 * programs give nothing away: the application lists them in `KVR_APPLICATION_PROGRAMS`, like a search path.
 */
export async function namesOwnFiles(command: string, folder: string): Promise<boolean> {
  const isOwn = await ownFiles()
  const listed = (process.env.KVR_APPLICATION_PROGRAMS ?? '').split(path.delimiter).filter(Boolean)
  const programs = await Promise.all(listed.map(follow))
  const tellsOwn = (target: string) => isOwn(target) && !programs.some((program) => isWithin(program, target))
  const quoted = [...command.matchAll(/"([^"]*)"|'([^']*)'/g)]
    .map(([, double, single]) => double ?? single ?? '')
    .flatMap(placesOf)
  const words = command.replaceAll('\\ ', '\0').split(/[\s'"`;|&<>()=:,@]+/)
  const places = [...quoted, ...words.map((word) => word.replaceAll('\0', ' '))]
    .filter((word) => /[\\/~$]/.test(word))
    // What only the shell knows counts as the number of a process, such as `$PPID`.
    .map((word) => word.replace(/\$\{?(?:env:)?(\w+)\}?/gi, (_, name) => process.env[name] ?? '1'))
    .map((word) => path.resolve(folder, withHome(word)))
  // Compared with the home, not with the folder: that may be on a foreign server itself.
  const targetOf = async (place: string) => (isOnForeignServer(place, homedir()) ? place : follow(place))
  const found = await Promise.all([...new Set(places)].map((place) => targetOf(place).then(tellsOwn, () => false)))
  return found.includes(true)
}

/** As every shell reads `~`. */
function withHome(file: string): string {
  return file.replace(/^~(?=$|[\\/])/, homedir())
}

/** A text may be a search path. */
function placesOf(text: string): string[] {
  const places = text.split(path.delimiter)
  return places.every((place) => path.isAbsolute(place)) ? places : [text]
}

/** What systems hide in a home: there other programs keep their keys and settings. */
const HIDDEN = /^(\.|(library|appdata)(?=[\\/]|$))/i

/** Tells the hidden files of the user's home, as far as they lie in this folder because all of the home does. */
export function hiddenFiles(folder: string): (target: string) => boolean {
  const home = existsSync(homedir()) ? realpathSync(homedir()) : homedir()
  if (!isWithin(folder, home)) return () => false
  return (target) => isWithin(home, target) && HIDDEN.test(path.relative(home, target))
}

/** Whoever works in all of the home has not given away what other programs keep there. */
export function placeOf(target: string, folder: string): 'inside' | 'hidden' | 'outside' {
  if (!isWithin(folder, target)) return 'outside'
  return hiddenFiles(folder)(target) ? 'hidden' : 'inside'
}

/**
 * The file or folder behind a path that is read. What begins in the folder stays there: neither `..` nor a
 * link of a foreign project leads to files that the path does not name. It may begin elsewhere, because
 * users name their files by the whole path.
 */
export async function readablePath(folder: string, file: string): Promise<Place> {
  const { elsewhere, ...place } = await locate(folder, file)
  if (!elsewhere && !isWithin(place.realFolder, place.target)) {
    throw new Error(`${file} lies outside the working directory ${folder}.`)
  }
  return place
}

export function isWithin(folder: string, target: string): boolean {
  const way = path.relative(folder, target)
  return way !== '..' && !way.startsWith(`..${path.sep}`) && !path.isAbsolute(way)
}

/** Follows every link on the way, also to what does not exist yet. */
async function follow(file: string): Promise<string> {
  try {
    return await realpath(file)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    const folder = path.dirname(file)
    // On Windows a root can be missing: there is no such drive.
    if (folder === file) return file
    const parent = await follow(folder)
    const link = await readlink(path.join(parent, path.basename(file))).catch(() => undefined)
    return link === undefined ? path.join(parent, path.basename(file)) : follow(path.resolve(parent, link))
  }
}
