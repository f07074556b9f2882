import { realpathSync } from 'node:fs'
import Module, { createRequire, isBuiltin, registerHooks } from 'node:module'
import path from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { isMissing } from '../../common/regular-file.ts'
import { unpackedArchivePath } from './archive-paths.ts'
import {
  DESKTOP_ENTRY_URL,
  DESKTOP_PACKAGE_URL,
  findOverlayPackage,
  isModuleNotFound,
  type OverlaySides,
  packageNameFromSpecifier,
  resolveOverlayPackage,
} from './package-overlay.ts'

/**
 * Makes the host's loader and the modules of one profile load exactly the copies that the overlay
 * selects, by `import` and by `require`. Answers what undoes it.
 */
export function installProfilePackageResolver(profileBaseUrl: string): () => void {
  const sides = { installPackageUrl: DESKTOP_PACKAGE_URL, profilePackageUrl: profileBaseUrl }
  const loaders = loaderUrls(profileBaseUrl)
  const releases = [answerRequire(sides), answerImport(sides, loaders), retainArchiveModuleResolver()]
  return () => {
    for (const release of releases.splice(0).reverse()) release()
  }
}

/** Tells the host's package discovery that profile packages are answered here. */
function retainArchiveModuleResolver(): () => void {
  count(1)
  let held = true
  return () => {
    if (held) count(-1)
    held = false
  }
}

const LOADER_ENTRY_URL = import.meta.resolve('@kestrove-ai/ravlin-plugin-loader')
const HOST_FAMILY = /^@kestrove-ai\/kvr(-|$)/
const RESOLVER_MARK = Symbol.for('kvr-plugin-desktop.archive-module-resolver')

/** Their programs are run by path, so the answer must be a file on disk. */
const NATIVE_PLATFORM_MANIFEST = new RegExp(
  `^(?:${[
    '(?:@dataiku/uv|ploverix-router)-(?:darwin|win32)-(?:arm64|x64|ia32)',
    '@trycua/cua-driver-(?:darwin-(?:arm64|x64)|win32-(?:arm64|x64)-msvc)',
    '@kestrove-ai/libreoffice-kit-(?:darwin-arm64|darwin-x64|win32-x64)',
  ].join('|')})/package\\.json$`,
)

type ResolveFilename = (request: string, parent?: { filename?: string | null } | null, ...rest: unknown[]) => string

function answerRequire(sides: OverlaySides): () => void {
  const modules = Module as unknown as { _resolveFilename: ResolveFilename }
  const replaced = modules._resolveFilename
  const manifest = fileURLToPath(sides.profilePackageUrl)
  const directory = path.dirname(manifest)
  let active = true

  const resolve: ResolveFilename = (request, parent, ...rest) => {
    const next = () => replaced.call(Module, request, parent, ...rest)
    // A later hook may still call this one after it was released.
    if (!active) return next()
    const asker = parent?.filename
    if (asker && (asker === directory || path.dirname(asker) === directory) && !isBuiltin(request)) {
      const name = packageNameFromSpecifier(request)
      const selected = name && findOverlayPackage(name, sides)?.selected
      if (selected) {
        return request === `${name}/package.json`
          ? selected.manifestPath
          : createRequire(selected.manifestPath).resolve(request)
      }
    }
    return NATIVE_PLATFORM_MANIFEST.test(request) ? unpackedArchivePath(next()) : next()
  }

  modules._resolveFilename = resolve
  return () => {
    active = false
    if (modules._resolveFilename === resolve) modules._resolveFilename = replaced
  }
}

function answerImport(sides: OverlaySides, loaders: ReadonlySet<string>): () => void {
  /** Modules that came through the overlay, and all that they brought along. */
  const produced = new Set<string>()

  const hooks = registerHooks({
    resolve(specifier, context, next) {
      // `require` passes here too and has its own hook.
      if (isBuiltin(specifier) || context.conditions.includes('require')) return next(specifier, context)
      const { parentURL = '' } = context
      const from = (url: string) => {
        const found = next(specifier, { ...context, parentURL: url })
        produced.add(found.url)
        return found
      }

      const name = packageNameFromSpecifier(specifier)
      if (name && (loaders.has(parentURL) || parentURL === DESKTOP_PACKAGE_URL)) {
        const find = loaders.has(parentURL) ? resolveOverlayPackage : findOverlayPackage
        const selected = find(name, sides)?.selected
        if (!selected) return next(specifier, context)
        return from(selected.source === 'profile' ? sides.profilePackageUrl : DESKTOP_ENTRY_URL)
      }

      if (!produced.has(parentURL) || specifier.startsWith('/') || URL.canParse(specifier)) {
        return next(specifier, context)
      }
      if (specifier.startsWith('.')) return from(parentURL)
      // Linked plugins bring stale copies of the host's packages; the running host's come first.
      const places = name && HOST_FAMILY.test(name) ? [DESKTOP_ENTRY_URL, parentURL] : [parentURL, DESKTOP_ENTRY_URL]
      let missing: unknown
      for (const place of places) {
        try {
          return from(place)
        } catch (error) {
          if (!isModuleNotFound(error)) throw error
          // The one that names the module which asks.
          if (place === parentURL) missing = error
        }
      }
      try {
        return from(sides.profilePackageUrl)
      } catch (error) {
        throw isModuleNotFound(error) ? missing : error
      }
    },
  })
  return () => hooks.deregister()
}

/** From where the host's loader asks for the plugins of a profile. */
function loaderUrls(profileBaseUrl: string): ReadonlySet<string> {
  const directory = path.dirname(fileURLToPath(profileBaseUrl))
  const directories = [directory]
  try {
    directories.push(realpathSync(directory))
  } catch (error) {
    if (!isMissing(error)) throw error
  }
  return new Set([
    LOADER_ENTRY_URL,
    profileBaseUrl,
    pathToFileURL(directory + path.sep).href,
    ...directories.map((each) => pathToFileURL(path.join(each, '.ravlin', 'resolve.mjs')).href),
  ])
}

function count(change: number): void {
  const marks = globalThis as { [RESOLVER_MARK]?: unknown }
  const now = marks[RESOLVER_MARK]
  const next = (typeof now === 'number' ? now : 0) + change
  if (next > 0) marks[RESOLVER_MARK] = next
  else delete marks[RESOLVER_MARK]
}
