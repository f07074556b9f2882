import { lstatSync, mkdirSync, rmSync } from 'node:fs'
import { enableCompileCache } from 'node:module'
import { homedir, tmpdir } from 'node:os'
import path from 'node:path'

/** What no program has any more would stay for ever. */
const KEPT_MS = 30 * 24 * 60 * 60 * 1000

/**
 * Keeps compiled code for the next start of this program and of every Node program that it starts. Whoever can write
 * there runs in all of them, so it lies with the user: Node's own choice is a folder in the common temporary folder,
 * which belongs to whoever was first to make it.
 */
export function keepCompiledCode(environment: NodeJS.ProcessEnv = process.env): void {
  // Node follows the user's choice by itself.
  if (environment.NODE_COMPILE_CACHE || environment.NODE_DISABLE_COMPILE_CACHE) return
  try {
    environment.NODE_COMPILE_CACHE = privateFolder(environment)
    enableCompileCache(environment.NODE_COMPILE_CACHE)
  } catch {
    // Programs take longer to start.
    environment.NODE_DISABLE_COMPILE_CACHE = '1'
  }
}

function privateFolder(environment: NodeJS.ProcessEnv): string {
  // Elsewhere each user has a temporary folder of his own.
  const parent = process.platform === 'linux' ? environment.XDG_CACHE_HOME || path.join(homedir(), '.cache') : tmpdir()
  const folder = path.resolve(parent, 'velquarin-code')
  const make = () => mkdirSync(folder, { recursive: true, mode: 0o700 })
  make()
  // Whoever owns the one above could put another folder in its place.
  if (!isOwn(parent) || !isOwn(folder)) throw new Error(`${folder} belongs to somebody else`)
  const { birthtimeMs } = lstatSync(folder)
  if (birthtimeMs && Date.now() - birthtimeMs > KEPT_MS) {
    rmSync(folder, { recursive: true, force: true })
    make()
  }
  return folder
}

/** Windows gives everything the same number. */
function isOwn(folder: string): boolean {
  return lstatSync(folder).uid === (process.getuid?.() ?? 0)
}
