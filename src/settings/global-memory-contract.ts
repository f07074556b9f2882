export const DESKTOP_GLOBAL_MEMORY_PATH = '/api/desktop/global-memory'

/** In UTF-16 units, as page and main process count them. Who edits the file by hand may go beyond. */
export const DESKTOP_GLOBAL_MEMORY_MAX_LENGTH = 4000

export function isGlobalMemoryTooLong(text: string): boolean {
  return text.length > DESKTOP_GLOBAL_MEMORY_MAX_LENGTH
}
