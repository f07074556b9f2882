/**
 * How a text names a file or a folder: "@" and the path, in quotes where that holds white space. Nothing for a path
 * that cannot be written so. With `keepsQuote` more may follow behind a folder.
 */
export function formatFileMention(
  { path, kind }: { path: string; kind: 'file' | 'directory' },
  keepsQuote = false,
): string | undefined {
  const text = kind === 'directory' ? `${path}/` : path
  if (/[\x00-\x1f\x7f-\x9f"]/.test(text)) return undefined
  if (!keepsQuote && !/\s/.test(text)) return `@${text}`
  return kind === 'directory' ? `@"${text}` : `@"${text}"`
}
