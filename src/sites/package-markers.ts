/** Files in a project which say that its packages are being exchanged. */
export const DEPENDENCY_SYNC_MARKER = '.vlq-dependency-sync.json'
export const EDITOR_UPDATE_MARKER = '.vlq-editor-update.json'
