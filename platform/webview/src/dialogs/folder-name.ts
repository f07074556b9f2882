import { homedir } from 'node:os'

/**
 * What a new folder is called: dots at the end are left out on Windows, where other programs would not find them, and
 * the names of devices are none. Node would make them all.
 */
export function folderName(written: string, platform = process.platform): string | undefined {
  const name = written.trim()
  if (platform !== 'win32') return name
  return /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i.test(name) ? undefined : name.replace(/[. ]+$/, '')
}

/** Where somebody wants to go who has typed or pasted this. */
export function writtenPath(written: string, platform = process.platform): string {
  const place = written.trim().replace(/^~(?=$|[\\/])/, homedir())
  if (platform !== 'win32') return place
  // Windows copies paths with quotes around them, and takes a drive alone for the folder that was last used there.
  return place.replace(/^"(.*)"$/, '$1').replace(/^[a-z]:$/i, '$&\\')
}
