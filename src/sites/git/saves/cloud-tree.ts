import { ADDED_FILES } from '../../own-files.ts'

// What holds for the tree of every save, and for that of a first upload.

/**
 * Takes what people have added to messages out of an index, before that becomes such a tree. Former versions, agents and rules
 * of the site may have let Git have it.
 */
export async function leaveOutAddedFiles(onIndex: (args: string[]) => Promise<string>): Promise<void> {
  await onIndex(['rm', '--cached', '-r', '--force', '--quiet', '--ignore-unmatch', '--', ADDED_FILES])
}
