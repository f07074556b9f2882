import { SiteNeedsIntegrationError } from '../../errors.ts'
import { lineOf } from '../answers.ts'
import { moveToTree, type WorkTree } from './tree-move.ts'

/**
 * Brings a copy without changes to a newer commit of its branch. A file that is in no commit is the user's alone: where the
 * cloud has another one of that name, nothing changes, and the failure names it.
 */
export async function fastForward(workTree: WorkTree, commit: string): Promise<void> {
  const { run } = workTree
  const from = lineOf(await run(['rev-parse', '--verify', 'HEAD']))
  const to = lineOf(await run(['rev-parse', '--verify', `${commit}^{commit}`]))
  const base = lineOf(await run(['merge-base', from, to], { mayDiffer: true }))
  if (base === to) return
  if (base !== from) throw new SiteNeedsIntegrationError('diverged')
  await moveToTree(workTree, { from, to }, async () => {
    await run(['update-ref', '-m', 'pull: Fast-forward', 'HEAD', to, from])
  })
}
