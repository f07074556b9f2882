import { LocalSiteGitKilledError, LocalSiteGitProcessActiveError, LocalSiteGitTimeoutError } from '../errors.ts'
import { lineOf } from './answers.ts'
import { fileHeld } from './failures.ts'
import { noteWrites } from './interrupted-writes.ts'
import { pathsIn } from './listed-paths.ts'
import { refuse } from './refuse.ts'
import { type RunGit, readGitDir } from './unfinished-operation.ts'
import { syncChanged } from './written-files.ts'

/**
 * Brings a copy without changes to a newer commit of its branch. A file that Git ignores is the user's alone: where the
 * cloud has another one of that name, nothing changes, and the failure names it. Only within a change of the repository.
 */
export async function fastForward(root: string, run: RunGit, commit: string): Promise<void> {
  const from = lineOf(await run(['rev-parse', '--verify', 'HEAD']))
  const to = lineOf(await run(['rev-parse', '--verify', `${commit}^{commit}`]))
  if (from === to) return
  const forget = await noteWrites(await readGitDir(run), { from, to })
  try {
    await run(['merge', '--ff-only', '--no-autostash', '--no-edit', '--no-overwrite-ignore', to])
  } catch (failure) {
    const hasWritten = () => run(['status', '--porcelain', '--untracked-files=all']).catch(() => 'perhaps')
    if (!STOPPED.some((stopped) => failure instanceof stopped) && !(await hasWritten())) await forget()
    throw failure
  }
  await syncChanged(root, run, from)
  const held = await findHeld(run, from)
  // The next one removes it, as after a crash. Else it would get back into the cloud with the next save.
  if (held) refuse(fileHeld(held))
  await forget()
}

/** Git passes over a file that it can't remove, as Windows has it while another program has one open. */
async function findHeld(run: RunGit, from: string): Promise<string | undefined> {
  const removed = pathsIn(
    await run(['diff', '--name-only', '--no-renames', '--diff-filter=D', '-z', from, 'HEAD', '--']),
  )
  if (!removed.length) return undefined
  const left = new Set(pathsIn(await run(['ls-files', '--others', '--exclude-standard', '-z'])))
  return removed.find((file) => left.has(file))
}

/** Git may have written some of the files by then, as where the disk is full. */
const STOPPED = [LocalSiteGitKilledError, LocalSiteGitProcessActiveError, LocalSiteGitTimeoutError]
