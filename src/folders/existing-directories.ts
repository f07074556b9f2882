import { stat } from 'node:fs/promises'
import path from 'node:path'
import { MAX_DIRECTORY_PATHS } from './file-paths-contract.ts'

/** The directories among the absolute paths that a page names, each once. What lies in them is never looked at. */
export async function existingDirectoryPaths(value: unknown): Promise<string[]> {
  if (!Array.isArray(value) || value.length > MAX_DIRECTORY_PATHS || !value.every(isAbsolutePath))
    throw new Error('Invalid directory paths')
  const paths = [...new Set<string>(value)]
  const found = await Promise.all(
    paths.map((file) =>
      stat(file).then(
        (status) => status.isDirectory(),
        () => false,
      ),
    ),
  )
  return paths.filter((_, index) => found[index])
}

function isAbsolutePath(value: unknown): value is string {
  return typeof value === 'string' && !value.includes('\0') && path.isAbsolute(value)
}
