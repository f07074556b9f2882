const REFERENCE = /\[Local folder \(absolute path\): ("(?:[^"\\\p{Cc}]|\\(?:["\\/bfnrt]|u[\da-f]{4}))*")\]/gu

/** What the agent reads of a folder. It stays clear when the text is copied or kept without its references. */
export function folderReferenceText(path: string): string {
  return `[Local folder (absolute path): ${JSON.stringify(path)}]`
}

/** The folders that a text speaks of. */
export function findFolderReferences(text: string): { start: number; words: string; path: string; name: string }[] {
  return Array.from(text.matchAll(REFERENCE), ({ 0: words, 1: written, index: start }) => {
    const path: string = JSON.parse(written!)
    return { start, words, path, name: path.split(/[\\/]/).findLast(Boolean) ?? path }
  })
}
