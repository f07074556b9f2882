import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import { ARCHIVE_SEGMENT, UNPACKED_SEGMENT } from './constants.ts'
import type { PathName } from './contract.ts'

const main = process.argv[1] ?? ''
const packed = main.split(/[\\/]/).findIndex((segment) => segment === ARCHIVE_SEGMENT || segment === UNPACKED_SEGMENT)

export const isPackaged = packed >= 0
export const resourcesPath = isPackaged
  ? main.split(/[\\/]/).slice(0, packed).join(path.sep)
  : path.join(path.dirname(process.execPath), 'resources')

/** Until the application gives itself another one. A packed one has the name that its build has given it. */
export const firstName = isPackaged ? builtName() : 'Desktop'

const chosen = new Map<PathName, string>()

/** Where the application's data lies, as the system wants it unless the application has said otherwise. */
export function placeOf(name: PathName, application: string): string {
  const userData = () => placeOf('userData', application)
  const usual: Record<PathName, () => string> = {
    home: homedir,
    appData: () =>
      process.platform === 'win32'
        ? process.env.APPDATA || path.join(homedir(), 'AppData', 'Roaming')
        : process.platform === 'darwin'
          ? path.join(homedir(), 'Library', 'Application Support')
          : process.env.XDG_CONFIG_HOME || path.join(homedir(), '.config'),
    userData: () => path.join(placeOf('appData', application), application),
    sessionData: userData,
    logs: () => path.join(userData(), 'logs'),
    crashDumps: () => path.join(userData(), 'crash-dumps'),
  }
  return chosen.get(name) ?? usual[name]()
}

const SETTINGS = { Desktop: 'XDG_DESKTOP_DIR', Documents: 'XDG_DOCUMENTS_DIR', Downloads: 'XDG_DOWNLOAD_DIR' }

/** Linux desktops name these folders in the user's language. */
export function userFolder(name: keyof typeof SETTINGS, application: string): string {
  const home = placeOf('home', application)
  try {
    const settings = readFileSync(path.join(placeOf('appData', application), 'user-dirs.dirs'), 'utf8')
    const named = new RegExp(`^${SETTINGS[name]}="(.+)"$`, 'm').exec(settings)?.[1]
    if (named) return named.replace(/^\$HOME(?=\/|$)/, home)
  } catch {
    // Other systems, and desktops without such settings.
  }
  return path.join(home, name)
}

function builtName(): string {
  const manifest = path.join(resourcesPath, ARCHIVE_SEGMENT, 'package.json')
  const { productName, name } = JSON.parse(readFileSync(manifest, 'utf8'))
  return productName ?? name
}

export function choosePlace(name: PathName, place: string) {
  if (!path.isAbsolute(place)) throw new Error(`The path for ${name} must be absolute: ${place}`)
  chosen.set(name, place)
}
