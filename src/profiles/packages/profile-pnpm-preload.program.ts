import { isMainThread } from 'node:worker_threads'
import { repairDanglingProfilePackageLinks } from './dangling-links.ts'
import { isPackageChange, pnpmArguments } from './pnpm-commands.ts'

// pnpm loads this once more for them, and where nothing was loaded before it, only then.
export { hooks } from './host-peers.ts'

// Loaded before pnpm's entry, so pnpm has not read its arguments yet. Its workers load this as well.
if (isMainThread) preparePnpmRun(process.argv)

function preparePnpmRun(argv: string[]): void {
  argv.splice(2, argv.length, ...pnpmArguments(argv.slice(2)))
  if (!isPackageChange(argv[2] ?? '')) return
  const removed = repairDanglingProfilePackageLinks(process.cwd())
  if (removed.length) process.stderr.write(`kvr-desktop: removed dangling package links: ${removed.join(', ')}\n`)
}
