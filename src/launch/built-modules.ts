import { readFileSync, realpathSync } from 'node:fs'
import { registerHooks } from 'node:module'
import path from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'

/**
 * Tells the modules that were built here where the others are. The build knows it, and looking that up package by
 * package takes a start as long as running them.
 */
export function shareBuiltModules(): void {
  const lib = path.dirname(fileURLToPath(import.meta.url))
  const root = path.dirname(lib)
  const files = readFiles(path.join(lib, 'modules.json'))
  const urls = new Map<string, string | undefined>()
  const urlOf = (name: string) => {
    const file = Object.hasOwn(files, name) && files[name]
    if (file && !urls.has(name)) urls.set(name, fileUrl(root, file))
    return urls.get(name)
  }
  const home = `${pathToFileURL(root).href}/`
  registerHooks({
    resolve(specifier, context, next) {
      const asker = context.parentURL
      if (!asker?.startsWith(home) || asker.includes('/node_modules/')) return next(specifier, context)
      const url = specifier.startsWith('./') ? new URL(specifier, asker).href : urlOf(specifier)
      return url?.endsWith('.js') ? { url, format: 'module', shortCircuit: true } : next(specifier, context)
    },
  })
}

function readFiles(list: string): Readonly<Record<string, string>> {
  try {
    return JSON.parse(readFileSync(list, 'utf8'))
  } catch {
    // Everything is found without it too.
    return {}
  }
}

/**
 * Packages are linked to where they are, and known by that place. The system spells it as the disk does, everybody else
 * as this start was given it: by both spellings a module would be loaded twice.
 */
function fileUrl(root: string, file: string): string | undefined {
  try {
    const place = path.relative(realpathSync.native(root), realpathSync.native(path.join(root, file)))
    return pathToFileURL(path.resolve(root, place)).href
  } catch {
    return undefined
  }
}
