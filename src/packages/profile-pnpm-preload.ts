import { isMainThread } from 'node:worker_threads'
import { repairDanglingProfilePackageLinks } from './dangling-links.ts'

// Loaded before pnpm's entry, so pnpm has not read its arguments yet. Its workers load this as well.
if (isMainThread) preparePnpmRun(process.argv)

function preparePnpmRun(argv: string[]): void {
  const command = argv[2] ?? ''
  // Removing a package must not fail because another one was published a moment ago.
  if (/^(?:remove|rm|uninstall)$/.test(command)) argv.splice(3, 0, '--config.minimumReleaseAge=0')
  if (!/^(?:add|install|i|remove|rm|uninstall|update|up)$/.test(command)) return
  const removed = repairDanglingProfilePackageLinks(process.cwd())
  if (removed.length) process.stderr.write(`kvr-desktop: removed dangling package links: ${removed.join(', ')}\n`)
}
