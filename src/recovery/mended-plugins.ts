import { existsSync, readdirSync, statSync } from 'node:fs'
import path from 'node:path'
import { inUserData } from '../common/user-data.ts'
import { readDesktopDisabledBundles } from '../profiles/plugins/disabled-bundles.ts'

/** Deep enough for sources, and soon done with folders that hold more than a plugin. */
const MAX_DEPTH = 3

/** The plugins that a recovery has switched off, and whose files have changed since: their writers have mended them. */
export function mendedPlugins(userData: string, profileName: string, profileDir: string): string[] {
  const marks = inUserData(userData, 'startupRecovery')
  if (!existsSync(marks)) return []
  const since = statSync(marks).mtimeMs
  return [...readDesktopDisabledBundles(marks, profileName)].filter((name) =>
    hasNewFile(path.join(profileDir, 'node_modules', name), since),
  )
}

function hasNewFile(folder: string, since: number, depth = 0): boolean {
  if (!existsSync(folder)) return false
  return readdirSync(folder, { withFileTypes: true }).some((entry) => {
    if (entry.name === 'node_modules' || entry.name.startsWith('.')) return false
    const place = path.join(folder, entry.name)
    if (entry.isDirectory()) return depth < MAX_DEPTH && hasNewFile(place, since, depth + 1)
    return entry.isFile() && statSync(place).mtimeMs > since
  })
}
