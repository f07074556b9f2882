import { opendir, stat } from 'node:fs/promises'
import { isAbsent } from '../../common/regular-file.ts'

/** What is at the place of a project. Whoever deletes all of its files may leave the folder. */
export async function projectFolder(place: string): Promise<'absent' | 'emptied' | 'folder' | 'other'> {
  try {
    if (!(await stat(place)).isDirectory()) return 'other'
    await using folder = await opendir(place)
    return (await folder.read()) ? 'folder' : 'emptied'
  } catch (failure) {
    if (isAbsent(failure)) return 'absent'
    throw failure
  }
}
