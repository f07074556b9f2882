/** One word for a POSIX shell, which takes nothing in it for its own. */
export function quoteForPosixShell(value: string): string {
  return `'${value.replaceAll("'", String.raw`'\''`)}'`
}

/** The same for PowerShell, which ends a text at typographic quotes too. */
export function quoteForPowerShell(value: string): string {
  return `'${value.replace(/['\u2018-\u201b]/g, '$&$&')}'`
}
