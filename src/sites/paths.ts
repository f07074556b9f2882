import { hash } from 'node:crypto'
import path from 'node:path'

/** Absolute by the rules of `platform`: on Windows with its drive or server, so that it names one place for good. */
export function isAbsoluteHostPath(value: string, platform: NodeJS.Platform = process.platform): boolean {
  if (value.includes('\0')) return false
  return platform === 'win32' ? isAbsoluteOnWindows(value) : path.posix.isAbsolute(value)
}

/** The id that a site in this folder has, on every start. */
export function siteId(root: string, platform: NodeJS.Platform = process.platform): string {
  const normalized = platform === 'win32' ? foldCase(path.win32.normalize(root)) : path.posix.normalize(root)
  return hash('sha256', normalized).slice(0, 20)
}

/** The name of a site. */
export function localSiteDirectoryName(root: string): string {
  return (root.startsWith('/') ? path.posix : path.win32).basename(root) || root
}

const MAX_PATH_LENGTH = 32_768

/**
 * Equal for every spelling of one folder, whatever system the path comes from: a page may name either kind. Nothing for
 * what is no absolute path.
 */
export function comparableProjectRoot(root: string): string | undefined {
  if (!root || root.length > MAX_PATH_LENGTH || root.includes('\0')) return undefined
  if (root.startsWith('/')) return `posix:${path.posix.resolve(root)}`
  return isAbsoluteOnWindows(root) ? `win32:${foldCase(path.win32.resolve(root))}` : undefined
}

export function sameLocalSiteProjectRoot(expected: string, actual: string): boolean {
  const key = comparableProjectRoot(expected)
  return key !== undefined && key === comparableProjectRoot(actual)
}

/** The key of a root in tables of what is done to sites. */
export function rootKeyOf(root: string): string {
  return comparableProjectRoot(root) ?? root
}

function isAbsoluteOnWindows(value: string): boolean {
  return path.win32.isAbsolute(value) && !/^[\\/]$/.test(path.win32.parse(value).root)
}

function foldCase(value: string): string {
  return value.toLocaleLowerCase('en-US')
}
