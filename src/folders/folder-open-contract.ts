export const FOLDER_OPEN_AVAILABLE = 'desktop.folder-open.available'
export const FOLDER_OPEN_NEXT = 'desktop.folder-open.next'
export const FOLDER_OPEN_COMPLETE = 'desktop.folder-open.complete'

declare global {
  interface Window {
    kvrDesktopFolderOpen?: DesktopFolderOpenBridge
  }
}

export type DesktopFolderLaunch = { id: number; path: string } | { id: number; error: string }

export interface DesktopFolderOpenBridge {
  /** Nothing while the last one has not been completed. */
  next(): Promise<DesktopFolderLaunch | null>
  /** Shows the error, if there is one, and settles when the user has closed it. */
  complete(id: number, error?: string): Promise<void>
  onAvailable(listener: () => void): () => void
}
