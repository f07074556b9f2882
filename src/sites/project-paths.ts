import path from 'node:path'

/** Absolute by the rules of `platform`: on Windows with its drive or server, so that it names one place for good. */
export function isAbsoluteHostPath(value: string, platform: NodeJS.Platform = process.platform): boolean {
  if (value.includes('\0')) return false
  if (platform !== 'win32') return path.posix.isAbsolute(value)
  return path.win32.isAbsolute(value) && !/^[\\/]$/.test(path.win32.parse(value).root)
}
