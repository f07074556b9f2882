import { accessSync, constants, existsSync, readFileSync, realpathSync, statSync } from 'node:fs'
import path from 'node:path'

const NAMES = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome', 'microsoft-edge']

const USUAL_PLACES: Partial<Record<NodeJS.Platform, string[]>> = {
  linux: ['/usr/lib/chromium/chromium', '/usr/lib64/chromium-browser/chromium-browser'],
  darwin: [
    '/Applications/Chromium.app/Contents/MacOS/Chromium',
    '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
    '/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
  ],
  win32: [
    'Chromium\\Application\\chrome.exe',
    'Google\\Chrome\\Application\\chrome.exe',
    'Microsoft\\Edge\\Application\\msedge.exe',
  ],
}

/** Some systems start the program by a script that takes longer than the program itself. */
const BEHIND_SCRIPTS: Record<string, string> = { '/usr/bin/chromium': '/usr/lib/chromium/chromium' }

/** Those that were started and never said a word. */
const silent = new Set<string>()

/** From now on another one is found, if there is one. */
export function passOver(program: string) {
  silent.add(program)
}

/** The installed Chromium: as `KVR_CHROMIUM` says, else on the search path, else in the usual places. */
export function findChromium(environment = process.env, platform = process.platform): string {
  const chosen = environment.KVR_CHROMIUM
  if (chosen && !runs(chosen)) throw plainError(`KVR_CHROMIUM names no program: ${chosen}`)
  const folders = (environment.PATH ?? '').split(path.delimiter).filter(path.isAbsolute)
  const named = platform === 'win32' ? [] : NAMES.flatMap((name) => folders.map((folder) => path.join(folder, name)))
  const roots = [environment.ProgramFiles, environment['ProgramFiles(x86)'], environment.LOCALAPPDATA].filter(Boolean)
  const usual = (USUAL_PLACES[platform] ?? []).flatMap((place) =>
    platform === 'win32' ? roots.map((root) => path.win32.join(root!, place)) : [place],
  )
  const places = chosen ? [chosen, ...named, ...usual] : [...named, ...usual]
  // One place after the other: there are many, and every start waits for this.
  const program = places
    .values()
    .filter((file) => runs(file) && (file === chosen || !isSnap(file)))
    .map(behindScript)
    .find((file) => !silent.has(file))
  if (program) return program
  throw plainError(
    silent.size
      ? `Started, but silent: ${[...silent].join(', ')}. Please restart the computer, or install another Chromium.`
      : 'No Chromium was found: install one ("apt install chromium" on Debian), but not as a Snap, or name it in KVR_CHROMIUM.',
  )
}

function behindScript(program: string): string {
  // Some systems have the same folder twice.
  const place = path.join(realpathSync(path.dirname(program)), path.basename(program))
  const behind = BEHIND_SCRIPTS[place]
  return behind && existsSync(behind) ? behind : place
}

/** It could read no hidden folder of its user, and so not its own profile. Ubuntu starts one by a script. */
function isSnap(program: string): boolean {
  const place = realpathSync(program)
  if (place === '/usr/bin/snap' || place.startsWith('/snap/')) return true
  return statSync(place).size < 10_000 && readFileSync(place, 'utf8').includes('/snap/bin/')
}

function runs(file: string): boolean {
  try {
    accessSync(file, constants.X_OK)
    return statSync(file).isFile()
  } catch {
    return false
  }
}

/** The reader needs the sentence, not where it was thrown. */
export function plainError(message: string): Error {
  const error = new Error(message)
  error.stack = message
  return error
}
