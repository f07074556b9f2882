import { homedir } from 'node:os'

/**
 * What a new folder is called; nothing where that can't be a name. On Windows Node also makes folders that other programs
 * can't find: with dots at the end, or the name of a device.
 */
export function folderName(written: string, platform = process.platform): string | undefined {
  const name = written.trim()
  if (platform !== 'win32') return name
  return /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i.test(name) ? undefined : name.replace(/[. ]+$/, '')
}

/** The path that a user means who has typed or pasted this. */
export function writtenPath(written: string, platform = process.platform): string {
  const place = written.trim().replace(/^~(?=$|[\\/])/, homedir())
  if (platform !== 'win32') return place
  // Windows copies paths with quotes around them, and takes a drive alone for the folder that was last used there.
  return place.replace(/^"(.*)"$/, '$1').replace(/^[a-z]:$/i, '$&\\')
}
