import {
  copyFileSync,
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'

const root = path.dirname(import.meta.dirname)

export interface Release {
  /** What a person starts. */
  command: string
  /** The packed application, and in it the program that runs its scripts. */
  archive: string
  executable: string
}

/**
 * Lays the built program out as a release: a start command, and beside it the resources with the packed application.
 * That is a folder here, and its unpacked sibling a link to it.
 */
export async function layOutRelease(folder: string): Promise<Release> {
  // They are there only after the build.
  const { ARCHIVE_SEGMENT, UNPACKED_SEGMENT } = await import('desktop-webview/constants')
  const { default: runtime } = await import('desktop-webview/executable')
  const { desktopGenericPublishConfig } = await import('kvr-plugin-desktop/release-feed')
  const resources = path.join(folder, 'resources')
  const archive = path.join(resources, ARCHIVE_SEGMENT)
  mkdirSync(archive, { recursive: true })
  link(archive, path.join(resources, UNPACKED_SEGMENT))

  for (const name of ['package.json', ...manifestOf(root).files]) copy(name, archive)
  for (const place of shippedPackages()) {
    const source = path.relative(root, realpathSync(path.join(root, place)))
    copyPackage(source, archive)
    if (source !== place) link(path.join(archive, source), path.join(archive, place))
  }

  const feed = Object.entries(desktopGenericPublishConfig).map(([key, value]) => `${key}: ${value}\n`)
  writeFileSync(path.join(resources, 'app-update.yml'), feed.join(''))
  const executable = path.join(archive, path.relative(root, runtime))
  return { archive, executable, command: writeStartCommand(folder, executable, path.join(archive, 'lib', 'main.js')) }
}

/** Where in `node_modules` everything lies that the program needs when it runs, as the manifests say. */
function shippedPackages(): ReadonlySet<string> {
  const places = new Set<string>()
  const visit = (folder: string) => {
    const { dependencies, optionalDependencies, peerDependencies, peerDependenciesMeta } = manifestOf(folder)
    const peers = Object.keys(peerDependencies ?? {}).filter((name) => !peerDependenciesMeta?.[name]?.optional)
    for (const name of [...peers, ...Object.keys({ ...dependencies, ...optionalDependencies })]) {
      const place = findPackage(name, folder)
      if (!place && !optionalDependencies?.[name]) throw new Error(`${name} is not installed; "npm ci" does that.`)
      if (!place || places.has(place)) continue
      places.add(place)
      visit(realpathSync(path.join(root, place)))
    }
  }
  visit(root)
  return places
}

function findPackage(name: string, folder: string): string | undefined {
  const place = path.join(folder, 'node_modules', name)
  if (existsSync(place)) return path.relative(root, place)
  return folder === root ? undefined : findPackage(name, path.dirname(folder))
}

function manifestOf(folder: string) {
  return JSON.parse(readFileSync(path.join(folder, 'package.json'), 'utf8'))
}

/** Without its sources. Packages that lie inside of it come by themselves. */
function copyPackage(place: string, archive: string): void {
  const left = ['node_modules', ...(place.startsWith('platform') ? ['src'] : [])]
  for (const entry of readdirSync(path.join(root, place))) {
    if (!left.includes(entry)) copy(path.join(place, entry), archive)
  }
}

function copy(name: string, archive: string): void {
  const source = path.join(root, name)
  const target = path.join(archive, name)
  if (statSync(source).isDirectory()) {
    mkdirSync(target, { recursive: true })
    for (const entry of readdirSync(source)) copy(path.join(name, entry), archive)
  } else if (!name.endsWith('.map')) {
    mkdirSync(path.dirname(target), { recursive: true })
    // All others may be edited in place, which would change the release too.
    if (/(^|[\\/])(lib|node_modules)[\\/]/.test(name)) share(source, target)
    else copyFileSync(source, target)
  }
}

/** Builds and installs replace files whole, so a release on the same disk can have them without a copy. */
function share(file: string, place: string): void {
  try {
    linkSync(file, place)
  } catch {
    copyFileSync(file, place)
  }
}

/** A release can be moved, except on Windows, where only an administrator may make such links. */
function link(target: string, place: string): void {
  mkdirSync(path.dirname(place), { recursive: true })
  symlinkSync(path.relative(path.dirname(place), target), place, 'junction')
}

function writeStartCommand(folder: string, executable: string, main: string): string {
  const [program, script] = [executable, main].map((file) => path.relative(folder, file))
  const isWindows = process.platform === 'win32'
  const command = path.join(folder, isWindows ? 'velquarin.cmd' : 'velquarin')
  const text = isWindows
    ? `@"%~dp0${program}" "%~dp0${script}" %*\r\n`
    : `#!/bin/sh\nhere=$(dirname "$(readlink -f "$0")")\nexec "$here/${program}" "$here/${script}" "$@"\n`
  writeFileSync(command, text, { mode: 0o755 })
  return command
}
