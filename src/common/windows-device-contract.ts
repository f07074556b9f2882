/** Names that no file and no folder can have on Windows, whatever follows a dot. */
export const WINDOWS_DEVICE = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i
