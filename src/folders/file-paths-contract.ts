export const DESKTOP_FILE_PATH_BRIDGE = '__KVR_DESKTOP_FILE_PATH__'
export const DIRECTORY_PATHS = 'desktop.files.directory-paths'
export const PICK_ATTACHMENTS = 'desktop.files.pick-attachments'
/** One request names no more. */
export const MAX_DIRECTORY_PATHS = 256

declare global {
  interface Window {
    /** Absent outside the desktop's window, like every global of its bridge. */
    [DESKTOP_FILE_PATH_BRIDGE]?: DesktopFilePathBridge
    __KVR_HOST_PATHS__?: { pathFor(file: File): string }
  }
}

export interface DesktopFilePathBridge {
  /** Empty when the user closed the dialog without a choice. */
  pickAttachments(): Promise<DesktopPickedAttachment[]>
  /** "" for a file that lies on no disk. A page that has just loaded asks for the folders first. */
  getPathForFile(file: File): string
  /** The folders among what was chosen or dropped. */
  directoryPathsForFiles(files: Iterable<File>): Promise<string[]>
}

export interface DesktopPickedAttachment {
  path: string
  name: string
  directory: boolean
  /** Everything else stays where it is. */
  image?: { type: string; bytes: Uint8Array<ArrayBuffer> }
}
