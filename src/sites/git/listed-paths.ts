/** What Git lists with `-z`: paths, or entries that end in one. */
export function pathsIn(answer: string): string[] {
  return answer.split('\0').filter(Boolean)
}

/** The same for Git to read. */
export function listed(entries: readonly string[]): string {
  return entries.map((entry) => `${entry}\0`).join('')
}

/** All folders in which a file of the repository lies, the outermost first. */
export function foldersOf(file: string): string[] {
  const parts = file.split('/').slice(0, -1)
  return parts.map((_, index) => parts.slice(0, index + 1).join('/'))
}
