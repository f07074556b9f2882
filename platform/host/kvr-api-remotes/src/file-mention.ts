/** How a text speaks of a file. Its path holds no double quote. */
export function mentionOf(path: string): string {
  return /\s/.test(path) ? `@"${path}"` : `@${path}`
}
