/** While this variable is "1", the application executable runs a script instead of the desktop. */
export const PLAIN_SCRIPT_SWITCH = 'DESKTOP_WEBVIEW_PLAIN_SCRIPT'

/** What native modules are built against: Node itself is the application executable. */
export const RUNTIME_NAME = 'node'
export const NATIVE_HEADERS_URL = 'https://nodejs.org/dist'

/** The folder name of a packed application, and of its files that must lie on the disk. */
export const ARCHIVE_SEGMENT = 'app.pack'
export const UNPACKED_SEGMENT = 'app.pack.unpacked'

export function defaultShellMode(_platform: NodeJS.Platform): 'compatibility' | 'advanced' {
  return 'compatibility'
}
