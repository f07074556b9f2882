import { accessSync, constants, existsSync, lstatSync, readFileSync, rmSync, statSync, symlinkSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import { parse } from 'yaml'
import { replacePrivateFileSync } from '../../common/private-file.ts'
import { isRecord, parseJson } from '../../common/records.ts'

/** Lets the packages of a profile work that came from another computer, another user or another folder. */
export function adoptMovedPackages(profileDir: string, environment = process.env): void {
  const modules = path.join(profileDir, 'node_modules')
  if (!existsSync(modules)) return
  adoptStore(path.join(modules, '.modules.yaml'), environment)
  const dependencies = dependenciesOf(path.join(profileDir, 'package.json'))
  for (const [name, source] of Object.entries(dependencies)) {
    const [, folder] = /^link:(.+)$/s.exec(String(source)) ?? []
    if (folder !== undefined) relink(path.join(modules, name), path.resolve(profileDir, folder))
  }
}

/** Its usual place for a user. One that was chosen may be gone for a while, and is kept. */
const USERS_STORE = /[\\/](?:\.local[\\/]share|Library|Local)[\\/]pnpm[\\/]store[\\/]v\d+$/

/** The package manager refuses every change of packages that it has installed from a store at another place. */
function adoptStore(file: string, environment: NodeJS.ProcessEnv): void {
  const state = existsSync(file) ? parsePackageState(readFileSync(file, 'utf8')) : undefined
  if (!isRecord(state) || typeof state.storeDir !== 'string') return
  if (!USERS_STORE.test(state.storeDir) || isUsable(state.storeDir)) return
  const storeDir = path.join(packageManagerFolder(environment), 'store', path.basename(state.storeDir))
  if (storeDir !== state.storeDir) replacePrivateFileSync(file, JSON.stringify({ ...state, storeDir }, null, 2))
}

/** It is JSON today, which is read a hundred times as fast as what earlier versions wrote: every start waits for it. */
export function parsePackageState(text: string): unknown {
  return parseJson(text) ?? parse(text)
}

function isUsable(folder: string): boolean {
  try {
    accessSync(folder, constants.W_OK)
    return true
  } catch {
    return false
  }
}

/** Where the package manager keeps its store, unless it was told otherwise. */
function packageManagerFolder({ PNPM_HOME, XDG_DATA_HOME, LOCALAPPDATA }: NodeJS.ProcessEnv): string {
  if (PNPM_HOME) return PNPM_HOME
  if (XDG_DATA_HOME) return path.join(XDG_DATA_HOME, 'pnpm')
  if (process.platform === 'darwin') return path.join(homedir(), 'Library', 'pnpm')
  if (process.platform !== 'win32') return path.join(homedir(), '.local', 'share', 'pnpm')
  return LOCALAPPDATA ? path.join(LOCALAPPDATA, 'pnpm') : path.join(homedir(), '.pnpm')
}

function dependenciesOf(manifest: string): Record<string, unknown> {
  const found = existsSync(manifest) ? parseJson(readFileSync(manifest, 'utf8')) : undefined
  return isRecord(found) && isRecord(found.dependencies) ? found.dependencies : {}
}

/** Links lead there from the profile's folder, which may lie deeper now. */
function relink(link: string, folder: string): void {
  if (!lstatSync(link, { throwIfNoEntry: false })?.isSymbolicLink()) return
  if (statSync(link, { throwIfNoEntry: false }) || !existsSync(folder)) return
  rmSync(link)
  symlinkSync(folder, link, 'junction')
}
