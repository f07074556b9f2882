import path from 'node:path'
import { ADDED_FILES } from '../../own-files.ts'
import { isPresent } from '../folder-identity.ts'
import { pathsIn } from '../listed-paths.ts'
import { refuse } from '../refuse.ts'

// What holds for the tree of every save, and for that of a first upload.

/**
 * Takes what people have added to messages out of an index, before that becomes such a tree. Former versions, agents and rules
 * of the site may have let Git have it.
 */
export async function leaveOutAddedFiles(onIndex: (args: string[]) => Promise<string>): Promise<void> {
  await onIndex(['rm', '--cached', '-r', '--force', '--quiet', '--ignore-unmatch', '--', ADDED_FILES])
}

/**
 * Refuses new or changed files whose names are no text, as archives of other systems leave them on Linux. Git takes them, but
 * no other copy of the site could get them, nor anything that comes after. Those that the cloud has already stop nobody here.
 */
export async function assertNamesAreText(
  root: string,
  run: (args: string[]) => Promise<string>,
  { from, to }: { from: string | undefined; to: string },
): Promise<void> {
  if (process.platform !== 'linux') return
  const look = from ? ['diff-tree', '--no-renames', '--diff-filter=d', from] : ['ls-tree']
  const names = pathsIn(await run([...look, to, '-r', '-z', '--name-only']))
  const unreadable: string[] = []
  for (const name of names.filter((name) => name.includes(NO_TEXT))) {
    // Where that sign is part of the name itself, there is such a file.
    if (!(await isPresent(path.join(root, name)))) unreadable.push(name)
  }
  if (unreadable.length) refuse(`这些文件的名称无法识别：${unreadable.join('、')}。请重命名或删除它们，再重新保存。`)
}

/** Stands for whatever can't be read as text. */
const NO_TEXT = '\u{fffd}'
