import path from 'node:path'

/** A text that names one place on this machine, whatever the working directory. */
export function isAbsolutePath(value: unknown): value is string {
  return typeof value === 'string' && path.isAbsolute(value) && !value.includes('\0')
}
