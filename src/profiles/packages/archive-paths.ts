import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import path from 'node:path'
import { ARCHIVE_SEGMENT, UNPACKED_SEGMENT } from 'desktop-webview/constants'
import { isRecord } from '../../common/records.ts'

/** Where a file of the packed application archive lies on disk, for programs that can't look into the archive. */
export function unpackedArchivePath(file: string): string {
  return file.replace(ARCHIVE, (_match, separator) => `${separator}${UNPACKED_SEGMENT}${separator}`)
}

/** Linux ships the whole archive unpacked as well, and the links of existing profiles lead there. */
export function packagedRuntimePath(file: string, platform: NodeJS.Platform = process.platform): string {
  return platform === 'linux' ? unpackedArchivePath(file) : file
}

/** One file of a package that the module's own package depends on, such as "pnpm/bin/pnpm.mjs". */
export function packagedDependencyPath(moduleUrl: string | URL, entry: string): string {
  const segments = entry.split('/')
  const nameLength = entry.startsWith('@') ? 2 : 1
  if (
    entry.includes('\\') ||
    segments.length < nameLength ||
    segments.some((segment) => segment === '' || segment === '.' || segment === '..')
  ) {
    throw new Error('kvr-plugin-desktop: packaged dependency entry must be a relative POSIX path')
  }
  return path.join(dependencyRoot(moduleUrl, segments.slice(0, nameLength).join('/')), ...segments.slice(nameLength))
}

const ARCHIVE = new RegExp(String.raw`([/\\])${RegExp.escape(ARCHIVE_SEGMENT)}\1`)

function dependencyRoot(moduleUrl: string | URL, packageName: string): string {
  const { resolve } = createRequire(moduleUrl)
  try {
    return path.dirname(resolve(`${packageName}/package.json`))
  } catch (hidden) {
    // An export map may hide the manifest; the main entry then shows the way.
    let directory: string
    try {
      directory = path.dirname(resolve(packageName))
    } catch {
      throw hidden
    }
    while (manifestName(directory) !== packageName) {
      const parent = path.dirname(directory)
      if (parent === directory) throw hidden
      directory = parent
    }
    return directory
  }
}

function manifestName(directory: string): unknown {
  try {
    const manifest: unknown = JSON.parse(readFileSync(path.join(directory, 'package.json'), 'utf8'))
    return isRecord(manifest) ? manifest.name : undefined
  } catch {
    return undefined
  }
}
